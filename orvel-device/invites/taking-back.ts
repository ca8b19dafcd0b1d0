import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import {
  type GroupAuthority,
  getGroupAuthority,
  groupSigner,
} from '../../sdk/data/authority/authority';
import { hasCome } from '../../sdk/data/groups/has-come';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import {
  grantsInForce,
  grantTakenBackBy,
  isOver,
  removedBefore,
} from '../../sdk/data/groups/membership';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { isSignedUnaskedAfter, isTimeOfChangeTo } from '../../sdk/data/signing/signed-after';
import { keySucceeds } from '../../sdk/data/users/signing';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { pastVersionsOf, trackedStoreOf } from '../store/past-versions';
import type { TrackedStore } from '../store/tracked-store';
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
  const { groupId, counterpart, createdAt } = invite;
  if (!groupId || !counterpart) return;
  const known = await readMembership(userContext, groupId, counterpart.userId);
  if (!known || isOver(known.member)) return;
  const { authority, group, member, versions } = known;
  // Whoever has recovered may have been let in again, under a key that has nothing to do with this invite.
  const isCounted = authority.roles.get(counterpart.userId);
  if (isCounted && !(await goesWithKeyOf(userContext, authority, counterpart))) return;
  const isHere = await hasCome(group, counterpart.userId);
  // They may have accepted, though the word has not reached this device.
  if (reason === 'expired' && isHere) return;
  const removedAt = removedBefore(member, versions) ?? createdAt.getTime();
  if (await hasAcceptedAnother(context, invite, removedAt)) return;

  const isUnanswered = reason === 'revoked' && !isHere;
  const grants = grantsOfOthers(known, removedAt);
  // Whoever revokes an invite that nobody has answered ends it, also if another Admin has changed its role. But the
  // person may yet accept what another has offered.
  const [given] = isUnanswered ? await withoutChanges(known, grants) : grants;
  // Somebody has decided on the role since, perhaps an Admin of whom this device has yet to hear.
  if (!known.isSignedByUs(member) && (given || !isUnanswered)) return;
  // Others may have let them in since, though this device has yet to hear of it. To revoke is a decision of now.
  const options = reason === 'revoked' ? ASKED : UNASKED;
  const isOfInvite = (member.signedAt ?? 0) <= createdAt.getTime();
  if (!given) {
    await GroupMembers(group).delete(member, options);
  } else if (isOfInvite && given.role !== member.role) {
    await GroupMembers(group).signAndSave({ ...member, role: given.role }, options);
  }
}

/** Those of the grants that let somebody in, and do not only change the role of a member. */
async function withoutChanges(
  { group, versions }: KnownMembership,
  grants: readonly GroupMember[],
): Promise<GroupMember[]> {
  const admins = await GroupMembers(group).list({ role: { $gte: GroupMemberRole.Admin } });
  const isChange = ({ signedAt = 0 }: GroupMember) =>
    [...versions, ...admins].some((seen) => isTimeOfChangeTo(seen.signedAt ?? 0, signedAt));
  return grants.filter((grant) => !isChange(grant));
}

/** Two devices of the user may have invited the person before they heard of each other. */
async function hasAcceptedAnother(
  { rows }: InviteContext,
  { groupId, counterpart, createdAt }: Invite,
  removedAt: number,
): Promise<boolean> {
  const accepted = await rows.table.list({ groupId, status: 'accepted' });
  return accepted.some(({ counterpart: other, resolvedAt = 0 }) => {
    // What was accepted under a lost key lets nobody in under the next one.
    const since = other?.publicKey === counterpart?.publicKey ? removedAt : +createdAt;
    return other?.userId === counterpart?.userId && +resolvedAt > since;
  });
}

/** What each group's store held when nothing was left to give back. We look each minute. */
const latestLooks = new WeakMap<TrackedStore, { authority: GroupAuthority; revision: number }>();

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
    const authority = await getGroupAuthority(userContext, groupId);
    const { byUserId, revision } = await MembershipVersions.of(store);
    const before = latestLooks.get(store);
    if (before?.authority === authority && before.revision === revision) continue;
    for (const [userId, versions] of [...byUserId]) {
      const hasBeenOut = versions.some((version) => isOver(version) || version.deleted === false);
      if (!hasBeenOut || versions.every(isOver)) continue;
      const given = await findOverruledGrant(userContext, groupId, userId);
      if (given) await members.signAndSave(given, UNASKED);
    }
    latestLooks.set(store, { authority, revision });
  }
}

/** What another Admin had given somebody whom an invite of ours has put out, unless they have it again. */
async function findOverruledGrant(userContext: UserContext, groupId: string, userId: string) {
  const known = await readMembership(userContext, groupId, userId);
  const end = known && endOfInvite(known);
  if (!end) return undefined;
  const { authority, isSignedByUs, member, versions } = known;
  const ended = grantTakenBackBy(end, versions);
  const removedAt = ended && removedBefore(ended, versions);
  if (removedAt === undefined) return undefined;
  const [given] = grantsOfOthers(known, removedAt);
  const ownRole = authority.roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (!given || !mayGrant(ownRole, given.role)) return undefined;
  // They have it again. Another Admin may have changed it before they heard of that.
  const isLatest = given === versions.find((version) => !isSignedByUs(version));
  if (!isOver(member) && (given.role === member.role || !isLatest)) return undefined;
  const { deleted: _isOver, ...grant } = end;
  return { ...grant, role: given.role };
}

/** The end that stands, or on which we have only given back what others had given. */
function endOfInvite({ isSignedByUs, member, versions }: KnownMembership): GroupMember | undefined {
  const own = versions.filter(isSignedByUs);
  let version = isSignedByUs(member) ? member : undefined;
  while (version && !isOver(version)) {
    const givenBack = version;
    version = own.find((earlier) => isSignedUnaskedAfter(earlier, givenBack));
  }
  return version;
}

/** What other Admins have given since `removedAt` that is still in force. */
function grantsOfOthers(
  { authority, isSignedByUs, member, versions }: KnownMembership,
  removedAt: number,
): GroupMember[] {
  const { userId, publicKey: presentKey } = member;
  const profile = { userId, publicKey: '', ...authority.users.get(userId) };
  return grantsInForce(authority, versions, removedAt).filter((version) => {
    const { publicKey = '' } = version;
    const isForPresentKey = publicKey === presentKey || keySucceeds(profile, publicKey);
    return isForPresentKey && !isSignedByUs(version);
  });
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
  const known = await readMembership(userContext, groupId, userId);
  if (!known || isOver(known.member) || !known.isSignedByUs(known.member)) return undefined;
  const { group, member, versions } = known;
  const removedAt = removedBefore(member, versions) ?? 0;
  const isByAnother = (version: GroupMember) =>
    (version.signedAt ?? 0) > removedAt && !known.isSignedByUs(version);
  const isRecent = (member.signedAt ?? 0) > Date.now() - INVITE_HISTORY_RETENTION_MS;
  // What somebody left in the group before they were removed says nothing. The invites since then do.
  const isJudgedByInvites = removedAt > 0 && isRecent && !versions.some(isByAnother);
  if (!isJudgedByInvites && (await hasCome(group, userId))) return undefined;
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

/** A membership with all that was ever said of it, as far as this device has heard of it. */
interface KnownMembership {
  readonly group: DataContext;
  readonly authority: GroupAuthority;
  readonly member: GroupMember;
  readonly versions: readonly GroupMember[];
  isSignedByUs(version: GroupMember): boolean;
}

async function readMembership(
  userContext: UserContext,
  groupId: string,
  userId: string,
): Promise<KnownMembership | undefined> {
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, userId);
  if (!member) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  return {
    group,
    authority,
    member,
    versions: await pastVersionsOf(GroupMembers(group), member.groupMemberId),
    isSignedByUs: (version) => groupSigner(authority, version)?.signer === userContext.userId,
  };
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
