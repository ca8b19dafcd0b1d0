import type { UserContext } from '../../sdk/context/user-context';
import { signedByKey } from '../../sdk/crypto/signatures';
import {
  type GroupAuthority,
  getGroupAuthority,
  groupSigner,
} from '../../sdk/data/authority/authority';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { isOver, removedBefore } from '../../sdk/data/groups/membership';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { keySucceeds } from '../../sdk/data/users/signing';
import { Users } from '../../sdk/data/users/users';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { pastVersionsOf, trackedStoreOf } from '../store/past-versions';
import { MembershipVersions } from '../sync/apply/membership-versions';
import { presentIdentityOf } from './contacts';
import { membershipOf } from './ended-grant';
import type { InviteContext } from './invite-context';
import { findOwnGroup } from './membership';

// An invite that comes to nothing leaves the membership as if it had never been made.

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
  const { userId } = member;
  const authority = await getGroupAuthority(userContext, groupId);
  const versions = await versionsOf(userContext, member);
  const removedAt = removedBefore(member, removalsIn(versions)) ?? createdAt.getTime();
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

/**
 * Gives back what other Admins had given before invites of ours, if we hear of it only after those have come to
 * nothing: the end of an invite is the later word, and has ended theirs too.
 */
export async function giveBackOthersGrants({ userContext }: InviteContext): Promise<void> {
  for (const groupId of userContext.groupIds()) {
    if (!(await findOwnGroup(userContext, groupId))) continue;
    const members = GroupMembers(userContext.getDataContext(groupId));
    const store = await trackedStoreOf(members);
    if (!store) continue;
    for (const [userId, versions] of (await MembershipVersions.of(store)).byUserId) {
      const latest = versions.reduce((one, other) => (other.signedAt > one.signedAt ? other : one));
      // Only the latest word of each Admin is among them.
      if (!isOver(latest) || versions.every(isOver)) continue;
      const given = await findOverruledGrant(userContext, groupId, userId);
      if (given) await members.signAndSave(given, UNASKED);
    }
  }
}

/** What another Admin had given somebody whom an invite of ours has put out. */
async function findOverruledGrant(userContext: UserContext, groupId: string, userId: string) {
  const { userId: ownUserId } = userContext;
  const authority = await getGroupAuthority(userContext, groupId);
  const end = await membershipOf(userContext.getDataContext(groupId), userId);
  if (!end || groupSigner(authority, end)?.signer !== ownUserId) return undefined;
  const versions = await versionsOf(userContext, end);
  const ended = grantTakenBackBy(end, versions);
  const removedAt = ended && removedBefore(ended, removalsIn(versions));
  if (removedAt === undefined) return undefined;
  const given = versions.find(isGrantOfAnother(authority, end, ownUserId, removedAt));
  const ownRole = authority.roles.get(ownUserId) ?? GroupMemberRole.None;
  if (!given || !mayGrant(ownRole, given.role)) return undefined;
  const { deleted: _isOver, ...member } = end;
  return { ...member, role: given.role };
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

/** All that was ever said of the membership, as far as this device has heard of it. */
function versionsOf(userContext: UserContext, { groupId, groupMemberId }: GroupMember) {
  return pastVersionsOf(GroupMembers(userContext.getDataContext(groupId)), groupMemberId);
}

/** Those by a person. To take back an invite removes nobody who was let in beside it. */
function removalsIn(versions: readonly GroupMember[]): GroupMember[] {
  return versions.filter((version) => isOver(version) && !grantTakenBackBy(version, versions));
}

/**
 * The program dates just after a grant of the user that it takes it back, and after any version that it signs it again.
 * Anybody who was an Admin can date a version of theirs just before a removal.
 */
function grantTakenBackBy(
  end: GroupMember,
  versions: readonly GroupMember[],
): GroupMember | undefined {
  const earlier = versions.filter(({ signedAt }) => signedAt === (end.signedAt ?? 0) - 1);
  const endBefore = earlier.find(isOver);
  if (endBefore) return grantTakenBackBy(endBefore, versions);
  return earlier.find((version) => signedByKey(version) === signedByKey(end));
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
  const versions = await versionsOf(userContext, member);
  const removedAt = removedBefore(member, removalsIn(versions)) ?? 0;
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
