import type { DataContext } from '../../sdk/context/data-context';
import { authorityOf } from '../../sdk/data/authority/authority';
import { hasCome } from '../../sdk/data/groups/has-come';
import { type GroupMember, GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import {
  ENDED_MEMBERSHIPS,
  endsInviteAlone,
  hasLeft,
  isEndOfInvite,
  isOver,
  tellsOfRemoval,
} from '../../sdk/data/groups/membership';
import { pastVersionsOf, versionsOf } from '../../sdk/data/groups/versions-source';
import { type Invite, Invites } from '../../sdk/data/invites';
import { isByLink } from '../../sdk/data/signing/signed-after';
import { GroupMemberRole } from '../../sdk/system/levels';
import { idTime } from '../../sdk/util/ids';
import { trackedStoreOf } from '../store/past-versions';
import { MembershipVersions } from '../sync/apply/membership-versions';

/** Somebody who had the role that a link gives, or was a member at least, until another took it from them. */
export interface LostRole {
  readonly userId: string;
  readonly lostAt: number;
  readonly isRemoved: boolean;
}

/** Since the link was made. They still have it, and can ask by it under another name. */
export async function rolesLostSince(
  group: DataContext,
  { createdAt, role = GroupMemberRole.None }: Pick<Invite, 'createdAt' | 'role'>,
): Promise<LostRole[]> {
  const since = createdAt.getTime();
  return [...(await removalsSince(group, since)), ...(await loweredSince(group, since, role))];
}

/** Or has left, as far as this device has heard: whoever was removed can say so afterwards, where nobody knows of that yet. */
export async function hasBeenRemoved(group: DataContext, userId: string): Promise<boolean> {
  const member = await membershipOf(group, userId);
  return !!member && (hasLeft(member) || (await isRemovedByOthers(group, member)));
}

/**
 * Whether a member has had that role, and a lower one since. This device may have heard of the latter alone: it is
 * dated like the grant that it changes, and so before it was made.
 */
export async function mayHaveBeenLowered(
  group: DataContext,
  userId: string,
  role: GroupMemberRole,
): Promise<boolean> {
  const store = await trackedStoreOf(GroupMembers(group));
  const member = await membershipOf(group, userId);
  if (!store || !member) return false;
  if (await hasHadRole(group, member, role)) return true;
  const standing = (await MembershipVersions.of(store)).standing(member);
  return standing.some((version) => store.log.wasSignedLaterThanDated(version));
}

/** When somebody signed the membership as it stands, whatever date they gave it. */
export async function timeOfSigning(group: DataContext, member: GroupMember): Promise<number> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store) return 0;
  const standing = (await MembershipVersions.of(store)).standing(member);
  return Math.max(0, ...standing.map(({ changeId }) => store.log.rowWasSignedAt(changeId)));
}

/** Somebody whom an open link let in after another had lost such a role, of which this device had yet to hear. */
export interface DoubtfulGuest {
  readonly guest: Invite;
  readonly lost: LostRole;
}

export async function findDoubtfulGuests(group: DataContext): Promise<DoubtfulGuest[]> {
  const invites = Invites(group.userContext.userDataContext);
  const terms = { groupId: group.dataContextId, direction: 'in', mode: 'open' } as const;
  const found: DoubtfulGuest[] = [];
  const lostByLinkId = new Map<string, LostRole[]>();
  for (const guest of await invites.list({ ...terms, status: 'accepted' })) {
    const { counterpart, parentInviteId, resolvedAt = 0 } = guest;
    const link = parentInviteId && (await invites.get(parentInviteId));
    if (!link || !counterpart) continue;
    const known = lostByLinkId.get(parentInviteId) ?? (await rolesLostSince(group, link));
    lostByLinkId.set(parentInviteId, known);
    const lost = known.find((one) => one.lostAt < +resolvedAt);
    const isHere = (await authorityOf(group)).roles.get(counterpart.userId);
    if (lost && isHere) found.push({ guest, lost });
  }
  return found;
}

async function removalsSince(group: DataContext, since: number): Promise<LostRole[]> {
  const losses: LostRole[] = [];
  for (const member of await GroupMembers(group).list(ENDED_MEMBERSHIPS)) {
    if (!(await isRemovedByOthers(group, member))) continue;
    // The end of an invite is dated like the grant, by which they may have come.
    const signedAt = isEndOfInvite(member) && (await timeOfSigning(group, member));
    const lostAt = signedAt || (member.signedAt ?? 0);
    if (lostAt >= since) losses.push({ userId: member.userId, lostAt, isRemoved: true });
  }
  return losses;
}

/** Those who left do not count, nor those who had an invite that came to nothing: that ends a membership too. */
async function isRemovedByOthers(group: DataContext, member: GroupMember): Promise<boolean> {
  if (!isOver(member) || hasLeft(member)) return false;
  if (!endsInviteAlone(member) || (await hasCome(group, member.userId))) return true;
  // Somebody may have altered their device to leave no trace, but not that of whoever had removed them before.
  return (await versionsOf(GroupMembers(group), member)).some(tellsOfRemoval);
}

/** A lower role is dated like the grant that it changes, so its date does not tell when somebody gave it. */
async function loweredSince(
  group: DataContext,
  since: number,
  role: GroupMemberRole,
): Promise<LostRole[]> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store || role <= GroupMemberRole.Reader) return [];
  const { roles } = await authorityOf(group);
  const losses: LostRole[] = [];
  for (const [userId, versions] of (await MembershipVersions.of(store)).byUserId) {
    const held = roles.get(userId) ?? GroupMemberRole.None;
    if (held === GroupMemberRole.None || held >= role) continue;
    const lostAt = versions
      // No row was signed after that, and there can be thousands for which to ask the log.
      .filter((version) => version.role === held && idTime(version.changeId) >= since)
      .map(({ changeId }) => store.log.rowWasSignedAt(changeId))
      .find((signedAt) => signedAt >= since);
    const member = lostAt && (await membershipOf(group, userId));
    const isLowered = member && (await hasHadRole(group, member, role));
    if (isLowered) losses.push({ userId, lostAt, isRemoved: false });
  }
  return losses;
}

/** Or a higher one, as far as this device has heard. Whose present role was decided has never had what a link would give. */
async function hasHadRole(
  group: DataContext,
  member: GroupMember,
  role: GroupMemberRole,
): Promise<boolean> {
  const past = await pastVersionsOf(GroupMembers(group), member.groupMemberId);
  return past.some(
    (version) =>
      !isOver(version) && version.role >= role && (isByLink(member) || !isByLink(version)),
  );
}
