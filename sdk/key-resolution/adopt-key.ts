import type { KeyClaim } from '../data/key-resolutions';
import { Users, writeResolvedUserKey } from '../data/users/users';
import type { AnchorOutcome } from '../identity/anchor-hooks';
import { fetchLaterSuccessionTo, fetchSuccessionTo } from './succession';

/** Puts a confirmed key on the user's stored row, if there is one. */
export async function adoptKey(
  { dataContext, userId, presentedKey: publicKey }: KeyClaim,
  publicBoxKey: string,
  outcomes?: readonly AnchorOutcome[],
): Promise<void> {
  const stored = await Users(dataContext).get(userId);
  if (!stored || (stored.publicKey === publicKey && stored.publicBoxKey === publicBoxKey)) return;
  // The row stays unsigned until the user's own copy arrives, signed by the new key.
  const { signature: _byOldKey, ...profile } = stored;
  // Groups that have not heard of the new key go by the earlier one, which only the hand-overs tie to it.
  const keySuccession =
    (await fetchSuccessionTo(publicKey, stored, outcomes)) ??
    (await fetchLaterSuccessionTo(publicKey, stored, outcomes));
  await writeResolvedUserKey(dataContext, {
    ...profile,
    publicKey,
    publicBoxKey,
    ...(keySuccession.length > 0 && { keySuccession }),
  });
}
