import type { DeviceIdentity } from '../../../sdk/data/devices/device-records';
import { replacesKeyOf } from '../../../sdk/data/users/signing';
import type { User } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';
import { Memberships } from './memberships';

const REMEMBERED_READINGS = 500;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

interface Readings {
  /** When the last reading from a device of each user began that came to the end of the store. */
  readonly begunByKey: BoundedMap<string, number>;
  /** When the store was last read from anybody. */
  latestAt: number;
}

const readingsByStore = new WeakMap<TrackedStore, Readings>();

/**
 * Whether the next key of an Admin has to wait. With the former key falls all that it has signed, and whoever passes on the
 * next profile may not have what they have signed anew. So the next key counts once anything is here that it has signed,
 * or their device was read, or a week has gone by.
 */
export async function isNextKeyEarly(
  context: SyncContext,
  { stored, next, cameAt }: { stored: User; next: User; cameAt: number | undefined },
): Promise<boolean> {
  const { dataContext, store } = context;
  if (next.userId === dataContext.userContext.userId || !replacesKeyOf(next, stored)) return false;
  const { leaders } = await Memberships.of(context, []);
  if ((leaders.get(stored.publicKey) ?? 0) < GroupMemberRole.Admin) return false;
  const { signingKeys } = await MembershipVersions.of(store);
  if (!signingKeys.has(stored.publicKey) || signingKeys.has(next.publicKey)) return false;
  const { begunByKey, latestAt = 0 } = readingsByStore.get(store) ?? {};
  // This device may have been away itself, so the week ends with the latest reading.
  const heardAt = Math.max(begunByKey?.get(next.publicKey) ?? 0, latestAt - LONGEST_ABSENCE_MS);
  return !cameAt || heardAt < cameAt;
}

/** Notes that the store was read to the end from that user. `since` is the latest that it had taken until then. */
export function noteReading(
  store: TrackedStore,
  { publicKey }: Pick<DeviceIdentity, 'publicKey'>,
  since: number,
): void {
  const begunByKey =
    readingsByStore.get(store)?.begunByKey ?? new BoundedMap<string, number>(REMEMBERED_READINGS);
  begunByKey.set(publicKey, since);
  readingsByStore.set(store, { begunByKey, latestAt: store.now() });
}
