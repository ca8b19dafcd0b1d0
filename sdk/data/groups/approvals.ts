import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature, signedByKey } from '../../crypto/signatures';
import { ASKED, UNASKED } from '../../orm/unasked';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { followerOf } from '../authority/followers';
import { isFounder } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import type { MembershipChange } from './members';
import { takeBackPublicRole } from './public-role';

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

/** Whoever takes a role away signs before for what rests on it, unless they want that to end. */
export async function settleApprovals(
  group: DataContext,
  change: MembershipChange,
  endsApprovals: boolean,
): Promise<void> {
  const publicKey = await keyLosingRank(group, change);
  if (!publicKey) return;
  if (change.userId === group.userContext.userId) {
    if (endsApprovals || !(await hasApprovals(group, publicKey, change.role))) return;
    throw new Error(TAKES_APPROVALS);
  }
  if (change.role < GroupMemberRole.Admin) await takeBackPublicRole(group, publicKey);
  if (endsApprovals) return endApprovals(group, publicKey, change.role);
  const { groups } = authorityTables(group);
  const { refused } = await groups.resignAuthority({ signedByKey: publicKey });
  // No reason to stop, or an Admin could make themself irremovable by a row that nobody can sign.
  if (refused.length > 0) console.warn('Some of what they approved cannot be kept:', refused);
}

/** The member's key, when the signed-in user may make the change, and it leaves them with less to say. */
async function keyLosingRank(
  group: DataContext,
  { userId, role }: MembershipChange,
): Promise<string | undefined> {
  const authority = await followerOf(group).current();
  const { keys, roles } = authority;
  const held = roles.get(userId) ?? GroupMemberRole.None;
  const ownRole = roles.get(group.userContext.userId) ?? GroupMemberRole.None;
  const losesRank = !isFounder(authority, userId) && held >= GroupMemberRole.Admin && role < held;
  return losesRank && ownRole >= held ? keys.get(userId) : undefined;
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

/**
 * Removes whoever is in the group on the word of that key, each by a row of their own. Without that, whatever these
 * people had been before would come to count again.
 */
async function endApprovals(
  group: DataContext,
  publicKey: string,
  roleLeft: GroupMemberRole,
): Promise<void> {
  const { groups, members } = authorityTables(group);
  const groupRow = await groups.get(group.dataContextId);
  if (groupRow && signedByKey(groupRow) === publicKey) {
    await groups.signAndSave(groupRow, UNASKED);
  }
  for (const row of await members.list({ groupId: group.dataContextId })) {
    if (signedByKey(row) !== publicKey || mayGrant(roleLeft, row.role)) continue;
    const deleted = row.deleted || row.role > GroupMemberRole.None;
    const removal = { ...row, deleted, role: GroupMemberRole.None };
    await members.signAndSave(removal, { ...ASKED, endsApprovals: true });
  }
}
