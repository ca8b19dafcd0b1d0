// Bytes take a line each. A few hundred kilobytes in one cell would freeze the window for seconds.
const MOST_BYTES = 256;
const MOST_CHARACTERS = 20_000;

/** A value of a query's result as text. A long one is cut, and says how long it is. */
export function cellText(value: unknown): string {
  if (value instanceof Uint8Array && value.length > MOST_BYTES) {
    return `${cellText(value.subarray(0, MOST_BYTES))}… (${value.length} bytes)`;
  }
  const text = typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value);
  if (text.length <= MOST_CHARACTERS) return text;
  return `${text.slice(0, MOST_CHARACTERS)}… (${text.length} characters)`;
}
