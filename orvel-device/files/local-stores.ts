import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { Groups } from '../../sdk/data/groups/groups';
import type { TransactionalDatabase } from '../../sdk/orm/types';

/** Where the signed-in user's stores are. */
export interface StoreSources {
  readonly userContext: UserContext;
  /** The database of a group, or else the personal one: the same object that the tables write through. */
  databaseOf(groupId?: string): TransactionalDatabase;
  /** Every group that has a file on this device, removed ones too. */
  storedGroupIds(): string[];
}

export interface LocalStore {
  readonly storeId: string;
  readonly db: TransactionalDatabase;
  /** Absent for a removed group: asking for its context would put it back on the user's list. */
  readonly dataContext?: DataContext;
}

/** All stores whose files share this device's chunks, the personal one first. */
export function localStoreIds({ userContext, storedGroupIds }: StoreSources): string[] {
  return [...new Set([userContext.userId, ...userContext.groupIds(), ...storedGroupIds()])];
}

export async function openLocalStore(sources: StoreSources, storeId: string): Promise<LocalStore> {
  const { userContext } = sources;
  const db = storeDatabase(sources, storeId);
  if (storeId === userContext.userId) {
    return { storeId, db, dataContext: userContext.userDataContext };
  }
  const personalCopy = await Groups(userContext.userDataContext).get(storeId);
  const isEnabled = !personalCopy?.disabled && userContext.groupIds().includes(storeId);
  return { storeId, db, dataContext: isEnabled ? userContext.getDataContext(storeId) : undefined };
}

export function storeDatabase(sources: StoreSources, storeId: string): TransactionalDatabase {
  return sources.databaseOf(storeId === sources.userContext.userId ? undefined : storeId);
}
