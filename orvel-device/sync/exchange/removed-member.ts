import { authorityOf } from '../../../sdk/data/authority/authority';
import type { DeviceIdentity } from '../../../sdk/data/devices/device-records';
import { groupMembersTableName, membershipOf } from '../../../sdk/data/groups/members';
import { isOver, isRemoval } from '../../../sdk/data/groups/membership';
import { applyChanges } from '../apply/apply-changes';
import { MembershipVersions } from '../apply/membership-versions';
import type { SyncContext } from '../context';
import { requestSchemas } from './protocol';
import type { RemoteStore } from './remote-store';
import { grantsToShow, versionsOn } from './shown-grants';

/**
 * Somebody who has lost their role may still read what ended it, and nothing else: without it they
 * would go on writing what nobody gets. They ask for their own membership, and get with it those of
 * whoever signed it, and so on: a role also ends with that of its granter, and their device may never
 * have heard of the Admin who took it away. A removed Admin also gets the memberships that they had
 * ended themselves, for which others have signed since: their device would let these people read the
 * group again. Answers nothing to any other request.
 */
export async function endOfOwnRole(
  context: SyncContext,
  { userId, publicKey }: DeviceIdentity,
  request: unknown,
) {
  const { dataContext, store } = context;
  const { tableName, recordId = '' } = requestSchemas.record.safeParse(request).data ?? {};
  if (tableName !== groupMembersTableName || !dataContext.groupId) return undefined;
  const versions = await MembershipVersions.of(store);
  const own = versions.ofRecord(recordId).find((version) => version.userId === userId);
  if (!own) return undefined;
  const { userRows } = await authorityOf(dataContext);
  // Our own record may have a newer key than the group has heard of.
  const { record, inGroup } = userRows.get(userId) ?? {};
  const isKnown = [record, inGroup].some((row) => row?.publicKey === publicKey);
  if (!isKnown && own.grantedKey !== publicKey) return undefined;
  const removed = [...versions.byUserId.values()]
    .flat()
    .filter((one) => isRemoval(one) && versions.userIdsByKey.get(one.signingKey)?.has(userId));
  return versionsOn(context, [userId, ...removed.map((one) => one.userId)]);
}

/** Asks a member's device that does not let us read the group what has ended our role. */
export async function fetchEndOfOwnRole(context: SyncContext, remote: RemoteStore): Promise<void> {
  const { groupId, userContext } = context.dataContext;
  if (!groupId) return;
  const own = await membershipOf(context.dataContext, userContext.userId);
  if (!own || isOver(own)) return;
  const shown = await grantsToShow(context);
  const changes = await remote.endOfOwnRole(own.groupMemberId, shown);
  const sender = { deviceId: remote.peer.deviceId, isWriter: false };
  await context.exclusively(() => applyChanges(context, changes, sender));
}
