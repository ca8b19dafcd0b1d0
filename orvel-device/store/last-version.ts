import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { textToValue } from './change';
import { TrackedDataSource } from './tracked-data-source';

const LAST_WHOLE_ROW = `SELECT value FROM ChangeTrackingV2
  WHERE tableName = ? AND recordId = ? AND op = 'set' AND path = '/'
  ORDER BY createdAt DESC LIMIT 1`;

/**
 * The newest version that this store has heard of, also after the record's delete, until its history is
 * compacted. For a table whose rows are always written whole.
 */
export async function lastVersionOf<T extends Row>(
  { tableName, dataSource }: Table<T>,
  recordId: string,
): Promise<T | undefined> {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  const change = await tracked?.rows.store.db.get<{ value: string }>(LAST_WHOLE_ROW, [
    tableName,
    recordId,
  ]);
  return change && (textToValue(change.value) as T);
}
