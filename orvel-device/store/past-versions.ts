import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { textToValue } from './change';
import { HELD } from './change-log';
import { TrackedDataSource } from './tracked-data-source';

/** Every Writer can add to them without end. What others have signed last is still active then. */
const MAX_VERSIONS = 100;

const WHOLE_ROWS = `SELECT value FROM ChangeTrackingV2
  WHERE tableName = ? AND recordId = ? AND op = 'set' AND path = '/'
    AND coalesce(supersededAt, 0) <> ${HELD} AND value IS NOT NULL
  ORDER BY supersededAt IS NULL DESC, createdAt DESC LIMIT ${MAX_VERSIONS}`;

const WITNESSED = `SELECT max(createdAt) >= (SELECT min(appliedAt) FROM ChangeTrackingV2) AS isWitnessed
  FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ? AND supersededAt IS NULL`;

/**
 * The versions that this store has taken of a record, also after its delete. First come the latest of
 * each signer, and of these as of the others the newest. The history of removed packages stays for it.
 * For a table whose rows are always written whole.
 */
export async function pastVersionsOf<T extends Row>(
  table: Table<T>,
  recordId: string,
): Promise<T[]> {
  const params = [table.tableName, recordId];
  const store = await trackedStoreOf(table);
  const changes = await store?.db.all<{ value: string }>(WHOLE_ROWS, params);
  return (changes ?? []).map(({ value }) => textToValue(value) as T);
}

/** When the record was deleted, if that stands. */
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
