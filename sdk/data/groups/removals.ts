import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { authorityOf, groupSigner } from '../authority/authority';
import { Invites } from '../invites';
import { hasCome } from './has-come';
import { GroupMembers } from './members';
import { hasLeft } from './membership';

/**
 * When somebody was last put out of the group, in milliseconds, or 0. Those who left do not count, nor
 * those whom the user has invited in vain: that ends a membership too.
 */
export async function lastRemovalAt(group: DataContext): Promise<number> {
  const removed = await GroupMembers(group).list({
    $or: [{ deleted: true }, { role: GroupMemberRole.None }],
  });
  const invitedInVain = await userIdsInvitedInVain(group);
  const authority = await authorityOf(group);
  let latest = 0;
  for (const member of removed) {
    const { userId, signedAt = 0 } = member;
    if (signedAt <= latest || hasLeft(member)) continue;
    const isByUser = groupSigner(authority, member)?.signer === group.userContext.userId;
    const isInVain = isByUser && invitedInVain.has(userId);
    // Somebody may have altered their device to leave no trace.
    if (!isInVain || (await hasCome(group, userId))) latest = signedAt;
  }
  return latest;
}

async function userIdsInvitedInVain(group: DataContext): Promise<Set<string | undefined>> {
  const invites = await Invites(group.userContext.userDataContext).list({
    groupId: group.dataContextId,
    direction: 'out',
    mode: 'direct',
    status: { $in: ['declined', 'expired', 'revoked'] },
  });
  return new Set(invites.map(({ counterpart }) => counterpart?.userId));
}
