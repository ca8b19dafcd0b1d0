/** Whatever was thrown, as an error object. `fallback` is for a value that has no text. */
export function toError(failure: unknown, fallback = 'Unknown error'): Error {
  if (failure instanceof Error) return failure;
  try {
    return new Error(String(failure));
  } catch {
    return new Error(fallback);
  }
}
