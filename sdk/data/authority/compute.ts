import type { GroupAuthority, GroupAuthorityInput } from './types';
import { Roster, rowsByUserId } from './verified-rows';

/** Reads who counts in a group from its signed rows, starting at the founder the user accepted. */
export function computeGroupAuthority(input: GroupAuthorityInput): GroupAuthority {
  const roster = new Roster(input.groupId);
  roster.setGroupRows(input.pinnedGroup, input.group);
  for (const [userId, rows] of rowsByUserId(input.users)) roster.setUserRows(userId, rows);
  for (const row of input.members) roster.setMembership(row.groupMemberId, row);
  return roster.authority();
}
