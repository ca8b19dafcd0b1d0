import { derivePublicBoxKey } from '../crypto/keys';
import {
  findResolution,
  forgetOldest,
  inTurn,
  isFresh,
  type KeyClaim,
  type KeyResolution,
  KeyResolutions,
} from '../data/key-resolutions';
import { noteUndisputedMember } from '../data/users/on-record';
import { keySucceeds } from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import {
  type AnchorOutcome,
  anchorsToAsk,
  askAnchors,
  fetchContests,
} from '../identity/anchor-hooks';
import {
  ANCHOR_CACHE_MS,
  type AnchorKeyVerdict,
  resolvePresentedKey,
} from '../identity/anchor-verdicts';
import { newid } from '../util/ids';
import { adoptKey } from './adopt-key';
import { isContested, markContested } from './contests';
import { removeRecoveryNotice, writeRecoveryNotice } from './recovery-notices';
import { cancelRecoveryTimer, isRecoveryDue, startRecoveryTimer } from './recovery-wait';

export interface PresentedKey extends KeyClaim {
  presentedBoxKey: string;
  /** The row to judge against, in place of the one stored in `dataContext`. */
  record?: User;
  /** Unless false, an accepted key is written on the stored row. */
  adopt?: boolean;
  /** Whether this device holds the key itself. Then nobody has to be warned of it. */
  isOurs?: boolean;
  /** What the anchors on record have just said, from a caller who has asked them. */
  outcomes?: readonly AnchorOutcome[];
}

export type KeyVerdict =
  | { accepted: true; state: 'current' | 'confirmed-rotation' | 'confirmed-recovery' }
  | {
      accepted: false;
      state: 'no-record' | 'box-mismatch' | 'pending' | 'vetoed' | 'recovery-pending';
    };

const NEVER_AGAIN: AnchorKeyVerdict = {
  state: 'vetoed',
  successionByRecordKey: false,
  cacheSeconds: ANCHOR_CACHE_MS / 1000,
};

/** Decides whether a key that is presented for a known user is, or replaces, the key on record. */
export function evaluatePresentedKey(presented: PresentedKey): Promise<KeyVerdict> {
  return inTurn(presented, () => evaluate(presented));
}

async function evaluate(presented: PresentedKey): Promise<KeyVerdict> {
  const { dataContext, userId, presentedKey, presentedBoxKey } = presented;
  const record = presented.record ?? (await Users(dataContext).get(userId));
  if (!record?.publicKey) return { accepted: false, state: 'no-record' };
  const isCurrent = presentedKey === record.publicKey;
  const boxKey = isCurrent ? record.publicBoxKey : derivePublicBoxKey(presentedKey);
  if (presentedBoxKey !== boxKey) return { accepted: false, state: 'box-mismatch' };
  if (isCurrent) return { accepted: true, state: 'current' };

  const known = await findResolution(presented, record.publicKey);
  const resolution =
    known && isFresh(known) && !presented.outcomes
      ? await withLateContests(presented, record, known)
      : await resolveAnew(presented, record, known);
  switch (resolution.state) {
    case 'confirmed-rotation':
      await adoptIfAsked(presented);
      return { accepted: true, state: resolution.state };
    case 'confirmed-recovery':
      return finishRecovery(presented, record, resolution);
    default:
      return { accepted: false, state: resolution.state };
  }
}

/** Marks a recovery as contested if somebody has objected since: none is adopted without this last look. */
async function withLateContests(
  claim: KeyClaim,
  record: User,
  resolution: KeyResolution,
): Promise<KeyResolution> {
  if (resolution.state !== 'confirmed-recovery' || resolution.contested) return resolution;
  const fetched = isRecoveryDue(resolution) ? await fetchContests(claim.userId) : [];
  return isContested(claim, record.publicKey, fetched)
    ? markContested(claim, resolution)
    : resolution;
}

async function resolveAnew(
  claim: PresentedKey,
  record: User,
  known: KeyResolution | undefined,
): Promise<KeyResolution> {
  const { dataContext, userId, presentedKey } = claim;
  const verdict = await anchorVerdict(claim, record);
  const isNewlyContested =
    verdict.state === 'confirmed-recovery' &&
    isContested(claim, record.publicKey, await fetchContests(userId));
  if (!known) await makeRoom(claim, record.publicKey);
  const now = new Date().toISOString();
  return KeyResolutions(dataContext).save({
    resolutionId: known?.resolutionId ?? newid(),
    userId,
    presentedKey,
    recordKey: record.publicKey,
    firstSeenAt: known?.firstSeenAt ?? now,
    listedSince: listedSince(verdict, known, now),
    lastCheckedAt: now,
    ...verdict,
    contested: known?.contested || isNewlyContested,
  });
}

/** Forgets the oldest resolutions about the user, so that one more can be kept. */
export async function makeRoom(claim: KeyClaim, recordPublicKey: string): Promise<void> {
  for (const { presentedKey } of await forgetOldest(claim, recordPublicKey)) {
    const forgotten = { ...claim, presentedKey };
    cancelRecoveryTimer(forgotten);
    await removeRecoveryNotice(forgotten);
  }
}

/** Anchors that do not answer leave the waiting time running; one that dissents ends it. */
function listedSince({ state }: AnchorKeyVerdict, known: KeyResolution | undefined, now: string) {
  if (state === 'vetoed') return undefined;
  return known?.listedSince ?? (state === 'pending' ? undefined : now);
}

async function anchorVerdict(
  { userId, presentedKey, outcomes, isOurs }: PresentedKey,
  record: User,
): Promise<AnchorKeyVerdict> {
  // An earlier key of the same user never comes back: it may have been stolen, and an anchor put back from a backup.
  if (keySucceeds(record, presentedKey)) return NEVER_AGAIN;
  const verdict = resolvePresentedKey({
    userId,
    recordPublicKey: record.publicKey,
    presentedPublicKey: presentedKey,
    outcomes: outcomes ?? (await askAnchors(anchorsToAsk(record), userId)),
  });
  // The registry's whole verdict counts for this device's own key: it tells only whether that is still the user's.
  if (record.anchors?.length || isOurs) return verdict;
  // The user never chose the registry, so it may only pass on what their own key has signed.
  return verdict.state === 'confirmed-rotation' ? verdict : { ...verdict, state: 'pending' };
}

async function finishRecovery(
  presented: PresentedKey,
  record: User,
  resolution: KeyResolution,
): Promise<KeyVerdict> {
  cancelRecoveryTimer(presented);
  if (isRecoveryDue(resolution)) {
    await adoptIfAsked(presented);
    await removeRecoveryNotice(presented);
    return { accepted: true, state: 'confirmed-recovery' };
  }
  if (!resolution.contested) {
    // The anchors are asked anew then: what they say now will be days old.
    const later = { ...presented, outcomes: undefined };
    startRecoveryTimer(presented, resolution, () => reviewRecovery(later));
  }
  if (presented.isOurs) return { accepted: false, state: 'recovery-pending' };
  // The new key is accepted on a row of our own, which somebody known through a group may not have yet.
  const stored = await Users(presented.dataContext).get(presented.userId);
  const isToAccept = stored
    ? stored.publicKey !== presented.presentedKey
    : await noteUndisputedMember(presented.dataContext, record);
  if (isToAccept) await writeRecoveryNotice(presented, record.publicKey, resolution);
  return { accepted: false, state: 'recovery-pending' };
}

/** Judges an announced recovery once more, against the key that is stored now. Settled, its notice goes. */
export async function reviewRecovery(presented: PresentedKey): Promise<void> {
  const stored = await Users(presented.dataContext).get(presented.userId);
  const isReplaceable = stored?.publicKey && stored.publicKey !== presented.presentedKey;
  const current = isReplaceable ? { ...presented, record: stored } : presented;
  const { state } = await evaluatePresentedKey(current);
  if (state !== 'pending' && state !== 'recovery-pending') await removeRecoveryNotice(presented);
}

async function adoptIfAsked(presented: PresentedKey): Promise<void> {
  const { adopt, presentedBoxKey, outcomes } = presented;
  if (adopt !== false) await adoptKey(presented, presentedBoxKey, outcomes);
}
