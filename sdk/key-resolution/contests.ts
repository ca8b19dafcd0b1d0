import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import {
  findResolution,
  inTurn,
  type KeyClaim,
  type KeyResolution,
  KeyResolutions,
} from '../data/key-resolutions';
import { deviceVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import { Users } from '../data/users/users';
import { type SignedKeyContest, verifyKeyContest } from '../identity/key-contest';
import { BoundedMap } from '../util/bounded-map';
import { writeRecoveryNotice } from './recovery-notices';
import { cancelRecoveryTimer } from './recovery-wait';

/** Bounded for each user apart, so that nobody can push out another's contest with their own. */
const MAX_HELD_CONTESTS_PER_USER = 64;

const heldContestsByUserId = new Map<string, BoundedMap<string, SignedKeyContest>>();

const localKeyContestVar = deviceVar<SignedKeyContest | null>('identityLocalKeyContest', {
  defaultValue: null,
});

/** Takes in a contest from a handshake. Answers whether the key on record has signed it. */
export async function applyKeyContest(
  dataContext: DataContext,
  signed: SignedKeyContest,
): Promise<boolean> {
  const { userId, pendingKey } = signed.contents ?? {};
  if (!userId || !pendingKey) return false;
  const recordPublicKey = (await Users(dataContext).get(userId))?.publicKey;
  if (!recordPublicKey || !verifyKeyContest({ signed, userId, recordPublicKey, pendingKey })) {
    return false;
  }
  // Held before its turn comes: an evaluation that is waiting for the anchors must see it.
  holdKeyContest(signed);
  const claim = { dataContext, userId, presentedKey: pendingKey };
  await inTurn(claim, async () => {
    const resolution = await findResolution(claim, recordPublicKey);
    if (!resolution) return;
    const contested = await markContested(claim, resolution);
    if (derivePublicBoxKey(pendingKey))
      await writeRecoveryNotice(claim, recordPublicKey, contested);
  });
  return true;
}

/** Remembers a contest for this run, since it may arrive before the recovery that it objects to. */
export function holdKeyContest(signed: SignedKeyContest): void {
  const { userId, publicKey: recordPublicKey, pendingKey } = signed.contents;
  // A forged one could never count, and must not take the place of a true one.
  if (!verifyKeyContest({ signed, userId, recordPublicKey, pendingKey })) return;
  const held = heldContestsByUserId.get(userId) ?? new BoundedMap(MAX_HELD_CONTESTS_PER_USER);
  heldContestsByUserId.set(userId, held);
  held.set(`${recordPublicKey}:${pendingKey}`, signed);
}

/** Whether the key on record has objected, in a held contest or in one of `fetched`. */
export function isContested(
  { userId, presentedKey: pendingKey }: KeyClaim,
  recordPublicKey: string,
  fetched: readonly SignedKeyContest[],
): boolean {
  return (
    heldContestsByUserId.get(userId)?.has(`${recordPublicKey}:${pendingKey}`) ||
    fetched.some((signed) => verifyKeyContest({ signed, userId, recordPublicKey, pendingKey }))
  );
}

export function markContested(claim: KeyClaim, resolution: KeyResolution): Promise<KeyResolution> {
  cancelRecoveryTimer(claim);
  return KeyResolutions(claim.dataContext).save({ ...resolution, contested: true });
}

/** The contest that this device sends in its handshakes. */
export function peekLocalKeyContest(): SignedKeyContest | undefined {
  return localKeyContestVar() ?? undefined;
}

export function setLocalKeyContest(signed?: SignedKeyContest | null): Promise<void> {
  return updateVariable(localKeyContestVar, () => signed ?? null);
}
