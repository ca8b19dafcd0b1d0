import { getGroupAuthority } from '../data/authority/authority';
import { type Group, Groups } from '../data/groups/groups';
import { personalCopyOfGroupRow } from '../data/groups/lifecycle';
import { backUpGroupKey, GROUP_SECRET_KEY_PVAR_PREFIX } from '../data/groups/secret-key';
import type { PersistentVarRow } from '../data/settings/persistent-vars-table';
import { hasSameKeysAndAnchors, type User, Users } from '../data/users/users';
import { AS_FIRST_NOTE, ASKED, UNASKED } from '../orm/unasked';
import { deepEqual } from '../util/deep-equal';
import { nextTurn } from '../util/timers';
import type { CrossStoreChange } from './cross-store-changes';
import type { DataContext } from './data-context';

/** Brings the personal copy of a group's row up to the row that the group's authority accepts. */
export async function refreshPersonalGroupRow(dataContext: DataContext): Promise<void> {
  const { userContext, groupId } = dataContext;
  if (!groupId) {
    console.error('Group data context is missing group id. Something went wrong');
    return;
  }
  try {
    const { founderKey, group } = await getGroupAuthority(userContext, groupId);
    const personalCopies = Groups(userContext.userDataContext);
    const stored = await personalCopies.get(groupId);
    if (!group) return await finishFounding(dataContext, stored);
    const refreshed = personalCopyOfGroupRow(group, stored, founderKey);
    // No `restoreIfDeleted`: a group that was deleted meanwhile must stay so.
    if (!deepEqual(refreshed, stored)) await personalCopies.save({ ...refreshed }, UNASKED);
  } catch (error) {
    console.error(`Error refreshing the personal copy of group ${groupId}:`, error);
  }
}

/** The personal copy comes first, and is all that there is of a group whose founding was cut short. */
async function finishFounding(group: DataContext, personalCopy: Group | undefined): Promise<void> {
  const { userId } = group.userContext;
  if (personalCopy?.founderUserId !== userId) return;
  const rows = Groups(group);
  if (!(await rows.get(personalCopy.groupId))) await rows.signAndSave(personalCopy, AS_FIRST_NOTE);
}

/** Lists show the personal copy, so it follows every change of the group's own row. */
export async function followGroupRow({
  userContext,
  dataContextId,
}: CrossStoreChange): Promise<void> {
  await nextTurn(); // the group's authority hears of the same change, perhaps after us
  const group = userContext.groupDataContexts.get(dataContextId);
  if (!group || userContext.disposed) return;
  await refreshPersonalGroupRow(group);
  await backUpGroupKey(group); // the key may have come before the group: see `followGroupKey`
}

/** The key of a group that comes from another device of the user may come before it or after it. */
export async function followGroupKey({
  userContext,
  data,
}: CrossStoreChange<PersistentVarRow>): Promise<void> {
  const [, groupId = ''] = data.dataObject.name.split(GROUP_SECRET_KEY_PVAR_PREFIX);
  const group = userContext.groupDataContexts.get(groupId);
  if (group && !userContext.disposed) await backUpGroupKey(group);
}

/** Passes a profile that changed in a group on to the personal store, if that knows the user. */
export async function refreshPersonalUserRow(change: CrossStoreChange<User>): Promise<void> {
  const { userContext, dataContextId } = change;
  const user = change.data.dataObject;
  if (dataContextId === userContext.userId || user.userId === userContext.userId) return;
  try {
    const personalUsers = Users(userContext.userDataContext);
    const stored = await personalUsers.get(user.userId);
    // Inviting a contact leaves a placeholder in the group, which is no news of them.
    const isPlaceholder = !user.signature;
    if (!stored || isPlaceholder || deepEqual(stored, user)) return;
    // Another key is news that must reach the user's other devices, whatever they have written.
    const decidedBy = hasSameKeysAndAnchors(user, stored) ? UNASKED : ASKED;
    await personalUsers.save({ ...user }, decidedBy);
  } catch (error) {
    console.error(`Error saving user ${user.userId} to personal db:`, error);
  }
}
