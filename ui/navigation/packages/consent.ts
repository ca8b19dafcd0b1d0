// A package's screens can do all that the user can, and in a group others choose the packages. So the user is
// asked before any of that code runs, once for each group.
import type { DataContext } from '../../../sdk/context/data-context';
import { authorityOf, isFounder } from '../../../sdk/data/authority/authority';
import { groupUserVar, type PersistentVar } from '../../../sdk/data/settings/persistent-var';

/** The user's answer. It lies in their personal store, where neither the group's members nor its packages can write. */
export function consentToApps(group: DataContext): PersistentVar<boolean> {
  return groupUserVar('consentToApps', { defaultValue: false, dataContext: group });
}

/** Whoever has founded a group is not asked: others choose its apps only by their leave. */
export async function mayRunScreens(store: DataContext): Promise<boolean> {
  if (!store.groupId) return true;
  const consent = consentToApps(store);
  await consent.ensureLoaded();
  return consent() || isFounder(await authorityOf(store), store.userContext.userId);
}
