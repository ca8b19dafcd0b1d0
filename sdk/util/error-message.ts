/** The text of whatever was thrown. A failed remote call rejects with a bare text, not an error. */
export function errorMessage(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error);
  if ('message' in error && typeof error.message === 'string' && error.message) {
    return error.message;
  }
  // An error that came through serial JSON has kept its message in its stack text only.
  if (error instanceof Error) return error.stack?.split('\n    at ')[0] ?? error.name;
  try {
    return String(error);
  } catch {
    return 'Unknown error'; // a peer's record whose `toString` is no function
  }
}
