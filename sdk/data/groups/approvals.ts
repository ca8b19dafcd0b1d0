import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature, signedByKey } from '../../crypto/signatures';
import { escapeFilterText } from '../../orm/query/filter-operands';
import type { SaveOptions } from '../../orm/types';
import { ASKED, UNASKED } from '../../orm/unasked';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { countedKey } from '../authority/counted-key';
import { followerOf } from '../authority/followers';
import { isFounder, isSignedByMember } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import { endUpdatesBy } from '../packages/end-updates';
import { keepLimitsBy } from '../packages/kept-limits';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import {
  timeOfChangeTo,
  timeOfKeepingGuest,
  timeOfTakingBack,
  timeSaid,
} from '../signing/signed-after';
import { type Changes, changesFor, type Settlement } from './changed-by';
import type { GroupMember, GroupMembersTable, MembershipChange } from './members';
import { endsInviteAlone, isOver, isRemoval } from './membership';
import { takeBackPublicRole } from './public-role';

// What members sign counts only while they have the role for it.

export const ENDS_OWN_ROLE =
  'A role counts only while whoever gave it keeps theirs, so this change would end your own. Ask the founder, or somebody else in charge, to make it.';

const TAKES_APPROVALS =
  'Members or apps are in this group on your word, and would go with your role. Have another Admin remove you, or agree to that.';

/** Whether members or apps would go with the role that this change takes away. */
export async function takesApprovals(
  group: DataContext,
  change: MembershipChange,
): Promise<boolean> {
  const publicKey = await keyLosingRank(group, change);
  return publicKey !== undefined && hasApprovals(group, publicKey, change.role);
}

/**
 * A role decides only about the member who gets it. So whoever takes one away signs before for what rests on it, unless
 * they want that to end, and whoever gives one for the members whom it would change. Answers the date at which the change
 * holds after that, if not at `signedAt`.
 */
export async function settleApprovals(
  group: DataContext,
  change: MembershipChange,
  { endsApprovals, signedAt }: { endsApprovals?: boolean; signedAt?: number } = {},
): Promise<number | undefined> {
  const publicKey = await keyLosingRank(group, change);
  if (!publicKey) {
    if (await removesMember(group, change)) {
      await endUpdatesBy(group, [change.userId], { decision: ASKED });
    } else if (await raisesToAdmin(group, change)) {
      return (await settleOthers(group, change, { signedAt })).signedAt;
    }
    return undefined;
  }
  if (change.userId === group.userContext.userId) {
    if (endsApprovals || !(await hasApprovals(group, publicKey, change.role))) return undefined;
    throw new Error(TAKES_APPROVALS);
  }
  const { groups, members } = authorityTables(group);
  if (!endsApprovals) {
    if (change.role < GroupMemberRole.Admin)
      await takeBackPublicRole(group, change.userId, publicKey);
    const settled = await settleOthers(group, change, { signedAt });
    const { refused } = await groups.resignAuthority({
      signedByKey: publicKey,
      exceptMembers: true,
    });
    // No reason to stop, or an Admin could make themself irremovable by a row that nobody can sign.
    if (refused.length > 0) console.warn('Some of what they approved cannot be kept:', refused);
    if (change.role < GroupMemberRole.Admin) {
      await endUpdatesBy(group, [change.userId], { isForChosen: true, decision: ASKED });
    }
    return settled.signedAt;
  }
  const { signersByKey } = await followerOf(group).current();
  const remove = (row: GroupMember) => {
    const removal = { ...row, deleted: true, role: GroupMemberRole.None };
    return members.signAndSave(removal, { ...ASKED, isSettled: true });
  };
  const settled = await settleOthers(group, change, { remove, signedAt });
  const keys = settled.formerLeaders;
  const userIds = keys.map((key) => signersByKey.get(key)?.signer ?? change.userId);
  for (const [at, key] of keys.entries()) await takeBackPublicRole(group, userIds[at]!, key);
  const authority = await followerOf(group).current();
  await keepLimitsBy(group, (row) => userIds.some((id) => isSignedByMember(authority, id, row)));
  await endUpdatesBy(group, userIds, { isForChosen: true, decision: ASKED });
  const groupRow = await groups.get(group.dataContextId);
  if (groupRow && keys.includes(signedByKey(groupRow) ?? '')) {
    await groups.signAndSave(groupRow, UNASKED);
  }
  return settled.signedAt;
}

/**
 * For signing a role again that somebody else had given, who is about to lose their say. Of Admins who remove each
 * other, the one who has led for longest stays. So whom they had made an Admin may not have led since before them.
 */
export function afterGranter(
  { role, signedAt = 0 }: Pick<GroupMember, 'role' | 'signedAt'>,
  granter: Pick<GroupMember, 'signedAt'> = {},
): SaveOptions {
  const isEarly = role >= GroupMemberRole.Admin && timeSaid({ signedAt }) < timeSaid(granter);
  return isEarly ? { writtenAt: timeOfChangeTo(granter) } : {};
}

/**
 * The member's key, when the signed-in user may make the change, and it leaves them with less to say. The word of an
 * Admin who has left counts until others have signed for that, or let them in again, and so does that of whomever they had
 * let in.
 */
async function keyLosingRank(
  group: DataContext,
  { userId, role }: MembershipChange,
): Promise<string | undefined> {
  const authority = await followerOf(group).current();
  const { keys, roles } = authority;
  const held = roles.get(userId) ?? GroupMemberRole.None;
  const ownRole = roles.get(group.userContext.userId) ?? GroupMemberRole.None;
  if (ownRole >= GroupMemberRole.Admin && held === GroupMemberRole.None) {
    const { members } = authorityTables(group);
    const member = await members.findOne({ userId: escapeFilterText(userId) });
    const key = countedKey(member?.publicKey, authority.userRows.get(userId));
    const isByOthers = member && isOver(member) && signedByKey(member) !== key;
    return isByOthers ? undefined : key;
  }
  const losesRank = !isFounder(authority, userId) && held >= GroupMemberRole.Admin && role < held;
  const publicKey = keys.get(userId);
  if (!losesRank || ownRole < held || !publicKey) return undefined;
  // An Admin can have given a member the key of another Admin, whose words count on.
  const isOfOtherAdmin = [...roles].some(
    ([id, other]) => id !== userId && other >= GroupMemberRole.Admin && keys.get(id) === publicKey,
  );
  return isOfOtherAdmin ? undefined : publicKey;
}

/** Whether the signed-in user takes a member who is no Admin out of the group. */
async function removesMember(group: DataContext, change: MembershipChange): Promise<boolean> {
  const { roles } = await followerOf(group).current();
  const held = roles.get(change.userId) ?? GroupMemberRole.None;
  const ownRole = roles.get(group.userContext.userId) ?? GroupMemberRole.None;
  const isMember = held > GroupMemberRole.None && held < GroupMemberRole.Admin;
  return isMember && isRemoval(change) && ownRole >= GroupMemberRole.Admin;
}

/** What they had said without the right to it, as before they heard that they were no Admin any more, comes to count. */
async function raisesToAdmin(
  group: DataContext,
  { deleted, role, userId }: MembershipChange,
): Promise<boolean> {
  const { roles } = await followerOf(group).current();
  return !deleted && role >= GroupMemberRole.Admin && role > (roles.get(userId) ?? 0);
}

async function hasApprovals(
  group: DataContext,
  publicKey: string,
  roleLeft: GroupMemberRole,
): Promise<boolean> {
  const [members, packages, versions] = await Promise.all([
    authorityTables(group).members.list({ deleted: { $ne: true } }),
    Packages(group).list(),
    PackageVersions(group).list(),
  ]);
  const isTheirs = (row: object) => getPublicKeyFromObjectSignature(row) === publicKey;
  return (
    members.some((row) => isTheirs(row) && !mayGrant(roleLeft, row.role)) ||
    (!mayGrant(roleLeft, GroupMemberRole.None) && [...packages, ...versions].some(isTheirs))
  );
}

/** An Admin can have let in thousands, and each row waits for the disk. */
const ROWS_IN_A_TURN = 10;

/**
 * Signs for the others whose role rests on words that will count no more, so that nobody is back or gets more by that.
 */
export async function settleOthers(
  group: DataContext,
  change: MembershipChange,
  {
    remove,
    ...settlement
  }: Pick<Settlement, 'isInVain' | 'signedAt'> & {
    /** For whoever is in the group on these words alone, if they are to go. */
    readonly remove?: (row: GroupMember) => Promise<unknown>;
  } = {},
): Promise<Pick<Changes, 'formerLeaders' | 'signedAt'>> {
  const { members } = authorityTables(group);
  const changes = await changesFor(group, change, { letsGo: !!remove, ...settlement });
  if (changes.endsOwnRole) throw new Error(ENDS_OWN_ROLE);
  const pause = pausingEvery(ROWS_IN_A_TURN);
  const going: GroupMember[] = [];
  for (const { granter, isBesideInvite, key, role, row, saidAt } of changes.members) {
    await pause();
    if (role === undefined) continue;
    if (isOver(row)) await sayEndAgain(members, row, saidAt);
    else if (role === GroupMemberRole.None) going.push(row);
    else {
      const said = { ...row, role, publicKey: key };
      const timeOf = isBesideInvite ? timeOfKeepingGuest : timeOfTakingBack;
      const writtenAt = timeOf({ signedAt: saidAt });
      const later = afterGranter({ role, signedAt: saidAt }, granter);
      await members.signAndSave(said, { writtenAt, ...later, isSettled: true });
    }
  }
  for (const row of remove ? [] : changes.resting) {
    await pause();
    await members.signAndSave(row, { writtenAt: timeOfKeepingGuest(row), isSettled: true });
  }
  for (const { grant, isOut, row } of remove ? [] : changes.others) {
    await pause();
    // No more than that for whoever is out: they may have dated it before others led.
    const role = (
      isOut ? Math.min(grant.role, GroupMemberRole.Writer) : grant.role
    ) as GroupMemberRole;
    await members.signBeneath(row, { role, publicKey: grant.key }, timeOfTakingBack(grant));
  }
  if (going.length > 0) {
    const userIds = going.map(({ userId }) => userId);
    await endUpdatesBy(group, userIds);
  }
  // Last, and whoever was let in by one of them before that one, or somebody could be back if the program ended in between.
  for (const row of going.sort((a, b) => (b.signedAt ?? 0) - (a.signedAt ?? 0))) {
    await pause();
    await remove?.(row);
  }
  return changes;
}

/** In the user's name, just after all that it ends, so that it yields to whatever others have decided since. */
async function sayEndAgain(
  members: GroupMembersTable,
  row: GroupMember,
  saidAt: number,
): Promise<void> {
  if (endsInviteAlone(row)) await members.signAndSave(row, UNASKED);
  else await members.renewRemoval(row, saidAt);
}
