// Tabs, routes and packages are read once for each page, so another group always means a reload.
import type { UserContext } from '../../sdk/context/user-context';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { observable } from '../../sdk/events/observable';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { decide } from '../base/message-boxes';
import { forgetTypedText, isTypedTextLeft, mayLoseTypedText } from '../base/typed-text';
import { dropFragment } from './drop-fragment';

/** True from the change of the active group to the end of the page. */
export const isSwitchingGroup = observable(false);

/**
 * Makes a group the active one, unless the person would rather keep what they have typed. The empty text and the
 * user's id mean the personal store.
 */
export async function switchGroup(userContext: UserContext, groupId: string): Promise<boolean> {
  const isActive = activeStoreId(userContext) === (groupId || userContext.userId);
  if (!isActive && !(await mayLoseTypedText('Switch the group'))) return false;
  userContext.currentlyActiveGroupId(groupId);
  return true;
}

/** The groups that were removed in this window, with nothing typed in any tab: their user needs no telling. */
const idsRemovedHere = new Set<string>();

export function removeGroupHere(userContext: UserContext, groupId: string): Promise<Group> {
  if (!isTypedTextLeft()) idsRemovedHere.add(groupId);
  return removeGroup(userContext, groupId);
}

export function activeStoreId({ currentlyActiveGroupId, userId }: UserContext): string {
  return currentlyActiveGroupId() || userId;
}

/** Also when a link, a package or the removal of the active group has changed it. */
export function reloadOnGroupSwitch(userContext: UserContext): void {
  const shownStoreId = activeStoreId(userContext);
  userContext.currentlyActiveGroupId.subscribe(() => {
    if (isSwitchingGroup() || activeStoreId(userContext) === shownStoreId) return;
    isSwitchingGroup(true);
    void leaveStore(userContext, shownStoreId);
  });
}

async function leaveStore(userContext: UserContext, storeId: string): Promise<void> {
  const isTakenBack = await offerRemovedGroup(userContext, storeId).catch((error) => {
    console.error('Failed to restore a group that was removed elsewhere:', error);
  });
  if (!isTakenBack) return storeAndReload(userContext);
  userContext.currentlyActiveGroupId(storeId);
  isSwitchingGroup(false);
}

/** What somebody has typed in a group that is removed can be saved nowhere else. */
async function offerRemovedGroup(userContext: UserContext, groupId: string): Promise<boolean> {
  const group = await Groups(userContext.userDataContext).get(groupId);
  if (!group?.disabled || idsRemovedHere.delete(groupId)) return false;
  const question = `${group.name} has been removed from your groups. What you have typed here and not saved will be lost, unless you restore the group.`;
  if ((await decide(question, ['Leave', 'Restore'])) === 'Leave') return false;
  await restoreGroup(userContext, groupId);
  return true;
}

async function storeAndReload(userContext: UserContext): Promise<void> {
  try {
    await userContext.waitForActiveGroupPersistence();
    await waitForVariableWrites();
    await rpcServerCalls.flushDatabases();
  } catch (error) {
    console.error('Failed to store the switch of group:', error);
  }
  // The fragment would outlive the reload, and win over the next group's own route.
  dropFragment();
  forgetTypedText();
  window.location.reload();
}
