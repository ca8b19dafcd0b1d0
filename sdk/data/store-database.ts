import type { DataContext } from '../context/data-context';
import { dataSourceChain } from '../orm/sources/data-source-chain';
import { SQLDataSource } from '../orm/sql/sql-data-source';
import type { SqlDatabase } from '../orm/types';
import { Users } from './users/users';

/** The database under a store's tables, for SQL that a person or an agent typed. */
export function databaseOfStore(dataContext: DataContext): SqlDatabase {
  const layers = dataSourceChain(Users(dataContext).dataSource);
  const store = layers.find((layer) => layer instanceof SQLDataSource);
  if (!store) throw new Error('Could not access database');
  return store.db;
}
