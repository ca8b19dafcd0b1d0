import type { DataContext } from '../../sdk/context/data-context';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { writeNotAuthorized } from '../../sdk/data/write-check';
import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import { systemTableDefinitions } from '../../sdk/orm/table/system-tables';
import { ASKED } from '../../sdk/orm/unasked';
import { deleteChangesWhere } from './compaction';
import { DEFINITIONS_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';
import { findTable, openTrackedStore } from './tracked-tables';

/** Other devices stop serving and taking the table's changes, and keep the rows they have. */
export async function deleteTable(dataContext: DataContext, tableName: string): Promise<void> {
  const store = await openTrackedStore(dataContext);
  if (systemTableDefinitions.has(tableName) || store.isBookkeeping(tableName)) {
    throw new Error(`${tableName} is a built-in table and cannot be deleted`);
  }
  const table = await findTable(dataContext, tableName);
  const tableId = table?.metaData.tableId;
  if (!table || !tableId) return dropUndefinedTable(store, tableName);
  if (table.metaData.signedBy) {
    throw writeNotAuthorized(DEFINITIONS_TABLE, "a signed table's definition can't be deleted");
  }
  await store.assertMayWrite(tableName);
  await dataContext.tableContainer.whenDefinitionsRecorded(); // or one would bring it back

  // The definition goes first: broken off after it, this leaves rows behind but loses none.
  const definitions = TableDefinitions(dataContext);
  const { metaData } = table;
  const ours = { tableId, name: tableName, metaData, versionNumber: metaData.versionNumber ?? 0 };
  const recorded = await definitions.get(tableId);
  const latest = recorded && recorded.versionNumber >= ours.versionNumber ? recorded : ours;
  await definitions.save(
    { ...latest, deleted: new Date(store.now()) },
    { ...ASKED, restoreIfDeleted: true },
  );

  await forgetChanges(store, tableName);
  const rows = dataSourceChain(table.dataSource).find((layer) => layer instanceof SQLDataSource);
  await rows?.dropTableIfExists();
}

/** Drops a table that an older version or a query has left behind, and of which no other device knows. */
async function dropUndefinedTable(store: TrackedStore, tableName: string): Promise<void> {
  if (!store.hasTable(tableName)) throw new Error(`There is no table ${tableName} to delete`);
  await forgetChanges(store, tableName);
  await store.db.exec(`DROP TABLE ${quoteIdentifier(tableName)}`);
}

async function forgetChanges(store: TrackedStore, tableName: string): Promise<void> {
  await deleteChangesWhere(store, 'tableName = ?', [tableName]);
  await store.db.exec('DELETE FROM SyncRecoveryQueue WHERE tableName = ?', [tableName]);
}
