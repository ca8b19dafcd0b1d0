import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers } from '../../sdk/data/groups/members';
import type { Invite } from '../../sdk/data/invites';
import { GroupMemberRole } from '../../sdk/system/levels';
import type { InviteContext } from './invite-context';
import { findOwnGroup } from './membership';

/** Ends what the user has given by an invite that has come to nothing. What the person was given beside it stays. */
export async function takeBack({ userContext }: InviteContext, invite: Invite): Promise<void> {
  const { counterpart, groupId, nonce } = invite;
  if (!groupId || !counterpart || !nonce || !(await findOwnGroup(userContext, groupId))) return;
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (ownRole < GroupMemberRole.Admin) return; // what they had given has ended with that
  const { publicKey, userId } = counterpart;
  const members = GroupMembers(userContext.getDataContext(groupId));
  await members.endInvite({ groupId, userId, publicKey }, nonce);
}
