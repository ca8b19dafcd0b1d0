import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature, signedByKey } from '../../crypto/signatures';
import { escapeFilterText } from '../../orm/query/filter-operands';
import type { SaveOptions } from '../../orm/types';
import { ASKED, UNASKED } from '../../orm/unasked';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { pausingEvery } from '../../util/timers';
import { countedKey } from '../authority/counted-key';
import { followerOf } from '../authority/followers';
import { isFounder } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import { timeOfChangeTo, timeOfTakingBack } from '../signing/signed-after';
import { isSignedByUser } from '../users/signing';
import type { GroupMember, GroupMembersTable, MembershipChange } from './members';
import { hasLeft, isAfterRemoval, isEndOfInvite, isForSignersKey, isOver } from './membership';
import { MembershipHistory } from './membership-history';
import { takeBackPublicRole } from './public-role';
import { pastVersionsOf, versionsSourceOf } from './versions-source';

// What members sign counts only while they have the role for it.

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
 * they want that to end, and whoever gives one for the members whom it would change.
 */
export async function settleApprovals(
  group: DataContext,
  change: MembershipChange,
  endsApprovals = false,
): Promise<void> {
  const publicKey = await keyLosingRank(group, change);
  if (!publicKey) return keepMembersAsTheyAre(group, change);
  if (change.userId === group.userContext.userId) {
    if (endsApprovals || !(await hasApprovals(group, publicKey, change.role))) return;
    throw new Error(TAKES_APPROVALS);
  }
  if (change.role < GroupMemberRole.Admin)
    await takeBackPublicRole(group, change.userId, publicKey);
  if (endsApprovals) return endApprovals(group, publicKey, change.role);
  const hasRole = (await followerOf(group).current()).roles.get(change.userId);
  if (!hasRole) await giveRolesAgain(group, publicKey, change.userId);
  const { groups } = authorityTables(group);
  const { refused } = await groups.resignAuthority({ signedByKey: publicKey });
  // No reason to stop, or an Admin could make themself irremovable by a row that nobody can sign.
  if (refused.length > 0) console.warn('Some of what they approved cannot be kept:', refused);
  await signBeneathOthers(group, publicKey);
}

/** The last that the owner of that key has said of each member, whether or not it counts, with the row that stands. */
async function* wordsBy(group: DataContext, publicKey: string, latest?: GroupMember) {
  const { members } = authorityTables(group);
  for (const word of (await versionsSourceOf(members)?.getVersionsBy(publicKey, latest)) ?? []) {
    if (word.groupId !== group.dataContextId) continue;
    const member = await members.findOne({ userId: escapeFilterText(word.userId) });
    if (member) yield { word, member };
  }
}

/** For whomever they had let in, and others have removed since: if that falls, they are a member again. */
async function signBeneathOthers(group: DataContext, publicKey: string): Promise<void> {
  const { members } = authorityTables(group);
  const me = await group.userContext.getMe();
  for await (const { word, member } of wordsBy(group, publicKey)) {
    if (isOver(word) || !isOver(member) || isSignedByUser(member, me)) continue;
    if (isForSignersKey(word)) continue;
    await members.signBeneath(word, word, timeOfTakingBack(word));
  }
}

/**
 * Since they left, members have had what others had given in place of the roles that they gave last. What has come since is
 * of no account, whatever its date.
 */
async function giveRolesAgain(
  group: DataContext,
  publicKey: string,
  leaverId: string,
): Promise<void> {
  const { members } = authorityTables(group);
  const farewell = await members.findOne({ userId: escapeFilterText(leaverId) });
  const { signedAt: leftAt = 0 } = farewell ?? {};
  for await (const { word, member } of wordsBy(group, publicKey, farewell)) {
    const { signedAt = 0 } = word;
    const isReplaced = signedAt > (member.signedAt ?? 0) && signedAt <= leftAt;
    if (!isReplaced || isOver(word) || isOver(member)) continue;
    await members.signAndSave(
      { ...member, role: word.role },
      { writtenAt: timeOfTakingBack(word) },
    );
  }
}

/**
 * What somebody had said of others without the right to it, as before they heard that they were no Admin any more, comes
 * to count once they are one. If it takes the role of the signed-in user, no word of theirs helps, and this throws.
 */
async function keepMembersAsTheyAre(
  group: DataContext,
  { userId, role, deleted, publicKey }: MembershipChange,
): Promise<void> {
  const { keys, roles, userRows } = await followerOf(group).current();
  const held = roles.get(userId) ?? GroupMemberRole.None;
  if (deleted || role < GroupMemberRole.Admin || role <= held) return;
  const { members } = authorityTables(group);
  const key = countedKey(publicKey ?? keys.get(userId), userRows.get(userId));
  if (!key) return;
  for await (const { word, member } of wordsBy(group, key)) {
    const isLater = (word.signedAt ?? 0) > (member.signedAt ?? 0);
    if (word.userId === userId || !isLater) continue;
    if (!mayGrant(role, Math.max(word.role, member.role))) continue;
    await members.signAndSave(member, { writtenAt: timeOfTakingBack(word) });
  }
}

/**
 * For signing a role again that somebody else had given, who is about to lose their say. Of Admins who remove each
 * other, the one who has led for longest stays. So whom they had made an Admin may not have led since before them.
 */
export function afterGranter(
  { role, signedAt = 0 }: Pick<GroupMember, 'role' | 'signedAt'>,
  granter: Pick<GroupMember, 'signedAt'> = {},
): SaveOptions {
  const isEarly = role >= GroupMemberRole.Admin && signedAt < (granter.signedAt ?? 0);
  return isEarly ? { writtenAt: timeOfChangeTo(granter) } : {};
}

/**
 * The member's key, when the signed-in user may make the change, and it leaves them with less to say. The word of an
 * Admin who has left counts until others have signed for that, or let them in again.
 */
async function keyLosingRank(
  group: DataContext,
  { userId, role }: MembershipChange,
): Promise<string | undefined> {
  const authority = await followerOf(group).current();
  const { roles } = authority;
  const held = roles.get(userId) ?? GroupMemberRole.None;
  const ownRole = roles.get(group.userContext.userId) ?? GroupMemberRole.None;
  if (ownRole >= GroupMemberRole.Admin && held === GroupMemberRole.None) {
    const { members } = authorityTables(group);
    const member = await members.findOne({ userId: escapeFilterText(userId) });
    return member && hasLeft(member) ? member.publicKey : undefined;
  }
  const losesRank = !isFounder(authority, userId) && held >= GroupMemberRole.Admin && role < held;
  return losesRank && ownRole >= held
    ? keyOfTheirOwn(authority, userId, authority.keys.get(userId))
    : undefined;
}

/** An Admin can put somebody they made up into the group under another member's key, whose words it stays. */
function keyOfTheirOwn(
  { keys, userRows, users }: GroupAuthority,
  userId: string,
  grantedKey: string | undefined,
): string | undefined {
  const publicKey = countedKey(grantedKey, userRows.get(userId));
  const hasProved = (id: string) => users.get(id)?.publicKey === publicKey;
  const isAnothers = ([id, key]: [string, string]) =>
    id !== userId && key === publicKey && hasProved(id);
  return !hasProved(userId) && [...keys].some(isAnothers) ? undefined : publicKey;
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

/** Removes whoever was in the group on the word of that key alone, and leaves out whomever it had removed. */
async function endApprovals(
  group: DataContext,
  publicKey: string,
  roleLeft: GroupMemberRole,
): Promise<void> {
  const { groups, members } = authorityTables(group);
  const { leaders, rows } = await fallingWith(group, [publicKey], roleLeft);
  for (const { key, userId } of leaders) await takeBackPublicRole(group, userId, key);
  const groupRow = await groups.get(group.dataContextId);
  const keys = [publicKey, ...leaders.map(({ key }) => key)];
  if (groupRow && keys.includes(signedByKey(groupRow) ?? '')) {
    await groups.signAndSave(groupRow, UNASKED);
  }
  const pause = pausingEvery(ROWS_IN_A_TURN);
  for (const row of rows) {
    await pause();
    if (isOver(row)) await sayEndAgain(members, row);
    else {
      const removal = { ...row, deleted: true, role: GroupMemberRole.None };
      await members.signAndSave(removal, { ...ASKED, isSettled: true });
    }
  }
}

/** In the user's name, after what it ends, so that it yields to whatever others have decided since. */
export async function sayEndAgain(members: GroupMembersTable, row: GroupMember): Promise<void> {
  const isOfInviteAlone = isEndOfInvite(row) && !isAfterRemoval(row); // ends nothing that others have given
  if (isOfInviteAlone) await members.signAndSave(row, UNASKED);
  else await members.renewRemoval(row);
}

interface Falling {
  /**
   * Of those whom one of them has put out, and then of the members who are in on nobody else's word, the last first. Signed
   * in this order, nobody is back if the program ends in between.
   */
  readonly rows: readonly GroupMember[];
  /** Who loses the say of an Admin. */
  readonly leaders: readonly { readonly userId: string; readonly key: string }[];
}

/**
 * What falls once the owners of these keys have only the role that is left to them, and whoever led on their word leads no more.
 * Each such row needs another, or whatever the member had been before would come to count again.
 */
export async function fallingWith(
  group: DataContext,
  publicKeys: readonly string[],
  roleLeft: GroupMemberRole,
): Promise<Falling> {
  const authority = await followerOf(group).current();
  const { members } = authorityTables(group);
  const stored = await members.list({ groupId: group.dataContextId });
  const memberships = await Promise.all(
    stored.map(async (row) => ({ row, grant: await latestWordOfOthers(members, row) })),
  );
  const membershipsByGranter = groupBy(memberships, ({ grant }) => signedByKey(grant) ?? '');
  const rolesLeft = new Map(publicKeys.map((key) => [key, roleLeft]));
  const isFalling = (version: GroupMember) => {
    const left = rolesLeft.get(signedByKey(version) ?? '');
    return left !== undefined && !mayGrant(left, version.role);
  };
  const rows = new Set<GroupMember>();
  const leaders: { userId: string; key: string }[] = [];
  const pause = pausingEvery(ROWS_IN_A_TURN);
  // Both grow while they are walked.
  for (const granter of rolesLeft.keys()) {
    for (const { grant, row } of membershipsByGranter.get(granter) ?? []) {
      await pause();
      if (!isFalling(grant)) continue;
      const { groupMemberId, userId } = row;
      const versions = isOver(grant) ? [] : await pastVersionsOf(members, groupMemberId);
      // Whom one of them has removed, and another let in again, was in on nobody else's word.
      const byOthers = versions.filter((version) => isOver(version) || !isFalling(version));
      const beside = new MembershipHistory(byOthers, { authority }).givenBeside()?.version;
      if (isOver(row) || !beside) rows.add(row);
      if (beside) {
        const besideKey = signedByKey(beside) ?? ''; // whose say may fall later
        const others = membershipsByGranter.get(besideKey) ?? [];
        others.push({ row, grant: beside });
        membershipsByGranter.set(besideKey, others);
      }
      const key = keyOfTheirOwn(authority, userId, grant.publicKey);
      const { Admin, None } = GroupMemberRole;
      const isLeader = !isOver(grant) && grant.role >= Admin;
      if (!key || !isLeader || rolesLeft.has(key) || (beside?.role ?? None) >= grant.role) continue;
      rolesLeft.set(key, beside?.role ?? None);
      leaders.push({ userId, key });
    }
  }
  const lastFirst = [...rows].toReversed();
  const ended = lastFirst.filter(isOver);
  return { leaders, rows: [...ended, ...lastFirst.filter((row) => !isOver(row))] };
}

/** What they have said of themselves is none: whoever has left goes on having had their role from others. */
async function latestWordOfOthers(
  members: GroupMembersTable,
  row: GroupMember,
): Promise<GroupMember> {
  if (!hasLeft(row)) return row;
  const versions = await pastVersionsOf(members, row.groupMemberId);
  const byOthers = versions.filter((version) => !isForSignersKey(version));
  return byOthers.toSorted((a, b) => (b.signedAt ?? 0) - (a.signedAt ?? 0))[0] ?? row;
}
