import type { DataContext } from '../../sdk/context/data-context';
import { signedByKey } from '../../sdk/crypto/signatures';
import { type GroupMember, GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import { Users } from '../../sdk/data/users/users';
import { escapeFilterText } from '../../sdk/orm/query/filter-operands';
import { mayGrant } from '../../sdk/system/levels';

/**
 * The user's membership, when somebody on whose word it stands has lost the right to give it. One of
 * whom this device has yet to hear, as while it first reads a group, ends nothing.
 */
export async function grantEndedByOthers(
  group: DataContext,
  userId: string,
): Promise<GroupMember | undefined> {
  const own = await membershipOf(group, userId);
  if (!own || isOver(own)) return undefined;
  const seenUserIds = new Set([userId]);
  for (let member = own; ; ) {
    const granter = await granterOf(group, member);
    if (!granter || seenUserIds.has(granter.userId)) return undefined;
    if (granter.deleted || !mayGrant(granter.role, member.role)) return own;
    seenUserIds.add(granter.userId);
    member = granter;
  }
}

async function granterOf(group: DataContext, member: GroupMember) {
  const publicKey = escapeFilterText(signedByKey(member) ?? '');
  const granter =
    (await Users(group).findOne({ publicKey })) ??
    (await GroupMembers(group).findOne({ publicKey })); // their profile may be yet to come
  return granter && membershipOf(group, granter.userId);
}
