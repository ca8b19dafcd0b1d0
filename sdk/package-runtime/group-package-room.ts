const MEBIBYTE = 1024 ** 2;
const MAX_KEPT_BYTES = 16 * MEBIBYTE;

/**
 * What a group's package keeps in its user's personal store was chosen by others, and stays when the package or the
 * group has gone. So it has this much room there for each `kind` of thing, such as "variables".
 */
export function assertHasRoomForGroupPackage(kind: string, bytes: number): void {
  if (bytes <= MAX_KEPT_BYTES) return;
  throw new Error(
    `The ${kind} of a group's package can hold at most ${MAX_KEPT_BYTES / MEBIBYTE} MiB together`,
  );
}
