import type { DbQueryResult } from '../../sdk/events/rpc';
import type { SqlDatabase } from '../../sdk/orm/types';

/** All of a result is held in memory and sent in one message. This counts characters and bytes. */
const MAX_RESULT_SIZE = 64 * 1024 * 1024;
const SIZE_OF_ANY_VALUE = 32;

/** The whole result of a statement that only reads. One without rows has no columns either. */
export async function readBoundedQuery(database: SqlDatabase, sql: string): Promise<DbQueryResult> {
  if (!database.readWhile) throw new Error("This database can't bound a query");
  const rows: unknown[][] = [];
  let size = 0;
  const columns = await database.readWhile(sql, (values) => {
    rows.push(values);
    for (const value of values) size += SIZE_OF_ANY_VALUE + lengthOf(value);
    return size <= MAX_RESULT_SIZE;
  });
  if (size > MAX_RESULT_SIZE) {
    throw new Error(`The result is too large after ${rows.length} rows. Add a LIMIT.`);
  }
  return { columns: rows.length > 0 ? columns : [], rows, rowCount: rows.length };
}

function lengthOf(value: unknown): number {
  return typeof value === 'string' || value instanceof Uint8Array ? value.length : 0;
}
