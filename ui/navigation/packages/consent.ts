// A package's screens can do all that the user can, and in a group the Admins choose the packages. So everybody else is
// asked before any of that code runs, once for each group.
import type { DataContext } from '../../../sdk/context/data-context';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { groupUserVar, type PersistentVar } from '../../../sdk/data/settings/persistent-var';
import { isFormerMember } from '../../../sdk/package-loading/former-member';
import { GroupMemberRole } from '../../../sdk/system/levels';

/** The user's answer. It lies in their personal store, where neither the group's members nor its packages can write. */
export function consentToApps(group: DataContext): PersistentVar<boolean> {
  return groupUserVar('consentToApps', { defaultValue: false, dataContext: group });
}

export async function mayRunScreens(store: DataContext): Promise<boolean> {
  if (!store.groupId) return true;
  if (await isFormerMember(store)) return false; // whatever they had answered
  const consent = consentToApps(store);
  await consent.ensureLoaded();
  if (consent()) return true;
  const role = await GroupMembers(store).roleOf(store.userContext.userId);
  if (role < GroupMemberRole.Admin) return false;
  consent(true); // with a lower role they go on with the apps that they use
  return true;
}
