import type { Row } from './types';

/** Reads a field of the row. A function under a name such as "constructor" is inherited, and the field is empty. */
export function fieldValue(row: Row, name: string): unknown {
  const value = row[name];
  return typeof value === 'function' ? undefined : value;
}
