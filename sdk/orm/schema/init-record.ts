import type { Field, Row, RowSchema } from '../types';

/** A new record: the schema's defaults, with `base` laid over them. It may still be incomplete. */
export function initRecord<T extends Row>(
  fields: readonly Field[],
  schemas: readonly (RowSchema | undefined)[],
  base?: Partial<T>,
): T;
export function initRecord(
  fields: readonly Field[],
  schemas: readonly (RowSchema | undefined)[],
  base: Row = {},
): Row {
  const record: Row = {};
  for (const { name } of fields) {
    const results = schemas.map((schema) => schema?.shape[name]?.safeParse(base[name]));
    const value = results.find((result) => result?.success)?.data;
    if (value !== undefined) record[name] = value;
  }
  return { ...record, ...base };
}
