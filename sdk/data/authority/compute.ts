import type { GroupAuthority, GroupAuthorityInput } from './types';
import { rowsByUserId, VerifiedRows } from './verified-rows';

/** Reads who counts in a group from its signed rows, starting at the founder the user accepted. */
export function computeGroupAuthority(input: GroupAuthorityInput): GroupAuthority {
  const verified = new VerifiedRows(input.groupId);
  verified.setGroupRows(input.pinnedGroup, input.group);
  for (const [userId, rows] of rowsByUserId(input.users)) {
    // A single row counts for both, as the list does not tell where it is from.
    verified.setUserRows(userId, { record: rows[0], inGroup: rows.at(-1) });
  }
  for (const row of input.members) verified.setMembership(row.groupMemberId, row);
  return verified.authority();
}
