import type { DataContext } from '../../sdk/context/data-context';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { writeNotAuthorized } from '../../sdk/data/write-check';
import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import { systemTableDefinitions } from '../../sdk/orm/table/system-tables';
import { deleteChangesWhere } from './compaction';
import { DEFINITIONS_TABLE } from './table-kinds';
import { findTable, openTrackedStore } from './tracked-tables';

/** Other devices stop serving and taking the table's changes, and keep the rows they have. */
export async function deleteTable(dataContext: DataContext, tableName: string): Promise<void> {
  if (systemTableDefinitions.has(tableName)) {
    throw new Error(`${tableName} is a built-in table and cannot be deleted`);
  }
  const store = await openTrackedStore(dataContext);
  const table = await findTable(dataContext, tableName);
  const tableId = table?.metaData.tableId;
  if (!table || !tableId) throw new Error(`There is no table ${tableName} to delete`);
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
  await definitions.save({ ...latest, deleted: new Date(store.now()) }, { restoreIfDeleted: true });

  await deleteChangesWhere(store, 'tableName = ?', [tableName]);
  await store.db.exec('DELETE FROM SyncRecoveryQueue WHERE tableName = ?', [tableName]);
  const rows = dataSourceChain(table.dataSource).find((layer) => layer instanceof SQLDataSource);
  await rows?.dropTableIfExists();
}
