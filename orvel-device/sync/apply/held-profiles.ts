import type { User } from '../../../sdk/data/users/users';
import { foldIfPossible } from '../../store/active-set';
import { USERS_TABLE } from '../../store/table-kinds';
import type { TrackedStore } from '../../store/tracked-store';

const RECORDS_AT_ONCE = 1000;

/** Finds the keys that profiles give which may not count yet, each with the ids of the users whose key it would be. */
export function nextKeysIn({ log }: TrackedStore): ReadonlyMap<string, ReadonlySet<string>> {
  const userIds = [...log.heldRecordIdPages(USERS_TABLE, RECORDS_AT_ONCE)].flat();
  const held = userIds.flatMap((userId) => log.liveChangesOf(USERS_TABLE, userId).held);
  const profiles = held.flatMap((change) => (foldIfPossible([change]) as User | undefined) ?? []);
  return new Map(profiles.map(({ publicKey, userId }) => [publicKey, new Set([userId])]));
}
