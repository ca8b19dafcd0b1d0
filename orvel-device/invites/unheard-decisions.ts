import type { DataContext } from '../../sdk/context/data-context';
import { signedByKey } from '../../sdk/crypto/signatures';
import { authorityOf, groupSigner } from '../../sdk/data/authority/authority';
import { type GroupMember, GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { isEndOfInvite, isOver, isRemoval } from '../../sdk/data/groups/membership';
import { isTakenBack } from '../../sdk/data/groups/membership-history';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { isGivenByLink, isSignedByProgramAfter } from '../../sdk/data/signing/signed-after';
import { keySucceeds } from '../../sdk/data/users/signing';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { idTime } from '../../sdk/util/ids';
import { foldIfPossible } from '../store/active-set';
import { trackedStoreOf } from '../store/past-versions';
import { MembershipVersions, type SignedVersion } from '../sync/apply/membership-versions';
import { findUndoneRemovals } from '../sync/apply/renewed-removals';
import { readMembership } from './known-membership';

/** Something that became of a member because one device had not heard of what another had decided. */
export interface UnheardDecision {
  readonly outcome: 'out' | 'removed' | 'back' | 'in';
  readonly userId: string;
  /** Of the word that is not in force, or of the user's removal, which is told of once. */
  readonly signedAt: number;
  /** The Admin who had let them in, has let them in again, or had removed them. This may be the user. */
  readonly adminId: string;
}

/**
 * What the user may want to set right, as their word had another outcome than they meant:
 *
 * - Whoever is out since the user took the role of the Admin who had let them in. Those of whom this device had
 *   heard were signed for or ended then. To keep the others takes a person, since a former Admin can date a grant as
 *   they like. Likewise, whoever is in though that Admin had removed them.
 * - The same for that Admin, who has to ask another one. Whoever is out of the group themselves is not told.
 * - Whoever is back after the user had removed them, by somebody who does not say that they knew. Devices on an
 *   earlier version never say so, and date every new role now.
 * - Whoever is out since another Admin had removed them, when the user, who had yet to hear of it, gave them a role.
 */
export async function findUnheardDecision(
  group: DataContext,
  groupMemberId: string,
): Promise<UnheardDecision | undefined> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store) return undefined;
  const known = await MembershipVersions.of(store);
  const versions = known.ofRecord(groupMemberId).toSorted((a, b) => b.signedAt - a.signedAt);
  const [latest] = versions;
  const ownUserId = group.userContext.userId;
  if (!latest || latest.userId === ownUserId) return undefined;
  const { userId, signedAt } = latest;
  const authority = await authorityOf(group);
  const ownRole = authority.roles.get(ownUserId);
  if (!ownRole) return undefined;
  const isIn = Boolean(authority.roles.get(userId));
  const isOwn = ({ signingKey }: SignedVersion) =>
    known.userIdsByKey.get(signingKey)?.has(ownUserId);
  const removal = versions.find((version) => isOwn(version) && isOver(version));
  if (isIn && removal && mayGrant(ownRole, removal.role)) {
    const heard = await readMembership(group.userContext, group.dataContextId, userId);
    const own = heard?.history.words.find(({ version }) => version.signedAt === removal.signedAt);
    if (own && isTakenBack(own)) return undefined; // only an invite has come to nothing
    const member = await membershipOf(group, userId);
    const adminId = member?.deleted === undefined && groupSigner(authority, member ?? {})?.signer;
    if (!adminId || adminId === ownUserId) return undefined;
    // The program is just about to sign that removal again.
    const undone = await findUndoneRemovals({ dataContext: group, store });
    if (undone.some((one) => one.userId === userId)) return undefined;
    return { outcome: 'back', userId, adminId, signedAt: removal.signedAt };
  }
  const isInForce = isIn !== isOver(latest) || (!isIn && authority.roles.has(userId));
  if (isInForce) {
    const mayInvite = !isIn && mayGrant(ownRole, GroupMemberRole.None);
    return mayInvite ? findRemovalBeforeRole(known, userId, ownUserId) : undefined;
  }
  const adminId = await findFallenAdmin(group, latest);
  return adminId ? { outcome: isIn ? 'in' : 'out', userId, adminId, signedAt } : undefined;
}

/** A new role is dated like the grant that it changes, so only the ids of the changes tell what was decided last. */
function findRemovalBeforeRole(
  known: MembershipVersions,
  userId: string,
  ownUserId: string,
): UnheardDecision | undefined {
  const history = known.historyOf(userId);
  // About whoever comes by an open link, the user is asked: see `judgeGuestsAgain`.
  const isByProgram = (version: SignedVersion) =>
    isGivenByLink(version) ||
    (!isEndOfInvite(version) &&
      history.some((earlier) => isSignedByProgramAfter(earlier, version)));
  const decisions = history
    .filter((version) => !isByProgram(version))
    .sort((a, b) => idTime(a.changeId) - idTime(b.changeId));
  const isBy = (signerId: string, { signingKey }: SignedVersion) =>
    known.userIdsByKey.get(signingKey)?.has(signerId) ?? false;
  const own = decisions.findLast((version) => isBy(ownUserId, version));
  const removal = decisions.findLast(isRemoval);
  if (!own || isOver(own) || !removal || decisions.indexOf(removal) > decisions.indexOf(own)) {
    return undefined;
  }
  const [adminId] = known.userIdsByKey.get(removal.signingKey) ?? [];
  if (!adminId || isBy(userId, removal) || isBy(ownUserId, removal)) return undefined;
  return { outcome: 'removed', userId, adminId, signedAt: own.signedAt };
}

/**
 * Whether this device has heard of a later word that does not count any more, on the member or on whoever has signed their
 * row. While it did, the row was not in force.
 */
export async function outlivesLaterWord(group: DataContext, member: GroupMember): Promise<boolean> {
  const store = await trackedStoreOf(GroupMembers(group));
  if (!store) return false;
  const known = await MembershipVersions.of(store);
  const signerIds = known.userIdsByKey.get(signedByKey(member) ?? '') ?? [];
  for (const userId of new Set([member.userId, ...signerIds])) {
    const { signedAt = 0 } = (await membershipOf(group, userId)) ?? {};
    if (known.byUserId.get(userId)?.some((word) => word.signedAt > signedAt)) return true;
  }
  return false;
}

/** An app that is not in a group, or not as an Admin had chosen it, since others heard of that too late. */
export interface UnheardApp {
  /** Whether the group has the app, as others had chosen it. */
  readonly isHere: boolean;
  readonly name: string;
  readonly signedAt: number;
  readonly adminId: string;
}

/**
 * For whoever has taken the role of that Admin, if they have heard of it since: they were asked about what they knew. The
 * Admin is told in any case.
 */
export async function findUnheardApp(
  group: DataContext,
  packageId: string,
): Promise<UnheardApp | undefined> {
  const packages = Packages(group);
  const store = await trackedStoreOf(packages);
  if (!store) return undefined;
  const { active, held } = store.log.liveChangesOf(packages.tableName, packageId);
  const [latest] = [...active, ...held].toSorted((a, b) => b.createdAt - a.createdAt);
  const chosen = latest && (foldIfPossible([latest]) as Package | undefined);
  const stored = await packages.get(packageId);
  const signingKey = chosen && signedByKey(chosen);
  if (!signingKey || chosen.signature === stored?.signature) return undefined;
  const adminId = await findFallenAdmin(group, { signingKey, role: GroupMemberRole.None });
  const isUnheard = held.includes(latest) || adminId === group.userContext.userId;
  if (!adminId || !isUnheard) return undefined;
  const { name, signedAt = 0 } = chosen;
  return { isHere: stored !== undefined, name, signedAt, adminId };
}

/** Who has signed it and may do so no more, if that is the user, or the user has taken their role. */
async function findFallenAdmin(
  group: DataContext,
  { signingKey, role }: Pick<SignedVersion, 'signingKey' | 'role'>,
): Promise<string | undefined> {
  const store = await trackedStoreOf(GroupMembers(group));
  const known = store && (await MembershipVersions.of(store));
  const authority = await authorityOf(group);
  const ownUserId = group.userContext.userId;
  const ownRole = authority.roles.get(ownUserId);
  if (!ownRole) return undefined;
  for (const adminId of known?.userIdsByKey.get(signingKey) ?? []) {
    const admin = await membershipOf(group, adminId);
    // Whoever has lost their key and was let in again has the role, but not for what the lost key had signed.
    const profile = authority.userRows.get(adminId)?.inGroup;
    const isTheirKey = !profile || keySucceeds(profile, signingKey);
    if (!admin || (isTheirKey && mayGrant(admin.role, role))) continue;
    const isToBeTold =
      adminId === ownUserId
        ? !mayGrant(ownRole, role)
        : groupSigner(authority, admin)?.signer === ownUserId;
    if (isToBeTold) return adminId;
  }
  return undefined;
}
