import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import type { Table } from '../../sdk/orm/table/table';
import { errorMessage } from '../../sdk/util/errors';
import { findTable } from '../store/tracked-tables';
import { BUILT_IN_SOURCES, packageSourcesOf, type RecordSource } from './sources';

export interface StoreSource {
  readonly store: DataContext;
  readonly source: RecordSource;
}

/** Every source of every store, nearest first: the document's group, the personal store, the rest. */
export function sourcesNearestFirst(userContext: UserContext, groupId?: string): StoreSource[] {
  const storeIds = [userContext.userId, ...userContext.groupIds()];
  return [...storeIds.filter((id) => id === groupId), ...storeIds.filter((id) => id !== groupId)]
    .map((id) => userContext.getDataContext(id))
    .flatMap((store) =>
      [...packageSourcesOf(store), ...BUILT_IN_SOURCES].map((source) => ({ store, source })),
    );
}

/** A table that is not here yet, or cannot be read, must not hide the records of all the others. */
export async function readSource<Item>(
  { store, source }: StoreSource,
  read: (table: Table) => Promise<Item[]>,
): Promise<Item[]> {
  try {
    const table = await findTable(store, source.tableName);
    return table ? await read(table) : [];
  } catch (error) {
    const where = `${source.tableName} in ${store.dataContextId}`;
    console.warn(`[mentions] couldn't read ${where}: ${errorMessage(error)}`);
    return [];
  }
}
