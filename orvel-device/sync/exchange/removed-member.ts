import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { applyChanges } from '../apply/apply-changes';
import type { SyncContext } from '../context';
import type { PeerIdentity } from '../types';
import { requestSchemas } from './protocol';
import type { RemoteStore } from './remote-store';

/**
 * Whether the request is for the record that says that this very user has lost their role. It is
 * all that they may still read: without it they would go on writing what nobody gets.
 */
export async function asksForOwnRemoval(
  { dataContext }: SyncContext,
  { userId, publicKey }: PeerIdentity,
  request: unknown,
): Promise<boolean> {
  const { tableName, recordId = '' } = requestSchemas.record.safeParse(request).data ?? {};
  if (tableName !== groupMembersTableName || !dataContext.groupId) return false;
  const member = await GroupMembers(dataContext).get(recordId);
  if (member?.userId !== userId || hasRole(member)) return false;
  const profile = await Users(dataContext).get(userId);
  return (profile?.publicKey ?? member.publicKey) === publicKey;
}

/** From a device that we count as a member's, but that does not let us read the group. */
export async function fetchOwnRemoval(context: SyncContext, remote: RemoteStore): Promise<void> {
  const { groupId, userContext } = context.dataContext;
  if (!groupId) return;
  const { userId } = userContext;
  const members = GroupMembers(context.dataContext);
  const own = await members.findOne(membershipFilter({ groupId, userId }));
  if (!own || !hasRole(own)) return;
  const changes = await remote.activeChangesOf(members.tableName, own.groupMemberId);
  const sender = { deviceId: remote.peer.deviceId, isWriter: false };
  await context.exclusively(() => applyChanges(context, changes, sender));
}

function hasRole({ role, deleted }: GroupMember): boolean {
  return !deleted && role > GroupMemberRole.None;
}
