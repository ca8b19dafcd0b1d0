import type { KeyResolution } from '../data/key-resolutions';
import type { AnchorDocument } from './anchor-document';
import type { AnchorOutcome } from './anchor-hooks';
import { type AnchorRef, sameAnchorList } from './anchors';
import { findSuccession } from './key-succession';

/** The longest time for which a verdict is reused. An anchor may ask for less. */
export const ANCHOR_CACHE_MS = 60_000;

/** How many keys of one document count. Its author can list hundreds, and each may take several signatures to check. */
const MAX_NAMED_KEYS = 16;

export type AnchorKeyVerdict = Pick<
  KeyResolution,
  'state' | 'successionByRecordKey' | 'cacheSeconds'
>;

export type AnchorListVerdict = 'confirmed' | 'pending' | 'vetoed';

/** A key that all anchors list is a rotation if one shows the old key's hand-over, else a recovery. */
export function resolvePresentedKey({
  userId,
  recordPublicKey,
  presentedPublicKey,
  outcomes,
}: {
  userId: string;
  recordPublicKey: string;
  presentedPublicKey: string;
  outcomes: readonly AnchorOutcome[];
}): AnchorKeyVerdict {
  const answers = outcomes.filter((answer) => 'document' in answer);
  const maxAges = answers.flatMap(({ maxAgeSeconds = -1 }) =>
    maxAgeSeconds >= 0 ? [maxAgeSeconds] : [],
  );
  const cacheSeconds = Math.min(ANCHOR_CACHE_MS / 1000, ...maxAges);
  const entryIn = ({ keys }: AnchorDocument) =>
    keys.find(({ publicKey }) => publicKey === presentedPublicKey);

  const vote = countVotes(userId, outcomes, (document) => entryIn(document) !== undefined);
  if (vote !== 'confirmed') return { state: vote, successionByRecordKey: false, cacheSeconds };
  const successionByRecordKey = answers.some(({ document }) => {
    const entry = entryIn(document);
    const { handOvers } = document;
    return entry && findSuccession({ userId, recordPublicKey, entry, handOvers }) !== undefined;
  });
  const state = successionByRecordKey ? 'confirmed-rotation' : 'confirmed-recovery';
  return { state, successionByRecordKey, cacheSeconds };
}

/**
 * `signedBy` is the key on record, where it has signed the list. Then an anchor that names a stranger's key,
 * as after a taken mailbox, has no say beside one that names this: its owner could never drop it.
 */
export function resolvePresentedAnchors({
  userId,
  presented,
  outcomes,
  signedBy,
}: {
  userId: string;
  presented: readonly AnchorRef[] | undefined;
  outcomes: readonly AnchorOutcome[];
  signedBy?: string;
}): AnchorListVerdict {
  const isFaithful = (vote: AnchorOutcome) =>
    'document' in vote && !!signedBy && namesKey(vote.document, userId, signedBy);
  const counted = outcomes.filter((vote) => !('document' in vote) || isFaithful(vote));
  return countVotes(userId, outcomes.some(isFaithful) ? counted : outcomes, ({ anchors }) =>
    sameAnchorList(anchors, presented),
  );
}

/** Whether the document lists the key on record, or one to which that has handed over. */
function namesKey({ keys, handOvers }: AnchorDocument, userId: string, recordPublicKey: string) {
  return keys
    .slice(0, MAX_NAMED_KEYS)
    .some(
      (entry) =>
        entry.publicKey === recordPublicKey ||
        findSuccession({ userId, recordPublicKey, entry, handOvers }) !== undefined,
    );
}

/** Sums up the anchors. One dissent outweighs any agreement, so a thief has to take every anchor that answers. */
function countVotes(
  userId: string,
  outcomes: readonly AnchorOutcome[],
  agrees: (document: AnchorDocument) => boolean,
): AnchorListVerdict {
  const votes = outcomes.filter((vote) => vote.outcome !== 'abstain');
  if (votes.length === 0) return 'pending';
  const isUnanimous = votes.every(
    (vote) => vote.outcome !== 'veto' && vote.document.userId === userId && agrees(vote.document),
  );
  return isUnanimous ? 'confirmed' : 'vetoed';
}
