/*
 * Decides for each table which chain of data sources serves it. A local-only table gets plain SQL
 * with subscriptions and no change records, while any other is wrapped in tracking over a store
 * that the tables of one database share.
 */
import { SubscribableDataSource } from '../../sdk/orm/sources/subscribable-data-source';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import type { DataSourceFactory, TransactionalDatabase } from '../../sdk/orm/types';
import { TrackedDataSource } from './tracked-data-source';
import { TrackedRows } from './tracked-rows';
import { type StoreOptions, TrackedStore } from './tracked-store';

/** Builds the host's chains. `databaseOf` always gives the same object for a store, without an id the personal one. */
export function createDataSourceFactory(
  databaseOf: (groupId?: string) => TransactionalDatabase,
  options: StoreOptions = {},
): DataSourceFactory {
  // Keyed by object identity: a second object for the same group would get a separate store.
  const storesByDatabase = new WeakMap<TransactionalDatabase, TrackedStore>();
  return (metaData, schema, groupId) => {
    const db = databaseOf(groupId);
    if (metaData.localOnly) {
      return new SubscribableDataSource(new SQLDataSource(db, metaData, schema));
    }
    const store = storesByDatabase.get(db) ?? new TrackedStore(db, groupId, options);
    storesByDatabase.set(db, store);
    return new TrackedDataSource(new TrackedRows(store, metaData, schema));
  };
}
