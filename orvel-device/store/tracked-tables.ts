import type { DataContext } from '../../sdk/context/data-context';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { systemTableDefinitions } from '../../sdk/orm/table/system-tables';
import type { Table } from '../../sdk/orm/table/table';
import { TrackedDataSource } from './tracked-data-source';
import type { TrackedStore } from './tracked-store';

/** A synchronised table with the layer that tracks it. */
export interface TrackedTable {
  readonly table: Table;
  readonly source: TrackedDataSource;
}

/** The store under a data context, ready for synchronous work. */
export async function openTrackedStore(dataContext: DataContext): Promise<TrackedStore> {
  const source: object = TableDefinitions(dataContext).dataSource;
  if (!(source instanceof TrackedDataSource)) throw new Error('This store tracks no changes');
  await source.rows.open();
  return source.rows.store;
}

/** The table of that name, from code or from another device's definition. */
export async function findTable(
  { tableContainer }: DataContext,
  tableName: string,
): Promise<Table | null> {
  const isFromCode =
    systemTableDefinitions.has(tableName) ||
    tableContainer.tableDefinitions.has(tableName) ||
    tableContainer.tableInstances.has(tableName);
  return isFromCode
    ? tableContainer.getTableByName(tableName)
    : tableContainer.getFallbackTable(tableName);
}

/** Opens the table of that name. Answers nothing when this device cannot have it or does not sync it. */
export async function openTrackedTable(
  dataContext: DataContext,
  tableName: string,
): Promise<TrackedTable | undefined> {
  const table = await findTable(dataContext, tableName);
  const source = table?.dataSource;
  if (!table || !(source instanceof TrackedDataSource)) return undefined;
  await source.rows.open();
  return { table, source };
}

/** `openTrackedTable`, but a definition that cannot be built gives nothing: the rest of the store must go on. */
export async function openIfBuildable(
  dataContext: DataContext,
  tableName: string,
): Promise<TrackedTable | undefined> {
  try {
    return await openTrackedTable(dataContext, tableName);
  } catch (error) {
    if (/^SQLITE_(?!CONSTRAINT|ERROR)/.test(String(Object(error).code))) throw error;
    console.warn(`Changes of ${tableName} wait, since the table cannot be built:`, error);
    return undefined;
  }
}

/**
 * The tables whose changes are neither served nor taken: the local-only and the deleted ones. Only code
 * tells that one is local-only, since any Writer can store a definition for a package that has yet to run.
 */
export function unsyncedTableNames(dataContext: DataContext, store: TrackedStore): Set<string> {
  const deleted = store.db
    .allSync<{ name: string }>(
      'SELECT name FROM TableDefinitions GROUP BY name HAVING count(deleted) = count(*)',
    )
    .map(({ name }) => name)
    // A built-in table cannot be deleted, or any Writer could stop a group's memberships from spreading.
    .filter((name) => !systemTableDefinitions.has(name));
  const { tableContainer } = dataContext;
  const isFromCode = (name: string) =>
    systemTableDefinitions.has(name) || tableContainer.tableDefinitions.has(name);
  return new Set([
    ...tableContainer.getLocalOnlyTableNames().filter(isFromCode),
    ...deleted,
    store.log.table.tableName,
    store.recoveryQueue.tableName,
  ]);
}
