import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { Users } from '../users/users';
import { GroupMembers } from './members';

/**
 * When somebody was last put out of the group, in milliseconds, or 0. Those who left do not count, nor
 * those who never came: an invite that is declined or taken back ends their membership too.
 */
export async function lastRemovalAt(group: DataContext): Promise<number> {
  const removed = await GroupMembers(group).list({
    $or: [{ deleted: true }, { role: GroupMemberRole.None }],
  });
  let latest = 0;
  for (const member of removed) {
    const { userId, publicKey, signedAt = 0 } = member;
    if (signedAt <= latest || signedByKey(member) === publicKey) continue;
    // A member's own device brings their signed profile.
    if ((await Users(group).get(userId))?.signature) latest = signedAt;
  }
  return latest;
}
