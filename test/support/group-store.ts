import { groupAccessRules } from '../../orvel-device/sync/group-access';
import { newid } from '../../sdk/util/ids';
import type { Person } from './people';
import { SyncedStore } from './synced-stores';

/** The person's copy of a group's store, under the checks that judge its rows in the application. */
export function openGroupStore(
  user: Person,
  groupId: string,
  deviceId = newid(),
): Promise<SyncedStore> {
  const rules = groupAccessRules(() => user.keys);
  return SyncedStore.open({ user, deviceId, groupId, publicKey: user.keys.publicKey, rules });
}
