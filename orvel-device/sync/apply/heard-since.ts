import { authorityOf } from '../../../sdk/data/authority/authority';
import { countDevicesOf } from '../../../sdk/data/devices/devices';
import { keySucceeds } from '../../../sdk/data/users/signing';
import type { TrackedStore } from '../../store/tracked-store';
import type { SignedVersion } from './membership-versions';
import type { GroupStore } from './memberships';

/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

/** The latest that a store had taken before it was last read to the end from another device of the user. */
const readingsByStore = new WeakMap<TrackedStore, number>();

export async function noteReading(
  { dataContext, store }: GroupStore,
  publicKey: string,
  since: number,
): Promise<void> {
  const me = await dataContext.userContext.getMe();
  if (publicKey === me?.publicKey) readingsByStore.set(store, since);
}

/**
 * Tells of what somebody has said whether another device of the user has been read since it came. The user may have
 * removed the signer there. What we sign for them would take the place of that removal, since all devices of a user
 * speak with one voice, and nobody would hear of it.
 */
export async function hearingOf({
  dataContext,
  store,
}: GroupStore): Promise<(word: SignedVersion) => boolean> {
  const { userContext } = dataContext;
  const { userDataContext, userId } = userContext;
  if ((await countDevicesOf(userDataContext, userId)) <= 1) return () => true;
  const { founderKey, founderUserId } = await authorityOf(dataContext);
  const me = await userContext.getMe();
  const isOwn = (key: string) =>
    (userId === founderUserId && key === founderKey) || (me && keySucceeds(me, key));
  const heardAt = Math.max(readingsByStore.get(store) ?? 0, store.now() - LONGEST_ABSENCE_MS);
  return ({ changeId, signingKey }) =>
    isOwn(signingKey) || store.log.appliedAtOf(changeId) <= heardAt;
}
