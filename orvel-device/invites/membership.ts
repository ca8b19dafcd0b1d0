import type { UserContext } from '../../sdk/context/user-context';
import {
  type GroupAuthority,
  getGroupAuthority,
  groupSigner,
  isGroupMember,
} from '../../sdk/data/authority/authority';
import { Devices } from '../../sdk/data/devices/devices';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { isOver, removedBefore } from '../../sdk/data/groups/membership';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { isDeviceOfKnown } from '../../sdk/data/users/on-record';
import { keySucceeds } from '../../sdk/data/users/signing';
import { Users } from '../../sdk/data/users/users';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import {
  buildGroupApproval,
  type GroupApprovalRequest,
} from '../../sdk/group-approval/build-approval';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { AS_FIRST_NOTE, ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant, TrustLevel } from '../../sdk/system/levels';
import { pastVersionsOf } from '../store/past-versions';
import { presentIdentityOf } from './contacts';
import { membershipOf } from './ended-grant';
import {
  type InviteContext,
  type OutgoingMessage,
  outgoing,
  ownIdentity,
  ownKeyFor,
} from './invite-context';

export interface Admission extends Pick<GroupApprovalRequest, 'writtenAt'> {
  groupId: string;
  role: GroupMemberRole;
  joiner: InviteIdentity;
  inviteNonce: string;
}

/** One of the user's groups, unless they have removed it from their list. */
async function findOwnGroup(
  { userDataContext }: UserContext,
  groupId: string,
): Promise<Group | undefined> {
  const group = await Groups(userDataContext).get(groupId);
  return group?.disabled ? undefined : group;
}

/** The group, if the user may give that role in it. */
export async function groupToInviteTo(
  userContext: UserContext,
  groupId: string,
  role: GroupMemberRole,
): Promise<Group> {
  const group = await findOwnGroup(userContext, groupId);
  if (!group) throw new Error('Group not found');
  const ownRole = (await getGroupAuthority(userContext, groupId)).roles.get(userContext.userId);
  if (ownRole === undefined || ownRole < GroupMemberRole.Admin) {
    throw new Error('Only Admin or higher members can invite to a group');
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

/** Writes the joiner's membership, and answers the approval. It neither unblocks nor lowers anybody. */
export async function admit(
  context: InviteContext,
  { groupId, role, joiner, inviteNonce, writtenAt }: Admission,
): Promise<OutgoingMessage> {
  const { userContext, localDevice } = context;
  await groupToInviteTo(userContext, groupId, role);
  const held = await roleOf(userContext, groupId, joiner);
  if (held === GroupMemberRole.None) throw new Error('This person is blocked in the group');
  const approver = await ownIdentity(context);
  // Nobody decides now on a role that the joiner has already, and another Admin may have taken it away since.
  const isKept = held !== undefined && (writtenAt === undefined ? held > role : held >= role);
  const approval = await buildGroupApproval(userContext, {
    groupId,
    ...(isKept ? { role: held, ...UNASKED } : { role, writtenAt }),
    joiner,
    inviteNonce,
    approverKeys: localDevice.keys,
    approverDeviceId: localDevice.deviceId,
  });
  return outgoing(context, { ...approval, approver }, joiner);
}

/** Takes back what a direct invite has given, and nothing that the person was given beside it. */
export async function withdrawGrant(
  context: InviteContext,
  invite: Invite,
  reason: 'declined' | 'revoked' | 'expired',
): Promise<void> {
  const { userContext } = context;
  const { groupId, counterpart } = invite;
  if (!groupId || !counterpart || !(await findOwnGroup(userContext, groupId))) return;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, counterpart.userId);
  if (!member || isOver(member)) return;

  const authority = await getGroupAuthority(userContext, groupId);
  // Whoever has recovered may have been let in again, under a key that has nothing to do with this invite.
  const isCounted = authority.roles.get(counterpart.userId);
  if (isCounted && !(await goesWithKeyOf(userContext, authority, counterpart))) return;
  // A member's own device brings their signed profile.
  const hasCome = !!(await Users(group).get(counterpart.userId))?.signature;
  // They may have accepted, though the word has not reached this device.
  if (reason === 'expired' && hasCome) return;
  const beside = await givenBeside(context, invite, member);
  // Whoever revokes an invite that nobody has answered ends it, also if another Admin has changed its role.
  const isLetInByOthers = beside.byOthers && (hasCome || reason !== 'revoked');
  if (isLetInByOthers || beside.byUs) return;
  // Others may have let them in since, though this device has yet to hear of it. To revoke is a decision of now.
  await GroupMembers(group).delete(member, reason === 'revoked' ? ASKED : UNASKED);
}

/**
 * Who else has let the person in since they were last removed. Two Admins may have invited them, or two devices of
 * one, before they heard of each other.
 */
async function givenBeside(
  { userContext, rows }: InviteContext,
  { groupId = '', counterpart, createdAt }: Invite,
  member: GroupMember,
): Promise<{ byOthers: boolean; byUs: boolean }> {
  const members = GroupMembers(userContext.getDataContext(groupId));
  const { userId } = member;
  const authority = await getGroupAuthority(userContext, groupId);
  const versions = await pastVersionsOf(members, member.groupMemberId);
  const removedAt = removedBefore(member, versions) ?? createdAt.getTime();
  // This device may have yet to hear of the Admin who has signed what stands.
  const isOurs = groupSigner(authority, member)?.signer === userContext.userId;
  const isOfAnother = isGrantOfAnother(authority, member, userContext.userId, removedAt);
  const byOthers = !isOurs || versions.some(isOfAnother);
  const accepted = await rows.table.list({ groupId, status: 'accepted' });
  const byUs = accepted.some(({ counterpart: other, resolvedAt = 0 }) => {
    // What was accepted under a lost key lets nobody in under the next one.
    const since = other?.publicKey === counterpart?.publicKey ? removedAt : +createdAt;
    return other?.userId === userId && +resolvedAt > since;
  });
  return { byOthers, byUs };
}

/** Whether a version of the membership is another Admin's grant that has been in force since `removedAt`. */
function isGrantOfAnother(
  authority: GroupAuthority,
  { userId, publicKey: presentKey }: GroupMember,
  ownUserId: string,
  removedAt: number,
) {
  const profile = { userId, publicKey: '', ...authority.users.get(userId) };
  return (version: GroupMember): boolean => {
    const { signer, signerRole = 0 } = groupSigner(authority, version) ?? {};
    const { publicKey = '', role, signedAt = 0 } = version;
    const isForPresentKey = publicKey === presentKey || keySucceeds(profile, publicKey);
    const isInForce = signedAt > removedAt && !isOver(version) && mayGrant(signerRole, role);
    return isInForce && isForPresentKey && signer !== ownUserId;
  };
}

/**
 * Gives back what another Admin had given before an invite of ours, if we hear of that only after ours was declined
 * or ran out: the end of ours is the later word, and has ended theirs too.
 */
export async function giveBackOthersGrant(
  { userContext }: InviteContext,
  { groupId, counterpart }: Invite,
): Promise<void> {
  if (!groupId || !counterpart || !(await findOwnGroup(userContext, groupId))) return;
  const group = userContext.getDataContext(groupId);
  const end = await membershipOf(group, counterpart.userId);
  if (!end || !isOver(end)) return;
  const { userId } = userContext;
  const authority = await getGroupAuthority(userContext, groupId);
  const isOurs = (version: GroupMember) => groupSigner(authority, version)?.signer === userId;
  if (!isOurs(end)) return;
  const versions = await pastVersionsOf(GroupMembers(group), end.groupMemberId);
  // What the program ends by itself is dated just after it. A person's removal is not, and stands.
  const isEnded = (version: GroupMember) =>
    isOurs(version) && !isOver(version) && version.signedAt === (end.signedAt ?? 0) - 1;
  const ended = versions.find(isEnded);
  if (!ended) return;
  const earlier = versions.filter(({ signedAt = 0 }) => signedAt < (ended.signedAt ?? 0));
  const removedAt = removedBefore(ended, earlier);
  if (removedAt === undefined) return;
  const given = earlier.find(isGrantOfAnother(authority, end, userId, removedAt));
  if (!given || !mayGrant(authority.roles.get(userId) ?? GroupMemberRole.None, given.role)) return;
  const { deleted: _isOver, ...member } = end;
  await GroupMembers(group).signAndSave({ ...member, role: given.role }, UNASKED);
}

/**
 * A grant of ours that no invite and no approval tells of, as when the program ended between the two. The person
 * has not come, and may never do so.
 */
export async function findStrandedGrant(
  { userContext, rows }: InviteContext,
  groupId: string,
  userId: string,
): Promise<GroupMember | undefined> {
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, userId);
  if (!member || isOver(member)) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  if (groupSigner(authority, member)?.signer !== userContext.userId) return undefined;
  const versions = await pastVersionsOf(GroupMembers(group), member.groupMemberId);
  const removals = versions.filter(({ deleted }) => deleted);
  const removedAt = removedBefore(member, removals) ?? 0;
  const isByAnother = (version: GroupMember) =>
    (version.signedAt ?? 0) > removedAt &&
    groupSigner(authority, version)?.signer !== userContext.userId;
  const isRecent = (member.signedAt ?? 0) > Date.now() - INVITE_HISTORY_RETENTION_MS;
  // What somebody left in the group before they were removed says nothing. The invites since then do.
  const isJudgedByInvites = removedAt > 0 && isRecent && !versions.some(isByAnother);
  if (!isJudgedByInvites && (await Users(group).get(userId))?.signature) return undefined;
  const told = await rows.table.list({
    groupId,
    $or: [{ status: 'accepted' }, { status: 'pending', direction: 'out' }],
  });
  const isTold = told.some(
    ({ counterpart, createdAt, resolvedAt = createdAt }) =>
      counterpart?.userId === userId && +resolvedAt > removedAt,
  );
  return isTold ? undefined : member;
}

/** After an approval that was cut short, whose request the user then declines. */
export async function withdrawStrandedGrant(
  context: InviteContext,
  { groupId, counterpart }: Invite,
): Promise<void> {
  if (!groupId || !counterpart) return;
  const grant = await findStrandedGrant(context, groupId, counterpart.userId);
  if (grant) await GroupMembers(context.userContext.getDataContext(groupId)).delete(grant, UNASKED);
}

/** Whether the group goes by the key that the invite names, or by one that came before it or after. */
async function goesWithKeyOf(
  { userDataContext }: UserContext,
  { keys, users }: GroupAuthority,
  invited: InviteIdentity,
): Promise<boolean> {
  const { userId } = invited;
  const publicKey = keys.get(userId);
  if (!publicKey) return false;
  const { keySuccession } = users.get(userId) ?? {};
  if (keySucceeds({ userId, publicKey, keySuccession }, invited.publicKey)) return true;
  // The group may not have heard yet of a key that we or another group know.
  const present = await presentIdentityOf(userDataContext, { ...invited, publicKey });
  return present.publicKey === invited.publicKey;
}

/** Joins the group, and dials the approver: the first synchronisation needs an Admin's device. */
export async function join(context: InviteContext, approval: GroupApproval): Promise<void> {
  const { userContext, localDevice, network } = context;
  const { approverUserId: userId, approverDeviceId: deviceId } = await importGroupApproval(
    userContext,
    approval,
    { secretKey: await ownKeyFor(context, approval.boxedSecret) },
  );
  const personal = userContext.userDataContext;
  const met = await Devices(personal).get(deviceId);
  if (met ? !(await isDeviceOfKnown(personal, met)) : deviceId !== localDevice.deviceId) {
    const now = new Date();
    await Devices(personal).save(
      { deviceId, userId, firstSeen: now, lastSeen: now, trustLevel: TrustLevel.NewDevice },
      AS_FIRST_NOTE,
    );
  }
  network.networkManager.connectToDevice(deviceId).catch((error) => {
    if (!userContext.disposed) console.error('[invites] dialling the approver failed', error);
  });
}
