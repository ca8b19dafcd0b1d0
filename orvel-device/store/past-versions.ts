import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { TrackedDataSource } from './tracked-data-source';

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

/** Builds the table too, which a new store does not have before its first use. */
export async function trackedStoreOf({ dataSource }: Pick<Table, 'dataSource'>) {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  await tracked?.rows.initTable();
  return tracked?.rows.store;
}
