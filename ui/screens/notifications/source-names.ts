/*
 * Looks up names for group and app ids, as maps that components can read while rendering. Both
 * hooks run a live query and give an empty map until it has a value, so callers need no loading
 * check.
 */
import type { UserContext } from '../../../sdk/context/user-context';
import { Groups } from '../../../sdk/data/groups/groups';
import { Packages } from '../../../sdk/data/packages/packages';
import { useLiveQuery } from '../../base/hooks/use-live-query';

export type NamesById = ReadonlyMap<string, string>;

/**
 * Shared, so that the result stays the same object from render to render while nothing has loaded.
 */
const NO_NAMES: NamesById = new Map();

/** Every group of the user's, removed ones too, and "Personal". Empty until it has loaded. */
export function useGroupNames(): NamesById {
  const { value } = useLiveQuery({
    async read({ userId, userDataContext }) {
      const groups = await Groups(userDataContext).list();
      // The user's own id is added as if it were a group's, which gives a name to notifications
      // filed under it.
      return new Map(groups.map(({ groupId, name }) => [groupId, name])).set(userId, 'Personal');
    },
    watch: ({ userDataContext }, reload) => [Groups(userDataContext).dataChanged.subscribe(reload)],
  });
  return value ?? NO_NAMES;
}

/** The names of those packages that one of the user's stores has. */
export function useAppNames(packageIds: readonly string[]): NamesById {
  // Depends on the ids sorted and joined, so a new array or another order alone does not cause
  // another read.
  const { value } = useLiveQuery(
    {
      async read(userContext) {
        const names = new Map<string, string>();
        for (const packageId of packageIds) {
          const name = await findAppName(userContext, packageId);
          if (name) names.set(packageId, name);
        }
        return names;
      },
    },
    [packageIds.toSorted().join()],
  );
  return value ?? NO_NAMES;
}

/**
 * Tries the user's own store first and then each group's; the first filled name wins. A failed
 * read counts as not found, so the search goes on to the next store.
 */
async function findAppName(userContext: UserContext, id: string): Promise<string | undefined> {
  for (const storeId of [userContext.userId, ...userContext.groupIds()]) {
    const packages = Packages(userContext.getDataContext(storeId));
    const row = await packages.get(id).catch(() => undefined);
    if (row?.name) return row.name;
  }
  return undefined;
}
