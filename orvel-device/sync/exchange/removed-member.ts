import { authorityOf } from '../../../sdk/data/authority/authority';
import {
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { escapeFilterText } from '../../../sdk/orm/query/filter-operands';
import { USERS_TABLE } from '../../store/table-kinds';
import { applyChanges } from '../apply/apply-changes';
import { MembershipVersions } from '../apply/membership-versions';
import type { SyncContext } from '../context';
import type { PeerIdentity } from '../types';
import { MAX_PAGE_SIZE, requestSchemas } from './protocol';
import type { RemoteStore } from './remote-store';
import { getChanges } from './serve-changes';
import { grantsToShow } from './shown-grants';

/**
 * Somebody who has lost their role may still read what ended it, and nothing else: without it they
 * would go on writing what nobody gets. They ask for their own membership, and get with it those of
 * whoever signed it, and so on: a role also ends with that of its granter, and their device may never
 * have heard of the Admin who took it away. Answers nothing to any other request.
 */
export async function endOfOwnRole(
  context: SyncContext,
  { userId, publicKey }: PeerIdentity,
  request: unknown,
) {
  const { dataContext, store } = context;
  const { tableName, recordId = '' } = requestSchemas.record.safeParse(request).data ?? {};
  if (tableName !== groupMembersTableName || !dataContext.groupId) return undefined;
  const versions = await MembershipVersions.of(store);
  const own = versions.ofRecord(recordId).find((version) => version.userId === userId);
  if (!own) return undefined;
  const users = Users(dataContext);
  const { userRows } = await authorityOf(dataContext);
  // Our own record may have a newer key than the group has heard of.
  const { record, inGroup } = userRows.get(userId) ?? {};
  const isKnown = [record, inGroup].some((row) => row?.publicKey === publicKey);
  if (!isKnown && own.grantedKey !== publicKey) return undefined;

  const changeIds: string[] = [];
  const userIds = new Set([userId]);
  // It grows while it is walked, by as many as somebody cares to make up.
  for (const id of userIds) {
    if (changeIds.length >= MAX_PAGE_SIZE) break;
    // What they signed under a later key counts only with the hand-over in their profile.
    if ((await users.get(id))?.keySuccession?.length) {
      const { active } = store.log.liveChangesOf(USERS_TABLE, id);
      changeIds.push(...active.map(({ changeId }) => changeId));
    }
    for (const { changeId, signingKey } of versions.byUserId.get(id) ?? []) {
      changeIds.push(changeId);
      for (const granterId of versions.userIdsByKey.get(signingKey) ?? []) userIds.add(granterId);
      if (versions.userIdsByKey.has(signingKey)) continue;
      const granter = await users.findOne({ publicKey: escapeFilterText(signingKey) });
      if (granter) userIds.add(granter.userId);
    }
  }
  const { changes } = getChanges(context, changeIds);
  return { changes };
}

/** From a device that we count as a member's, but that does not let us read the group. */
export async function fetchEndOfOwnRole(context: SyncContext, remote: RemoteStore): Promise<void> {
  const { groupId, userContext } = context.dataContext;
  if (!groupId) return;
  const { userId } = userContext;
  const { roles } = await authorityOf(context.dataContext);
  const own = await GroupMembers(context.dataContext).findOne(
    membershipFilter({ groupId, userId }),
  );
  if (!own || !roles.get(userId)) return;
  const shown = await grantsToShow(context);
  const changes = await remote.endOfOwnRole(own.groupMemberId, shown);
  const sender = { deviceId: remote.peer.deviceId, isWriter: false };
  await context.exclusively(() => applyChanges(context, changes, sender));
}
