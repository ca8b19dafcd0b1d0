import type { Row } from './types';

/**
 * What the row holds for the field. No row holds a function: one that stands under a name such as
 * "constructor" is inherited, as by every object, and the field is empty.
 */
export function fieldValue(row: Row, name: string): unknown {
  const value = row[name];
  return typeof value === 'function' ? undefined : value;
}
