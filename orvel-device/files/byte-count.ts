/** Refuses an offset or a length that is no whole number of bytes. */
export function assertByteCount(name: string, value: number): void {
  if (Number.isSafeInteger(value) && value >= 0) return;
  throw new Error(`${name} must be a whole number of bytes, not below 0`);
}
