import { abridged } from '../../base/abridged';

/** The most that is shown of a value. Each byte takes a line, so a few hundred kilobytes would freeze the window. */
const MOST_BYTES = 256;

/** A value of a query's result as text. A long one is cut, and says how long it is. */
export function cellText(value: unknown): string {
  if (value instanceof Uint8Array && value.length > MOST_BYTES) {
    return `${cellText(value.subarray(0, MOST_BYTES))}… (${value.length} bytes)`;
  }
  return abridged(typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value));
}
