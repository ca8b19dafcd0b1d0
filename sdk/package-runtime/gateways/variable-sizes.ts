import type { UserContext } from '../../context/user-context';
import { databaseOfStore } from '../../data/store-database';
import { toJSONString } from '../../util/serial-json';
import { assertHasRoomForGroupPackage } from '../group-package-room';

const MEBIBYTE = 1024 ** 2;
/** Variables are for settings, and each device of the user keeps them all. */
export const MAX_VARIABLE_BYTES = MEBIBYTE;

const encoder = new TextEncoder();

/** What was stored before there was a limit may be replaced by something smaller. */
export function assertFitsVariable(value: unknown, replaced: unknown): void {
  const bytes = storedBytes(value);
  if (bytes <= MAX_VARIABLE_BYTES || bytes < storedBytes(replaced)) return;
  throw new Error(
    `A package's variable can hold at most ${MAX_VARIABLE_BYTES / MEBIBYTE} MiB; keep more in a table or a file`,
  );
}

// Another group can have another package of this id, which must not use up the room of this one. Its values have the
// group's id in their names.
const BYTES_OF_PACKAGE = `SELECT total(octet_length(value)) AS bytes FROM PersistentVars
  WHERE name >= $packageId || '_' AND name < $packageId || '\`'
    AND ${groupNamedIn('PersistentVars.name')} IS ${groupNamedIn('$storedName')}`;

function groupNamedIn(name: string): string {
  return `(SELECT groupId FROM Groups WHERE instr(${name}, '_' || groupId) > 0
    ORDER BY instr(${name}, '_' || groupId) DESC LIMIT 1)`;
}

/** `storedName` is the variable's name in the personal store. */
export async function assertFitsGroupPackage(
  { userDataContext }: UserContext,
  { packageId, storedName }: { packageId: string; storedName: string },
  value: unknown,
  replaced: unknown,
): Promise<void> {
  const growth = storedBytes(value) - storedBytes(replaced);
  if (growth <= 0) return;
  const database = databaseOfStore(userDataContext);
  const found = await database.get<{ bytes: number }>(BYTES_OF_PACKAGE, { packageId, storedName });
  assertHasRoomForGroupPackage('variables', (found?.bytes ?? 0) + growth);
}

function storedBytes(value: unknown): number {
  return value === undefined ? 0 : encoder.encode(toJSONString({ value })).length;
}
