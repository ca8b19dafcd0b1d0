import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import { TrackedDataSource } from './tracked-data-source';

type Tracked = Pick<Table, 'dataSource'>;

/** Answers when the record was deleted, if that stands. */
export async function deletedAt(table: Tracked, recordId: string): Promise<number | undefined> {
  const { stored, active = [] } = (await trackedRowsOf(table))?.readRecord(recordId) ?? {};
  return stored ? undefined : active.find(({ op }) => op === 'delete')?.createdAt;
}

/** Builds the table too, which a new store does not have before its first use. */
export async function trackedRowsOf({ dataSource }: Tracked) {
  const tracked = dataSourceChain(dataSource).find((layer) => layer instanceof TrackedDataSource);
  await tracked?.rows.initTable();
  return tracked?.rows;
}
