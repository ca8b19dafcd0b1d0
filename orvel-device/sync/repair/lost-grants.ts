import { authorityOf } from '../../../sdk/data/authority/authority';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { isDeviceOfKnown } from '../../../sdk/data/users/on-record';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { MEMBERS_TABLE, USERS_TABLE } from '../../store/table-kinds';
import type { SyncContext } from '../context';
import type { RemoteStore } from '../exchange/remote-store';
import { pullTables } from './start-tables';

/** They list 10,000 memberships. Whoever offers the group chooses how many there are. */
const MAX_REQUESTS = 20;

/**
 * After an accident our store may know no member any more: a damaged one was begun anew, or a backup has
 * only what an earlier key of ours had signed. Nobody could read it then, and so nobody would fill it. The
 * grants count by their signatures, so they are taken from whomever we know and who has the group.
 */
export async function fetchLostGrants(context: SyncContext, remote: RemoteStore): Promise<void> {
  const { groupId, userContext } = context.dataContext;
  const { userId, publicKey } = remote.peer;
  if (!groupId || (await authorityOf(context.dataContext)).roles.get(userId)) return;
  const membership = await GroupMembers(context.dataContext).findOne(
    membershipFilter({ groupId, userId }),
  );
  // They have been removed, and may not have heard of it yet.
  if (membership?.deleted || membership?.role === GroupMemberRole.None) return;
  const isKnown =
    membership?.publicKey === publicKey ||
    (await isDeviceOfKnown(userContext.userDataContext, { userId }));
  if (!isKnown) return; // a stranger must not learn which groups we have
  // A profile is taken only once the grant is known.
  for (const tableName of [MEMBERS_TABLE, USERS_TABLE]) {
    const options = { isWriter: false, maxRequests: MAX_REQUESTS };
    await pullTables(context, remote, [tableName], options);
  }
}
