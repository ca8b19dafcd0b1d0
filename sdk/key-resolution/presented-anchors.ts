import type { DataContext } from '../context/data-context';
import {
  findResolution,
  inTurn,
  type KeyClaim,
  type KeyResolution,
  KeyResolutions,
} from '../data/key-resolutions';
import { Users, writeResolvedUserKey } from '../data/users/users';
import { askAnchors, getAnchorFetcher } from '../identity/anchor-hooks';
import { type AnchorListVerdict, resolvePresentedAnchors } from '../identity/anchor-verdicts';
import { type AnchorRef, sameAnchorList } from '../identity/anchors';
import { newid } from '../util/ids';
import { makeRoom } from './presented-key';
import { isRecoveryDue, startRecoveryTimer } from './recovery-wait';

export interface PresentedAnchors {
  dataContext: DataContext;
  userId: string;
  recordAnchors: AnchorRef[] | undefined;
  presentedAnchors: AnchorRef[] | undefined;
  /** The key on record, where it has signed the presented list. */
  signedBy?: string;
}

/** How often silent anchors are asked before they count as gone. A thief could wait for two short outages. */
const SILENCE_CHECK_MS = 60 * 60_000;

/** Judges a new list of anchors. Those on record must show it, unless they are gone for good: a key may be stolen. */
export async function evaluatePresentedAnchors(
  request: PresentedAnchors,
): Promise<AnchorListVerdict> {
  const { dataContext, userId, recordAnchors, presentedAnchors: presented, signedBy } = request;
  if (sameAnchorList(recordAnchors, presented)) return 'confirmed';
  if (!recordAnchors?.length || !getAnchorFetcher()) return 'vetoed';
  const outcomes = await askAnchors(recordAnchors, userId);
  const answer = resolvePresentedAnchors({ userId, presented, outcomes, signedBy });
  const verdict = await outwaitSilence(answer, request);
  if (verdict !== 'confirmed') return verdict;
  const stored = await Users(dataContext).get(userId);
  if (stored?.publicKey && sameAnchorList(stored.anchors, recordAnchors)) {
    await writeResolvedUserKey(dataContext, { ...stored, anchors: presented });
  }
  return verdict;
}

/**
 * Confirms a new list that the user has signed once the anchors on record have been silent for three days, as a mistyped
 * address always is. The new anchors have to show the list too: else it may be our own line that is down.
 */
async function outwaitSilence(
  answer: AnchorListVerdict,
  request: PresentedAnchors,
): Promise<AnchorListVerdict> {
  const { dataContext, userId, presentedAnchors: presented, signedBy } = request;
  if (!signedBy || !presented?.length) return answer;
  const resolutions = KeyResolutions(dataContext);
  const claim = { dataContext, userId, presentedKey: JSON.stringify(presented) };
  return inTurn(claim, async () => {
    const known = await findResolution(claim, signedBy);
    if (answer !== 'pending') {
      if (known) await resolutions.delete(known);
      return answer;
    }
    const outcomes = await askAnchors(presented, userId);
    const isShown = resolvePresentedAnchors({ userId, presented, outcomes }) === 'confirmed';
    if (!known && !isShown) return answer;
    if (!known) await makeRoom(claim, signedBy);
    const waiting = known ?? (await resolutions.save(newWait(claim, signedBy)));
    if (isRecoveryDue(waiting)) return isShown ? 'confirmed' : answer;
    const askAgain = () => evaluatePresentedAnchors(request);
    startRecoveryTimer(claim, waiting, askAgain, SILENCE_CHECK_MS);
    return answer;
  });
}

function newWait({ userId, presentedKey }: KeyClaim, recordKey: string): KeyResolution {
  const now = new Date().toISOString();
  return {
    resolutionId: newid(),
    userId,
    presentedKey,
    recordKey,
    firstSeenAt: now,
    listedSince: now,
    lastCheckedAt: now,
    state: 'pending',
    successionByRecordKey: false,
    contested: false,
    cacheSeconds: 0,
  };
}
