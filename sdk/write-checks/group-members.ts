/*
 * Decides whether a membership row may be stored in or removed from a group. A write must keep its
 * identity, be no older than the member's present row, and carry a counted member's signature;
 * only then are the roles of signer and target compared. A delete carries no signature here, so it
 * passes only when another row for the same member remains. Outside a group nothing is checked.
 */
import { isFounder, readmitsFounder } from '../data/authority/authority';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  isSameGrant,
  membershipFilter,
} from '../data/groups/members';
import { isEndOfInvite } from '../data/groups/membership';
import { writeNotAuthorized } from '../data/write-check';
import type { TableWriteCheck, TableWriteCheckOptions } from '../orm/types';
import { GroupMemberRole, mayGrant } from '../system/levels';
import { countedSigner } from './counted-signer';
import { checkSignedOrder } from './signed-order';

const refusal = (reason: string) => writeNotAuthorized(groupMembersTableName, reason);

export const checkGroupMember: TableWriteCheck<GroupMember> = async (stored, incoming, options) => {
  const { dataContext, recordId } = options;
  if (!dataContext.groupId) return;
  if (!incoming) return stored && checkDelete(stored, options);
  if (incoming.groupId !== dataContext.groupId || incoming.groupMemberId !== recordId) {
    throw refusal('the row names another group');
  }
  if (stored && !isOfSameMember(stored, incoming)) {
    throw refusal('membership identity cannot change');
  }
  // A member has one row at most. It counts under any id, or an old grant could come back past it.
  const earlier = stored ?? (await GroupMembers(dataContext).findOne(membershipFilter(incoming)));
  await checkSignedOrder(groupMembersTableName, earlier, incoming, options);

  const { signer, signerRole, authority } = await countedSigner(
    groupMembersTableName,
    incoming,
    dataContext,
  );
  const isReadmission = readmitsFounder(authority, incoming);
  const isOfFounder = incoming.userId === authority.founderUserId;
  // A readmission is the one case in which somebody else may sign the founder's row.
  if (isOfFounder && !isReadmission && signer !== incoming.userId) {
    throw refusal("only the founder writes the founder's row");
  }
  const isFirstReturn = isReadmission && isFounder(authority, incoming.userId);
  // On a first return the role still on record is left out, since a signer who ranks below it
  // would fail the comparison further down.
  const heldRole = isFirstReturn ? undefined : authority.roles.get(incoming.userId);
  // The end of an invite takes nothing else from anybody.
  const presentRole = (!isEndOfInvite(incoming) && heldRole) || GroupMemberRole.None;
  // Both sides count: the signer must be allowed to give the new role and must not rank below the
  // role held now. A Writer therefore can't demote an Admin, however low the new role is.
  if (!mayGrant(signerRole, incoming.role) || signerRole < presentRole) {
    throw refusal(`${signer} (${roleToText(signerRole)}) can't set this membership`);
  }
};

/** Refuses an unsigned delete, unless it takes away a duplicate, or an earlier version than the one left. */
async function checkDelete(
  stored: GroupMember,
  { dataContext, retainedRows = [], deletedRecordIds = [] }: TableWriteCheckOptions<GroupMember>,
): Promise<void> {
  const rows = await GroupMembers(dataContext).list(membershipFilter(stored));
  // Rows deleted in the same batch can't vouch for each other, or two duplicates could both go and
  // leave the member with none. A missing signedAt counts as 0: a row signed at 5 may go if one
  // signed at 9 stays, but not the reverse.
  const isDuplicate = [...rows, ...retainedRows].some(
    (row) =>
      isOfSameMember(row, stored) &&
      row.groupMemberId !== stored.groupMemberId &&
      !deletedRecordIds.includes(row.groupMemberId) &&
      (isSameGrant(row, stored) || (row.signedAt ?? 0) > (stored.signedAt ?? 0)),
  );
  if (!isDuplicate) throw refusal('memberships are removed by a signed delete');
}

function isOfSameMember(a: GroupMember, b: GroupMember): boolean {
  return a.groupId === b.groupId && a.userId === b.userId;
}

function roleToText(role: number): string {
  return Object.entries(GroupMemberRole).find(([, value]) => value === role)?.[0] ?? String(role);
}
