import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { pausingEvery } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { isFounder } from '../authority/queries';
import { authorityTables } from '../authority/tables';
import { hasLeft, isOver, roleGivenBy } from './membership';
import { Outlook } from './outlook';
import { takeBackPublicRole } from './public-role';
import type { GroupMember } from './signed-membership';

// What members sign counts only while they have the role for it. So whoever takes that from an Admin signs first for those
// who shall stay as they are, and whoever gives it for those whom the new Admin's earlier words would change. For whoever
// leaves, the devices of the other Admins do it: see `signForLeavers`.

export const ENDS_OWN_ROLE =
  'A role counts only while whoever gave it keeps theirs, so this change would end your own. Ask the founder, or somebody else in charge, to make it.';

const { Admin, None } = GroupMemberRole;

/** Whether members would go with the role that this change takes away. */
export async function takesApprovals(group: DataContext, change: GroupMember): Promise<boolean> {
  const held = (await followerOf(group).current()).roles.get(change.userId) ?? None;
  if (held < Admin || roleGivenBy(change) >= held) return false;
  const before = await Outlook.of(group);
  if (change.userId === group.userContext.userId) return before.hasGuests();
  const after = before.after([change]);
  return before.userIds.some((id) => id !== change.userId && isIn(before, id) && !isIn(after, id));
}

function isIn(outlook: Outlook, userId: string): boolean {
  return roleGivenBy(outlook.latestOn(userId)) > None;
}

/** Whether it would cost the signed-in user their own role to sign this, or count for nothing. */
export async function endsOwnRole(group: DataContext, change: GroupMember): Promise<boolean> {
  const { userId } = group.userContext;
  const authority = await followerOf(group).current();
  const held = authority.roles.get(change.userId) ?? None;
  const isLeaving = change.userId === userId && isOver(change);
  const isOfAdmin = Math.max(held, roleGivenBy(change)) >= Admin; // who may have removed the user before
  if (!isOfAdmin || isLeaving || isFounder(authority, userId)) return false;
  const before = await Outlook.of(group);
  if (before.ownRole < Math.max(held, roleGivenBy(change))) return false; // the write check refuses that
  const after = before.after([change]);
  return after.ownRole < before.ownRole || after.latestOn(change.userId)?.row !== change;
}

/** An Admin can have let in thousands, and each row waits for the disk. */
const ROWS_IN_A_TURN = 10;

/** Call it just before the change is signed. With `letsGo`, whoever is here on that Admin's word alone goes with them. */
export async function settleApprovals(
  group: DataContext,
  change: GroupMember,
  { letsGo = false } = {},
): Promise<void> {
  const { userId } = change;
  const { keys, roles } = await followerOf(group).current();
  const held = roles.get(userId) ?? None;
  const role = roleGivenBy(change);
  const { userId: ownId } = group.userContext;
  if (userId === ownId || (roles.get(ownId) ?? None) < Math.max(held, role, Admin)) return;
  if (Math.max(held, role) >= Admin) await signForOthers(group, change, letsGo);
  const publicKey = keys.get(userId);
  if (held >= Admin && role < Admin && publicKey) await signForGroup(group, userId, publicKey);
}

/** Signs for all whom the change would alter otherwise. With a leaver, those on their word alone go. */
export async function signForOthers(
  group: DataContext,
  change: GroupMember,
  letsGo = false,
): Promise<void> {
  const { members } = authorityTables(group);
  const before = await Outlook.of(group);
  const pause = pausingEvery(ROWS_IN_A_TURN);
  const said: GroupMember[] = [];
  let after = before.after([change]);
  for (; ; after = before.after([change, ...said])) {
    const isOpen = (userId: string) =>
      userId !== change.userId && !said.some((row) => row.userId === userId);
    const isGuest = (userId: string) => isIn(before, userId) && !isIn(after, userId);
    const altered = before.userIds.filter(isOpen).flatMap((userId) => {
      const goes = letsGo || (hasLeft(change) && isGuest(userId));
      const row = before.versionToKeep(userId, after, goes);
      return row ? [row] : [];
    });
    // What is said of an Admin decides in turn about those whom they had let in. So they come one by one, the first first.
    const since = ({ userId }: GroupMember) =>
      before.leadsSince(userId) ?? after.leadsSince(userId) ?? Number.POSITIVE_INFINITY;
    const [first] = altered.toSorted((a, b) => since(a) - since(b));
    const isLeader = first !== undefined && since(first) < Number.POSITIVE_INFINITY;
    said.push(...(isLeader ? [first] : altered));
    if (!isLeader) break;
  }
  // An Admin who goes comes after whatever counts by their word, or somebody could be back if the program ended in between.
  for (const row of said.reverse()) {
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
