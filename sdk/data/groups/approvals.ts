import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { isFounder, roleToEnd } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { isOver, roleGivenBy } from './membership';
import { Outlook } from './outlook';
import { takeBackPublicRole } from './public-role';
import type { GroupMember } from './signed-membership';

// What members sign counts only while they have the role for it. So whoever takes that from an Admin signs first for those
// who shall stay as they are, and whoever gives it for those whom the new Admin's earlier versions would change.

export const ENDS_OWN_ROLE =
  'A role counts only while whoever gave it keeps theirs, so this change would end your own. Ask the founder, or somebody else in charge, to make it.';

const { Admin, None } = GroupMemberRole;

/** Whether it would cost the signed-in user their own role to sign this, or count for nothing. */
export async function endsOwnRole(group: DataContext, change: GroupMember): Promise<boolean> {
  const { userId } = group.userContext;
  const authority = await followerOf(group).current();
  const isLeaving = change.userId === userId && isOver(change);
  const rank = rankInvolved(authority, change); // whoever has this role may have removed the user before
  if (rank < Admin || isLeaving || isFounder(authority, userId)) return false;
  const before = await Outlook.of(group);
  if (before.ownRole < rank) return false; // the write check refuses the change then
  return before.isFutile(change);
}

/** An Admin can have let in thousands, and each row waits for the disk. */
const ROWS_IN_A_TURN = 10;

/** Signs for all whom the change would alter otherwise. Call it just before the change is signed. */
export async function settleApprovals(group: DataContext, change: GroupMember): Promise<void> {
  const { userId } = group.userContext;
  const authority = await followerOf(group).current();
  const rank = rankInvolved(authority, change);
  const mayChange = (authority.roles.get(userId) ?? None) >= rank && change.userId !== userId;
  if (rank >= Admin && mayChange) await keepApprovals(group, change);
}

/** Signs as `settleApprovals` does, but whatever the member's role is now. */
export async function keepApprovals(group: DataContext, change: GroupMember): Promise<void> {
  const { userId } = change;
  await signForMembers(group, change);
  const publicKey = (await followerOf(group).current()).keys.get(userId) ?? change.publicKey;
  if (roleGivenBy(change) < Admin && publicKey) await signForGroup(group, userId, publicKey);
}

/** The higher of the role that somebody has, or left with, and the one that they get. */
function rankInvolved(authority: GroupAuthority, change: GroupMember): GroupMemberRole {
  return Math.max(roleToEnd(authority, change), roleGivenBy(change)) as GroupMemberRole;
}

async function signForMembers(group: DataContext, change: GroupMember): Promise<void> {
  const { members } = authorityTables(group);
  const before = await Outlook.of(group);
  const pause = pausingEvery(ROWS_IN_A_TURN);
  const signed: GroupMember[] = [];
  for (;;) {
    const after = before.after([change, ...signed]);
    const done = new Set([change, ...signed].map(({ userId }) => userId));
    const altered = before.userIds
      .filter((userId) => !done.has(userId))
      .flatMap((userId) => before.versionToKeep(userId, after) ?? []);
    if (altered.length === 0) break;
    // The role of an Admin decides in turn about those whom they had let in.
    const admins = altered.filter(({ userId }) => before.isAdmin(userId) || after.isAdmin(userId));
    signed.push(...(admins.length > 0 ? admins : altered));
  }
  // An Admin who goes comes after all that rests on them, or somebody could be back if the program ended in between.
  for (const row of signed.reverse()) {
    await pause();
    await members.repeat(row);
  }
}

/** What they have signed for the group's name, and for its apps. */
async function signForGroup(group: DataContext, userId: string, publicKey: string): Promise<void> {
  await takeBackPublicRole(group, userId, publicKey);
  const { refused } = await authorityTables(group).groups.resignAuthority({
    signedByKey: publicKey,
    exceptMembers: true,
  });
  // No reason to stop, or an Admin could make themself irremovable by a row that nobody can sign.
  if (refused.length > 0) console.warn('Some of what they approved cannot be kept:', refused);
}
