import { dataSourceChain } from '../../orm/sources/data-source-chain';
import type { Table } from '../../orm/table/table';
import type { DataSource, Row } from '../../orm/types';

/** A layer of a table whose rows several people sign. It keeps the latest version of each signer. */
export interface VersionsSource<T extends Row> {
  getVersions(recordId: string): Promise<T[]>;
  /** The latest version of each signer, and all that these have replaced. */
  getPastVersions(recordId: string): Promise<T[]>;
  /** The latest versions of all rows, valid or not. */
  getLatestVersions(): Promise<T[]>;
  /** Adds a signed version, and shows the latest valid one as the row. */
  addVersion(version: T, latest: T): Promise<void>;
}

/** Nothing in the window, which has no store. */
export function versionsSourceOf<T extends Row>(table: Table<T>): VersionsSource<T> | undefined {
  return dataSourceChain(table.dataSource).find(hasVersions<T>);
}

/** A stored row, and the latest version of each of its signers. */
export async function versionsOf<T extends Row>(table: Table<T>, row: T | undefined): Promise<T[]> {
  if (!row) return [];
  const versions = await versionsSourceOf(table)?.getVersions(table.getRecordId(row));
  return [row, ...(versions ?? [])];
}

/** All that this store has taken of a row, also after its delete. For a table whose rows are always written whole. */
export async function pastVersionsOf<T extends Row>(
  table: Table<T>,
  recordId: string,
): Promise<T[]> {
  return (await versionsSourceOf(table)?.getPastVersions(recordId)) ?? [];
}

function hasVersions<T extends Row>(
  layer: DataSource<T>,
): layer is DataSource<T> & VersionsSource<T> {
  return 'getVersions' in layer;
}
