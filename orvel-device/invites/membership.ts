import type { UserContext } from '../../sdk/context/user-context';
import { getGroupAuthority, groupSigner, isGroupMember } from '../../sdk/data/authority/authority';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { membershipOf } from '../../sdk/data/groups/members';
import { hasLeft, isOver } from '../../sdk/data/groups/membership';
import type { Invite } from '../../sdk/data/invites';
import { noteNamedDevice } from '../../sdk/device-links/trust';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import {
  buildGroupApproval,
  type ConfirmedJoiner,
  type GroupApprovalRequest,
} from '../../sdk/group-approval/build-approval';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { isAsked } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import {
  type InviteContext,
  type OutgoingMessage,
  outgoing,
  ownIdentity,
  ownKeyFor,
} from './invite-context';

export interface Admission extends Pick<GroupApprovalRequest, 'earlier' | 'writtenAt'> {
  groupId: string;
  role: GroupMemberRole;
  joiner: ConfirmedJoiner;
  inviteNonce: string;
}

/** One of the user's groups, unless they have removed it from their list. */
export async function findOwnGroup(
  { userDataContext }: UserContext,
  groupId: string,
): Promise<Group | undefined> {
  const group = await Groups(userDataContext).get(groupId);
  return group?.disabled ? undefined : group;
}

/** Whether the user has a role in the group, and has not removed it from their list. */
export async function isInGroup(userContext: UserContext, groupId: string): Promise<boolean> {
  if (!(await findOwnGroup(userContext, groupId))) return false;
  return Boolean((await getGroupAuthority(userContext, groupId)).roles.get(userContext.userId));
}

/** Whoever has asked would go on waiting for somebody who can let nobody in any more. */
export const MAY_NOT_APPROVE =
  'Only Admin or higher members can approve group joins. Deny the request, so that they can ask one of them.';

export const ASK_ANOTHER_ADMIN =
  'Whoever made this link is no Admin of the group any more. Ask another Admin for a new one.';

const SHUT_OUT =
  'This person is shut out of the group. Give them a role in the list of its members, or remove them there and invite them again.';

/**
 * Whether the user, who has made the link as an Admin, can let nobody in by it any more, and no device may know better.
 * What an Admin has said of them falls if another had removed that one first, so it takes the founder's word, or two.
 */
export async function isFormerAdmin(
  { heard, network, userContext }: InviteContext,
  { createdAt, groupId = '' }: Invite,
): Promise<boolean> {
  const { userId } = userContext;
  if (!userContext.groupIds().includes(groupId)) return false;
  const authority = await getGroupAuthority(userContext, groupId);
  const { founderUserId = '', roles } = authority;
  const isAdmin = (id: string) => (roles.get(id) ?? GroupMemberRole.None) >= GroupMemberRole.Admin;
  const own = await membershipOf(userContext.getDataContext(groupId), userId);
  if (!own || isAdmin(userId) || !(await heard.has([userId]))) return false;
  // Of an earlier end, or a lower role, this device may know without having heard how they became an Admin.
  const hasEndedSince = isOver(own) && (own.signedAt ?? 0) > createdAt.getTime();
  if (!hasEndedSince && !(await heard.has([groupId]))) return false;
  const isByFounder = groupSigner(authority, own)?.signer === founderUserId;
  if (hasLeft(own) || (isByFounder && own.role < GroupMemberRole.Admin)) return true;
  // Their devices name the stores that they let us read.
  const shutOutBy = network.connectionManager
    .getLinks()
    .filter(({ device, peerStoreIds }) => isAdmin(device.userId) && peerStoreIds)
    .flatMap(({ device, peerStoreIds }) => (peerStoreIds?.includes(groupId) ? [] : device.userId));
  const isShutOut = shutOutBy.includes(founderUserId) || new Set(shutOutBy).size > 1;
  return isShutOut || heard.hasFromAdmin(groupId);
}

/** The group, if the user may give that role in it. */
export async function groupToInviteTo(
  userContext: UserContext,
  groupId: string,
  role: GroupMemberRole,
  refusal = 'Only Admin or higher members can invite to a group',
): Promise<Group> {
  const group = await Groups(userContext.userDataContext).get(groupId);
  if (!group) throw new Error('Group not found');
  if (group.disabled) {
    throw new Error(`You have removed ${group.name} from your groups. Restore it there first.`);
  }
  const ownRole = (await getGroupAuthority(userContext, groupId)).roles.get(userContext.userId);
  if (ownRole === undefined || ownRole < GroupMemberRole.Admin) {
    throw new Error(refusal);
  }
  if (role > ownRole) throw new Error('Cannot grant a role higher than your own');
  return group;
}

/** `None` for a blocked user, and nothing for one who is no member under this key. */
export async function roleOf(
  userContext: UserContext,
  groupId: string,
  { userId, publicKey }: Pick<InviteIdentity, 'userId' | 'publicKey'>,
): Promise<GroupMemberRole | undefined> {
  // Asking for the authority of a group that is not ours would open a store for it.
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  const role = authority.roles.get(userId);
  const isTheirs = role === GroupMemberRole.None || isGroupMember(authority, { userId, publicKey });
  return isTheirs ? role : undefined;
}

/**
 * Whether the user is in the group. This device may not have heard yet that they were removed, but the
 * inviter's, while they are connected, name the stores that they let us read.
 */
export async function isStillMember(
  { userContext, localDevice, network }: InviteContext,
  groupId: string,
  inviter: InviteIdentity,
): Promise<boolean> {
  if (!(await roleOf(userContext, groupId, localDevice))) return false;
  return network.connectionManager
    .getLinks()
    .filter(({ device }) => device.publicKey === inviter.publicKey)
    .every(({ peerStoreIds }) => peerStoreIds?.includes(groupId) ?? true);
}

/**
 * Writes the joiner's membership, and answers the approval, with what that has given. It neither unblocks nor lowers
 * anybody. Whatever speaks against it is to be read after `confirmJoiner`, which waits for somebody else's answer.
 */
export async function admit(
  context: InviteContext,
  { groupId, role, joiner, inviteNonce, earlier, writtenAt }: Admission,
): Promise<OutgoingMessage & Pick<Invite, 'grantedAt' | 'raise'>> {
  const { userContext, localDevice } = context;
  await groupToInviteTo(userContext, groupId, role);
  const held = await roleOf(userContext, groupId, joiner);
  if (held === GroupMemberRole.None) throw new Error(SHUT_OUT);
  const approver = await ownIdentity(context);
  // Nobody decides now on a role that the joiner has already, and another Admin may have taken it away since.
  const isKept = held !== undefined && (isAsked({ writtenAt }) ? held > role : held >= role);
  const approval = await buildGroupApproval(userContext, {
    groupId,
    ...(isKept
      ? { role: held, offeredRole: role, writtenAt }
      : { role, writtenAt: held ? undefined : writtenAt }),
    joiner,
    inviteNonce,
    earlier,
    approverKeys: localDevice.keys,
    approverDeviceId: localDevice.deviceId,
  });
  const message = outgoing(context, { ...approval, approver }, joiner);
  const { signedAt } = approval.membership;
  if (isKept || !signedAt) return message;
  const given = held ? { raise: { from: held, signedAt } } : { grantedAt: new Date(signedAt) };
  return { ...message, ...given };
}

/** Joins the group, and dials the approver: the first synchronisation needs an Admin's device. */
export async function join(context: InviteContext, approval: GroupApproval): Promise<void> {
  const { userContext, network } = context;
  const { approverUserId: userId, approverDeviceId: deviceId } = await importGroupApproval(
    userContext,
    approval,
    { secretKey: await ownKeyFor(context, approval.boxedSecret) },
  );
  await noteNamedDevice(userContext, { ...approval.approver, deviceId });
  network.networkManager.connectToDevice(deviceId, userId).catch((error) => {
    if (!userContext.disposed) console.error('[invites] dialling the approver failed', error);
  });
}
