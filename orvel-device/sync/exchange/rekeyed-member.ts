import { getUserRole } from '../../../sdk/data/authority/authority';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { MEMBERS_TABLE } from '../../store/table-kinds';
import { applyChanges } from '../apply/apply-changes';
import { nextKeysIn } from '../apply/held-profiles';
import type { SyncContext } from '../context';
import { pullTables } from '../repair/start-tables';
import type { RemoteStore } from './remote-store';

/** The other device chooses how many memberships there are. */
const MAX_REQUESTS = 20;

/**
 * A member under a new key counts only once their new profile is in the store, and only their own
 * devices have it. So this one row is taken from a device that may not read yet, on no word but
 * its own signature and that of the anchors. With it comes what they have signed anew: until then
 * that of an Admin is held, or whomever they had removed under the earlier key would be back.
 */
export async function fetchRekeyedProfile(
  context: SyncContext,
  remote: RemoteStore,
): Promise<void> {
  const { groupId, userContext } = context.dataContext;
  const { userId, publicKey, deviceId } = remote.peer;
  if (!groupId) return;
  const users = Users(context.dataContext);
  const profile = await users.get(userId);
  if (!profile || profile.publicKey === publicKey) return;
  if ((await getUserRole(groupId, userId, userContext)) < GroupMemberRole.Reader) return;
  const changes = await remote.activeChangesOf(users.tableName, userId);
  await context.exclusively(() => applyChanges(context, changes, { deviceId, isWriter: false }));
  const isTaken = (await users.get(userId))?.publicKey === publicKey;
  if (!isTaken && !nextKeysIn(context.store).has(publicKey)) return;
  await pullTables(context, remote, [MEMBERS_TABLE], {
    isWriter: false,
    maxRequests: MAX_REQUESTS,
  });
}
