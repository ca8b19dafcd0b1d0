// Tabs, routes and packages are read once for each page, so another group always means a reload.
import type { UserContext } from '../../sdk/context/user-context';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { observable } from '../../sdk/events/observable';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { dropFragment } from './drop-fragment';

/** True from the change of the active group to the end of the page. */
export const isSwitchingGroup = observable(false);

/** Makes a group the active one; the empty text and the user's id mean the personal store. */
export function switchGroup(userContext: UserContext, groupId: string): void {
  userContext.currentlyActiveGroupId(groupId);
}

export function activeStoreId({ currentlyActiveGroupId, userId }: UserContext): string {
  return currentlyActiveGroupId() || userId;
}

/** Reloads the page whenever the active group has changed, be it by a link, a package or the removal of the group. */
export function reloadOnGroupSwitch(userContext: UserContext): void {
  const shownStoreId = activeStoreId(userContext);
  userContext.currentlyActiveGroupId.subscribe(() => {
    if (isSwitchingGroup() || activeStoreId(userContext) === shownStoreId) return;
    isSwitchingGroup(true);
    void storeAndReload(userContext);
  });
}

async function storeAndReload(userContext: UserContext): Promise<void> {
  const shownFragment = window.location.hash;
  try {
    await userContext.waitForActiveGroupPersistence();
    await waitForVariableWrites();
    await rpcServerCalls.flushDatabases();
  } catch (error) {
    console.error('Failed to store the switch of group:', error);
  }
  // A fragment outlives the reload, and wins over the next group's own route. One that has come since is meant to:
  // whoever removes the active group is led to the list of groups.
  if (window.location.hash === shownFragment) dropFragment();
  window.location.reload();
}
