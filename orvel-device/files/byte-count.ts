/** For a caller's offset or length. */
export function assertByteCount(name: string, value: number): void {
  if (Number.isSafeInteger(value) && value >= 0) return;
  throw new Error(`${name} must be a whole number of bytes, not below 0`);
}
