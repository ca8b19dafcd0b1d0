import { isPlainObject } from './plain-object';

// Sizes are about characters. Any value costs as much to write as a short text does.
const VALUE_SIZE = 16;
const MAX_REPEATED_SIZE = 4_000_000;
const UNFINISHED = -1;

export interface RepetitionLimits {
  maxRepeatedSize?: number;
  /** Whether the value may contain itself, as a stored one can. What is written as text cannot. */
  allowsCycles?: boolean;
}

/** Fails for a value that is far larger written out: serial JSON sends a shared container once. */
export function assertLittleRepetition(
  root: unknown,
  { maxRepeatedSize = MAX_REPEATED_SIZE, allowsCycles = false }: RepetitionLimits = {},
): void {
  const sizesByContainer = new Map<object, number>();
  let repeatedSize = 0;

  function sizeOf(value: unknown): number {
    if (typeof value === 'string' || value instanceof Uint8Array) return VALUE_SIZE + value.length;
    if (!Array.isArray(value) && !isPlainObject(value)) return VALUE_SIZE;
    const known = sizesByContainer.get(value);
    if (known === undefined) return measure(value);
    if (known === UNFINISHED) {
      if (allowsCycles) return VALUE_SIZE;
      throw new TypeError('Converting circular structure to JSON');
    }
    repeatedSize += known;
    if (repeatedSize > maxRepeatedSize) throw new RangeError('Value repeats too much of itself');
    return known;
  }

  function measure(container: unknown[] | Record<string, unknown>): number {
    sizesByContainer.set(container, UNFINISHED);
    let size = VALUE_SIZE;
    if (Array.isArray(container)) for (const element of container) size += sizeOf(element);
    else for (const key of Object.keys(container)) size += key.length + sizeOf(container[key]);
    sizesByContainer.set(container, size);
    return size;
  }

  sizeOf(root);
}
