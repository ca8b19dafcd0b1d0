import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { textToValue } from './change';
import { HELD } from './change-log';
import { TrackedDataSource } from './tracked-data-source';

/** Every Writer can add to them without end. */
const MAX_VERSIONS = 100;

const WHOLE_ROWS = `SELECT value FROM ChangeTrackingV2
  WHERE tableName = ? AND recordId = ? AND op = 'set' AND path = '/'
    AND coalesce(supersededAt, 0) <> ${HELD}
  ORDER BY createdAt DESC LIMIT ${MAX_VERSIONS}`;

/**
 * The versions that this store has taken of a record, the newest first, also after its delete. The
 * history of removed packages stays for it. For a table whose rows are always written whole.
 */
export async function pastVersionsOf<T extends Row>(
  { tableName, dataSource }: Table<T>,
  recordId: string,
): Promise<T[]> {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  const changes = await tracked?.rows.store.db.all<{ value: string }>(WHOLE_ROWS, [
    tableName,
    recordId,
  ]);
  return (changes ?? []).map(({ value }) => textToValue(value) as T);
}
