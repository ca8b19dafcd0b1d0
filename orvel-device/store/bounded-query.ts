import type { DataContext } from '../../sdk/context/data-context';
import {
  type BoundedQueryResult,
  DEVICE_OPERATIONS_MAX_QUERY_LENGTH,
  DEVICE_OPERATIONS_MAX_RESULT_BYTES,
  DEVICE_OPERATIONS_MAX_ROWS,
} from '../../sdk/contracts/system/device-operations';
import { databaseOfStore } from '../../sdk/data/store-database';
import { assertReadOnlyQuery } from '../../sdk/orm/sql/database';
import { parsePragma } from '../../sdk/orm/sql/pragmas';
import { sqlTokens } from '../../sdk/orm/sql/tokens';
import { toJSONString } from '../../sdk/util/serial-json';

/** Pragmas that describe the schema or the file, and answer at once however large the store is. */
const APPROVED_PRAGMAS = new Set([
  'foreign_key_list',
  'freelist_count',
  'index_info',
  'index_list',
  'index_xinfo',
  'page_count',
  'page_size',
  'schema_version',
  'table_info',
  'table_list',
  'table_xinfo',
  'user_version',
]);

/** Runs one SELECT or approved PRAGMA, and reads no further than the limits of its result. */
export async function runBoundedQuery(
  dataContext: DataContext,
  query: string,
): Promise<BoundedQueryResult> {
  assertApproved(query);
  const database = databaseOfStore(dataContext);
  await assertReadOnlyQuery(database, query);
  if (!database.readWhile) throw new Error("This database can't bound a query");

  const rows: unknown[][] = [];
  let byteCount = 0;
  let truncated = false;
  const columns = await database.readWhile(query, (values) => {
    byteCount += Buffer.byteLength(toJSONString(values)) + ','.length;
    truncated =
      rows.length === DEVICE_OPERATIONS_MAX_ROWS || byteCount > DEVICE_OPERATIONS_MAX_RESULT_BYTES;
    if (!truncated) rows.push(values);
    return !truncated;
  });
  return { columns, rows, rowCount: rows.length, truncated };
}

function assertApproved(query: string): void {
  if (query.length > DEVICE_OPERATIONS_MAX_QUERY_LENGTH) {
    throw new Error(`A query may have at most ${DEVICE_OPERATIONS_MAX_QUERY_LENGTH} characters`);
  }
  const words = [...sqlTokens(query)].filter(({ isQuoted }) => !isQuoted).map(({ text }) => text);
  // Common table expressions are refused also inside a subquery: one that refers to itself may never end.
  if (words.includes('with')) throw new Error('Common table expressions are not allowed');
  if (words[0] === 'select' || APPROVED_PRAGMAS.has(parsePragma(query)?.name ?? '')) return;
  throw new Error('Only one SELECT or an approved read-only PRAGMA is allowed');
}
