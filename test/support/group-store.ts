import { groupAccessRules } from '../../orvel-device/sync/group-access';
import type { SyncRules } from '../../orvel-device/sync/types';
import { newid } from '../../sdk/util/ids';
import type { Person } from './people';
import { SyncedStore } from './synced-stores';

/** The person's copy of a group's store, under the checks that judge its rows in the application. */
export function openGroupStore(
  user: Person,
  groupId: string,
  deviceId = newid(),
  given: Partial<SyncRules> = {},
): Promise<SyncedStore> {
  const rules = { ...groupAccessRules(() => user.keys), ...given };
  return SyncedStore.open({ user, deviceId, groupId, publicKey: user.keys.publicKey, rules });
}
