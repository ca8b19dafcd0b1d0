import type { DataContext } from '../context/data-context';
import { getGroupAuthority } from '../data/authority/authority';
import { chainOfGrants } from '../data/authority/grant-chain';
import { type GroupMember, GroupMembers } from '../data/groups/members';
import { AS_UNKNOWN, noteFellowMember } from '../data/users/on-record';
import { type User, Users } from '../data/users/users';
import { GroupMemberRole } from '../system/levels';
import { MAX_SEED_ENTRIES } from './approval-message';

/**
 * The rows by which a joiner can count the approver before anything has synchronised. A large
 * group has more than a message holds, so the founder and those who lead to the approver come first.
 */
export async function authoritySeed(
  groupContext: DataContext,
): Promise<{ groupMembers: GroupMember[]; users: User[] }> {
  const { userContext, dataContextId: groupId } = groupContext;
  const authority = await getGroupAuthority(userContext, groupId);
  const candidates = await GroupMembers(groupContext).list({
    groupId,
    deleted: { $ne: true },
    role: { $gte: GroupMemberRole.Admin },
  });
  const adminsByUserId = new Map(
    candidates
      .filter(({ userId, role }) => authority.roles.get(userId) === role)
      .map((member) => [member.userId, member]),
  );
  const userIds = new Set([
    ...(authority.founderUserId ? [authority.founderUserId] : []),
    ...chainOfGrants(userContext.userId, adminsByUserId, authority),
    ...adminsByUserId.keys(),
    ...authority.keys.keys(),
  ]);
  const firstOf = <Entry>(byUserId: ReadonlyMap<string, Entry>) =>
    [...userIds].flatMap((userId) => byUserId.get(userId) ?? []).slice(0, MAX_SEED_ENTRIES);
  // Whoever was only invited has a profile of ours. In the group it would say that they have come: see `hasCome`.
  const isHere = ({ userId }: User) =>
    userId === authority.founderUserId || !!authority.userRows.get(userId)?.inGroup?.signature;
  return { groupMembers: firstOf(adminsByUserId), users: firstOf(authority.users).filter(isHere) };
}

/** Makes a user known to the group's store and to our own. What either knows already is kept. */
export async function introduceUser(
  groupContext: DataContext,
  user: User,
  { isForGroupOnly = false } = {},
): Promise<void> {
  if (!isForGroupOnly) await noteFellowMember(groupContext.userContext.userDataContext, user);
  await Users(groupContext).save({ ...user }, AS_UNKNOWN);
}
