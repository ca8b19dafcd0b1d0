import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { TrackedDataSource } from './tracked-data-source';

const WITNESSED = `SELECT max(createdAt) >= (SELECT min(appliedAt) FROM ChangeTrackingV2) AS isWitnessed
  FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ? AND supersededAt IS NULL`;

/** Answers when the record was deleted, if that stands. */
export async function deletedAt<T extends Row>(
  { dataSource }: Table<T>,
  recordId: string,
): Promise<number | undefined> {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  await tracked?.rows.initTable();
  const { stored, active = [] } = tracked?.rows.readRecord(recordId) ?? {};
  return stored ? undefined : active.find(({ op }) => op === 'delete')?.createdAt;
}

/** Whether this store was already kept here when the record was last written. */
export async function hasWitnessed<T extends Row>(
  table: Table<T>,
  recordId: string,
): Promise<boolean> {
  const store = await trackedStoreOf(table);
  const params = [table.tableName, recordId];
  const [found] = (await store?.db.all<{ isWitnessed: number }>(WITNESSED, params)) ?? [];
  return found?.isWitnessed === 1;
}

/** Builds the table too, which a new store does not have before its first use. */
export async function trackedStoreOf({ dataSource }: Pick<Table, 'dataSource'>) {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  await tracked?.rows.initTable();
  return tracked?.rows.store;
}
