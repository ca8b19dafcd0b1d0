/*
 * Empties the synced tables together with the change log, recovery queue and checkpoints that
 * describe them.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { VARIABLES_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';
import { unsyncedTableNames } from './tracked-tables';

/** Removes all that other devices can bring back, in one transaction. Local-only rows and settings stay. */
export function emptyStore(dataContext: DataContext, store: TrackedStore): void {
  const { db } = store;
  const kept = new Set([
    ...unsyncedTableNames(dataContext, store),
    ...dataContext.tableContainer.getLocalOnlyTableNames(),
  ]);
  // Taken before the log is emptied, since the names come from it. A DELETE on a logged table that
  // no longer exists would throw.
  const tableNames = store.log
    .tableNames()
    .filter((name) => !kept.has(name) && store.hasTable(name));
  db.runInTransaction(() => {
    for (const name of tableNames) {
      const synced = name === VARIABLES_TABLE ? "WHERE scope NOT IN ('device', 'groupDevice')" : '';
      db.execSync(`DELETE FROM ${quoteIdentifier(name)} ${synced}`);
    }
    db.execSync('DELETE FROM ChangeTrackingV2');
    db.execSync('DELETE FROM SyncRecoveryQueue');
    // Left in place, they would let sync skip the changes that bring the rows back.
    store.checkpoints.clear();
  });
}
