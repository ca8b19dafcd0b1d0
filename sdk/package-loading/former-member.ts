import type { DataContext } from '../context/data-context';
import { authorityOf, roleInGroupAuthority } from '../data/authority/authority';
import { membershipOf } from '../data/groups/members';
import { GroupMemberRole } from '../system/levels';

/** Why nothing of a group runs at somebody who is out of it. */
export const NOT_A_MEMBER = 'You are no longer a member of this group';

/** Whether the user is out of the group. Without a row of theirs, its members may still be on their way to a new device. */
export async function isFormerMember(dataContext: DataContext): Promise<boolean> {
  const { groupId, userContext } = dataContext;
  if (!groupId) return false;
  const role = roleInGroupAuthority(await authorityOf(dataContext), userContext.userId);
  if (role !== GroupMemberRole.None) return false;
  return (await membershipOf(dataContext, userContext.userId)) !== undefined;
}
