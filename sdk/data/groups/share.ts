import { z } from 'zod';
import { getUserContext } from '../../context/current';
import type { UserContext } from '../../context/user-context';
import { dataSourceChain } from '../../orm/sources/data-source-chain';
import type { Table } from '../../orm/table/table';
import type { DataSource, Row } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { getGroupAuthority, groupSigner, invalidateGroupAuthority } from '../authority/authority';
import { FAR_MS } from '../changes/change-tracking-table';
import { checkOwnSave, type SignedRow } from '../signing/signed-save';
import { isWriteRefusal } from '../write-check';
import { type Group, Groups } from './groups';
import { withKeysOf } from './keys';
import { type GroupMember, GroupMembers, membershipFilter, membershipOf } from './members';
import { isOver } from './membership';

/** What a new member needs in order to count anyone in a group store that is still empty. */
export type GroupShare = { group: Group; groupMembers: GroupMember[] };

const MAX_SHARED_MEMBERS = 5;

const text = z.string().min(1);
const shareForm = z.object({
  group: z.object({ groupId: text, name: text }),
  groupMembers: z.array(
    z.object({
      groupMemberId: text,
      groupId: text,
      userId: text,
      role: z.number().min(GroupMemberRole.Admin),
    }),
  ),
});

/** Makes what a new member needs from the group. Without a `userContext`, that of the process serves. */
export async function generateGroupShare(
  groupId: string,
  userContext?: UserContext,
): Promise<GroupShare> {
  const user = userContext ?? (await getUserContext());
  const group = await groupRowToShare(user, groupId);
  const groupMembers = await GroupMembers(user.getDataContext(groupId)).list(
    { deleted: { $ne: true }, role: { $gte: GroupMemberRole.Admin } },
    { sortBy: ['-groupMemberId'], pageSize: MAX_SHARED_MEMBERS },
  );
  if (groupMembers.length === 0) {
    console.warn('No admin members, first connection will rely exclusively on founder');
  }
  return { group, groupMembers };
}

/**
 * The personal copy, unless removing or restoring the group has signed that again: it may then say
 * something outdated under a later date, and a joiner would refuse the group's real row for it.
 */
export async function groupRowToShare(userContext: UserContext, groupId: string): Promise<Group> {
  const personalCopy = await Groups(userContext.userDataContext).get(groupId);
  if (!personalCopy) throw new Error('Group not found');
  const { group } = await getGroupAuthority(userContext, groupId);
  const { founderKey: _notSigned, ...row } =
    group && isSignedLater(personalCopy, group) ? group : personalCopy;
  return withKeysOf(row, personalCopy);
}

/** Tests the form alone: whether the rows count is decided by their signatures. */
export function validateGroupShare(value: unknown): value is GroupShare {
  return shareForm.safeParse(value).success;
}

/**
 * Writes a share below the write checks, which would refuse it in an empty store, and below change
 * tracking, which would pass it on as our own work. What is unchecked only fills gaps. The tables don't hear of such
 * writes by themselves, and a window would go on taking whoever is let in again for a former member.
 */
export async function seedGroupContextFromShare(
  userContext: UserContext,
  { group, groupMembers }: GroupShare,
  extraMembers: readonly GroupMember[] = [],
): Promise<void> {
  const groupContext = userContext.getDataContext(group.groupId);
  const groups = Groups(groupContext);
  const members = GroupMembers(groupContext);
  const authority = await getGroupAuthority(userContext, group.groupId);
  // A member's store has what others decided, which stands even if its signer has left since. Otherwise a former member
  // could bring themself back by an invite with the rows from before.
  const isMember =
    authority.roles.get(userContext.userId) &&
    (await membershipOf(groupContext, userContext.userId)) !== undefined;
  // To anybody else, what nobody has signed who counts is no more than a gap: they may have joined an imitation before.
  const countedOnly = <T extends SignedRow>(stored: T | undefined) =>
    isMember || (stored && groupSigner(authority, stored)) ? stored : undefined;
  const reports: (() => unknown)[] = [];
  const reportLater = <T extends Row>(table: Table<T>, dataObject: T) =>
    reports.push(() =>
      table.dataChangedEmitter.emit({ dataObject, op: 'update', source: 'local' }),
    );
  try {
    if (await maySeed(groups, group, countedOnly(await groups.get(group.groupId)))) {
      const { founderKey: _notSigned, ...row } = group;
      // biome-ignore lint/plugin: below change tracking
      reportLater(groups, await storeOf(groups).save(row));
    }
    for (const member of [...groupMembers, ...extraMembers]) {
      if (!member.userId || member.groupId !== group.groupId || isDatedAhead(member)) continue;
      if (isOver(member)) continue; // what a leaver had signed would count, and nobody here has checked that they led
      const known = await members.findOne(membershipFilter(member));
      // A member has one row. An id that is not theirs might be that of somebody else's.
      if (known && known.groupMemberId !== member.groupMemberId) continue;
      if (!(await maySeed(members, member, countedOnly(known)))) continue;
      // biome-ignore lint/plugin: below change tracking
      reportLater(members, await storeOf(members).save({ ...member }, { insertOnly: !known }));
    }
  } finally {
    invalidateGroupAuthority(userContext, group.groupId);
    for (const report of reports) void report();
  }
}

/** Whether a handed-over row may be stored. Anyone can date one ahead, and it would shut out every real one. */
async function maySeed<T extends SignedRow>(
  table: Table<T>,
  row: T,
  stored: T | undefined,
): Promise<boolean> {
  if (!stored) return true;
  if (!isSignedLater(row, stored)) return false;
  try {
    await checkOwnSave(table, row);
    return true;
  } catch (error) {
    if (isWriteRefusal(error)) return false;
    throw error;
  }
}

/**
 * Whether a clock that was ahead has dated the row. Its device dates the grant anew once the clock is right. Whoever
 * kept the first one could show it later, and would be back after a removal that came before that date.
 */
function isDatedAhead({ signedAt = 0 }: SignedRow): boolean {
  return signedAt > Date.now() + FAR_MS;
}

function isSignedLater(row: SignedRow, other: SignedRow): boolean {
  return (row.signedAt ?? 0) > (other.signedAt ?? 0);
}

function storeOf<T extends Row>(table: Table<T>): DataSource<T> {
  return dataSourceChain(table.dataSource).at(-1)!;
}
