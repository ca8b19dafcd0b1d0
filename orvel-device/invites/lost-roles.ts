import type { DataContext } from '../../sdk/context/data-context';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { ENDED_MEMBERSHIPS, hasLeft, isRemoval } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';

/** Or has left, as far as this device has heard. */
export async function hasBeenRemoved(group: DataContext, userId: string): Promise<boolean> {
  const member = await membershipOf(group, userId);
  return !!member && isRemoval(member);
}

/** Whether somebody was put out of the group since then. They still have its open links, and can ask under another name. */
export async function wasSomebodyRemovedSince(group: DataContext, since: Date): Promise<boolean> {
  const ended = await GroupMembers(group).list(ENDED_MEMBERSHIPS);
  return ended.some(
    (member) => isRemoval(member) && !hasLeft(member) && decisionOf(member).at >= +since,
  );
}
