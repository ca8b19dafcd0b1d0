import { authorityOf } from '../../../sdk/data/authority/authority';
import type { DeviceIdentity } from '../../../sdk/data/devices/device-records';
import { membershipOf } from '../../../sdk/data/groups/members';
import { findUserOnRecord } from '../../../sdk/data/users/on-record';
import { Users } from '../../../sdk/data/users/users';
import type { Change } from '../../store/change';
import { CHANGE_COLUMNS } from '../../store/change-log';
import { MEMBERS_TABLE, USERS_TABLE } from '../../store/table-kinds';
import { applyChanges } from '../apply/apply-changes';
import { noteReading } from '../apply/next-keys';
import type { SyncContext } from '../context';
import type { RemoteStore } from '../exchange/remote-store';
import { pullTables } from './start-tables';

/** A profile is taken only once the grant is known. */
const GRANT_TABLES = [MEMBERS_TABLE, USERS_TABLE];

/** Enough for 10,000 memberships. Whoever offers the group chooses how many there are. */
const MAX_REQUESTS = 20;

/**
 * After an accident our store may know no member any more: a damaged one was begun anew, or a backup has
 * only what an earlier key of ours had signed. Nobody could read it then, and so nobody would fill it. The
 * grants count by their signatures, so they are taken from whomever has the group.
 *
 * Those whom our store shows as removed are asked too. Somebody who was removed before the accident may have
 * come first, without telling so, and have removed them.
 */
export async function fetchLostGrants(context: SyncContext, remote: RemoteStore): Promise<void> {
  const { dataContext } = context;
  const { groupId, userContext } = dataContext;
  if (!groupId) return;
  const { group, roles } = await authorityOf(dataContext);
  if (roles.get(remote.peer.userId)) return;
  // A stranger must not learn which groups we have. But to a store that is still empty, all are strangers. And
  // where we are alone, as in a backup from before the others joined, they have the group's id from us.
  const isAlone = [...roles.keys()].every((userId) => userId === userContext.userId);
  if (group && !isAlone && !(await isKnown(context, remote.peer))) return;
  const since = context.store.log.latestAppliedAt();
  let isWhole = true;
  for (const tableName of GRANT_TABLES) {
    const options = { isWriter: false, maxRequests: MAX_REQUESTS };
    if (!(await pullTables(context, remote, [tableName], options))) isWhole = false;
  }
  if (isWhole) noteReading(context.store, remote.peer, since);
}

export function readGrants({ store }: SyncContext): Change[] {
  return store.db.allSync<Change>(
    `SELECT ${CHANGE_COLUMNS}, value FROM ChangeTrackingV2
    WHERE tableName IN (SELECT value FROM json_each(?)) AND supersededAt IS NULL`,
    [JSON.stringify(GRANT_TABLES)],
  );
}

export async function takeGrants(context: SyncContext, grants: readonly Change[]): Promise<void> {
  const sender = { deviceId: context.dataContext.userContext.deviceId() ?? '', isWriter: false };
  for (const tableName of GRANT_TABLES) {
    const ofTable = grants.filter((change) => change.tableName === tableName);
    await context.exclusively(() => applyChanges(context, ofTable, sender));
  }
}

/** Whether this device knows the user by that key. Anybody can shake hands under the id of somebody else. */
async function isKnown(
  { dataContext }: SyncContext,
  { userId, publicKey }: DeviceIdentity,
): Promise<boolean> {
  const personal = dataContext.userContext.userDataContext;
  const membership = await membershipOf(dataContext, userId);
  if (membership?.publicKey === publicKey) return true;
  const profile = await Users(personal).get(userId);
  // A signed one was once a fellow member's.
  if (profile?.signature && profile.publicKey === publicKey) return true;
  return (await findUserOnRecord(personal, userId, publicKey))?.publicKey === publicKey;
}
