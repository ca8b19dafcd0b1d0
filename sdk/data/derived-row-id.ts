import { deterministicPeerId } from '../util/ids';

export const DERIVED_ROW_ID_PREFIX = '000r';

/** The id of a row that follows from its values, and so is the same on every device. */
export function derivedRowId(tableName: string, values: readonly unknown[]): string {
  if (!values.every(isIdValue)) {
    throw new Error(
      `Table ${tableName}: a derived id's values must be strings, numbers or booleans`,
    );
  }
  return deterministicPeerId(DERIVED_ROW_ID_PREFIX, JSON.stringify(['row/1', tableName, values]));
}

export function isDerivedRowId(value: unknown): boolean {
  return (
    typeof value === 'string' && value.length === 25 && value.startsWith(DERIVED_ROW_ID_PREFIX)
  );
}

/** Whether a value has exactly one JSON text, as whatever an id is derived from must. */
export function isIdValue(value: unknown): value is string | number | boolean {
  return typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
}
