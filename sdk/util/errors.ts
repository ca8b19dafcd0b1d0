/** The text of whatever was thrown. A failed remote call gives a bare text, or the record `{ error }`. */
export function errorMessage(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error);
  if ('message' in error && typeof error.message === 'string' && error.message) {
    return error.message;
  }
  if ('error' in error && typeof error.error === 'string') return error.error;
  // An error that came through serial JSON has kept its message in its stack text only.
  if (error instanceof Error) return error.stack?.split('\n    at ')[0] ?? error.name;
  return resultOr('Unknown error', () => String(error)); // a peer's `toString` may be no function
}

/** Gives what the work gives, or the fallback if it throws. */
export function resultOr<Result, Fallback>(
  fallback: Fallback,
  work: () => Result,
): Result | Fallback {
  try {
    return work();
  } catch {
    return fallback;
  }
}

/** A "no" that is part of the ordinary course: the caller is told, and nobody has a fault to look for. */
export class Refusal extends Error {}

/** An error's name and message, for where its kind matters too. */
export function failureToText(error: unknown): string {
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}

/** Whatever was thrown, as an error object. `fallback` is for a value that has no text. */
export function toError(failure: unknown, fallback = 'Unknown error'): Error {
  if (failure instanceof Error) return failure;
  return new Error(resultOr(fallback, () => String(failure)));
}

export function isFullDiskError(error: unknown): boolean {
  // SQLite has a code of its own for a journal's index that cannot grow.
  return ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'].includes(Object(error).code);
}
