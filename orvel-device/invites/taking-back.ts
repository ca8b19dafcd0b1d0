import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { isRemoval } from '../../sdk/data/groups/membership';
import type { Invite } from '../../sdk/data/invites';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../sdk/util/ids';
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

/** The same for a request, if approving it was cut short, or another of the user's devices has approved it. */
export async function takeBackApproval(context: InviteContext, request: Invite): Promise<void> {
  const { counterpart, groupId = '', nonce } = request;
  if (!counterpart || !(await findOwnGroup(context.userContext, groupId))) return;
  const member = await membershipOf(
    context.userContext.getDataContext(groupId),
    counterpart.userId,
  );
  if (member && member.decision?.inviteId === nonce) await takeBack(context, request);
}

/** They had said yes before the invite ran out, and that was long on its way. Nobody comes back by it after a removal. */
export async function giveAgain({ userContext }: InviteContext, invite: Invite): Promise<void> {
  const { counterpart, groupId = '', nonce, role } = invite;
  if (!counterpart || role === undefined || !(await findOwnGroup(userContext, groupId))) return;
  const { publicKey, userId } = counterpart;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, userId);
  if (!member || isRemoval(member) || member.decision?.inviteId !== nonce) return;
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  const grant = { groupMemberId, groupId, userId, publicKey, role };
  await GroupMembers(group).signAndSave(grant, { ...ASKED, invite: { id: nonce } });
}
