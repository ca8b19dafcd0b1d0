import { getUserContext, resolveDataContext } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { Cursor } from '../../orm/query/cursor';
import type { DataFilter, ListSource } from '../../orm/types';
import { TrustLevel } from '../../system/levels';
import { isMemberOf } from './on-record';
import { getUserTrustLevel, readTrustLevelsIfPossible } from './trust-levels';
import { type User, Users } from './users';

export type UserSource = 'currentDataContext' | 'userDataContext' | 'otherDataContexts';

export type UserLookupResult = User & { source: UserSource; trustLevel?: TrustLevel };

/** Where to look for a user, and what to add. Every `include…` is on unless it is turned off. */
export interface UserLookupOptions {
  currentDataContext?: DataContext;
  includeCurrentDataContext?: boolean;
  includeUserDataContext?: boolean;
  includeOtherDataContexts?: boolean;
  includeTrustLevel?: boolean;
}

interface Tier {
  source: UserSource;
  stores: DataContext[];
}

/** The user as the first store that knows them has them: the current, the personal, the others. */
export async function getUserById(
  userId: string,
  options: UserLookupOptions & { userContext?: UserContext } = {},
): Promise<UserLookupResult | undefined> {
  const { currentDataContext, includeTrustLevel = true } = options;
  const userContext =
    options.userContext ?? currentDataContext?.userContext ?? (await getUserContext());
  const current = currentDataContext ?? userContext.defaultDataContext();
  for (const { source, stores } of tiersOf(userContext, current, options)) {
    const found = await findUser(stores, userId);
    if (!found) continue;
    if (!includeTrustLevel) return { ...found.user, source };
    return { ...found.user, source, trustLevel: await getUserTrustLevel(found.store, userId) };
  }
  return undefined;
}

/** Every user of every store, once. The user's own trust in someone goes before a group's. */
export function usersCursor(
  filter?: DataFilter,
  options: UserLookupOptions = {},
): Cursor<UserLookupResult> {
  const current = resolveDataContext(options.currentDataContext);
  const { userContext } = current;
  const trustLevelOf = options.includeTrustLevel === false ? undefined : trustReader(userContext);
  const seenUserIds = new Set<string>();
  const isFirstSight = ({ userId }: User) => !seenUserIds.has(userId) && seenUserIds.add(userId);

  const cursors = tiersOf(userContext, current, options).map(({ source, stores }) =>
    Cursor.fromDataSources(
      stores.map(source === 'otherDataContexts' ? readableUsers : Users),
      filter,
    )
      .filter(isFirstSight)
      .map<UserLookupResult>(async (user) => ({
        ...user,
        source,
        ...(trustLevelOf && { trustLevel: await trustLevelOf(user.userId, stores) }),
      })),
  );
  return Cursor.union(...cursors);
}

function tiersOf(
  { userDataContext: personal, groupDataContexts }: UserContext,
  current: DataContext,
  options: UserLookupOptions,
): Tier[] {
  const tiers: Tier[] = [];
  if (options.includeCurrentDataContext !== false) {
    const source = current.groupId ? 'currentDataContext' : 'userDataContext';
    tiers.push({ source, stores: [current] });
  }
  if (options.includeUserDataContext !== false && current.groupId) {
    tiers.push({ source: 'userDataContext', stores: [personal] });
  }
  if (options.includeOtherDataContexts !== false) {
    const stores = [...groupDataContexts.values()].filter(
      (store) => store.groupId !== current.groupId,
    );
    tiers.push({ source: 'otherDataContexts', stores });
  }
  return tiers;
}

/** The users of a group, or none if it is damaged, so that it does not hide everybody else's. */
function readableUsers(store: DataContext): ListSource<User> {
  const users = Users(store);
  const { dataSource, primaryKeyName } = users;
  return { dataSource, primaryKeyName, list: (...query) => users.list(...query).catch(() => []) };
}

/**
 * Finds the user in the first group that has given them a role, or else in the first store that has them, where
 * somebody may have made them up. A store that cannot be read must not hide them in the others.
 */
async function findUser(stores: readonly DataContext[], userId: string) {
  let first: { store: DataContext; user: User } | undefined;
  for (const store of stores) {
    try {
      const user = await Users(store).get(userId);
      if (!user) continue;
      first ??= { store, user };
      if (stores.length === 1 || (await isMemberOf(store, user))) return { store, user };
    } catch {}
  }
  return first;
}

/** Reads each store's trust levels once for a whole walk, not once for each user. */
function trustReader({ userDataContext }: UserContext) {
  const readsByStore = new Map<DataContext, ReturnType<typeof readTrustLevelsIfPossible>>();
  const levelIn = async (store: DataContext, userId: string) => {
    const read = readsByStore.get(store) ?? readTrustLevelsIfPossible(store);
    readsByStore.set(store, read);
    return (await read)(userId);
  };

  return async (userId: string, stores: readonly DataContext[]): Promise<TrustLevel> => {
    const ownLevel = await levelIn(userDataContext, userId);
    if (ownLevel !== TrustLevel.Unknown) return ownLevel;
    const levels = await Promise.all(stores.map((store) => levelIn(store, userId)));
    // Which store has the user first matters only when they disagree.
    if (new Set(levels).size === 1) return levels[0]!;
    const found = await findUser(stores, userId);
    return found ? levelIn(found.store, userId) : TrustLevel.Unknown;
  };
}
