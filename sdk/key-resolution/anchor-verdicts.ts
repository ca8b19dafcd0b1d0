/*
 * Judges what a user's anchors say about a key or an anchor list that somebody presents. Both
 * questions go through the same vote and differ only in what counts as agreement. For a key, a
 * confirmed vote is then split by whether a published hand-over leads to it from the key on
 * record.
 */
import type { AnchorDocument } from '../identity/anchor-document';
import { type AnchorRef, sameAnchorList } from '../identity/anchors';
import { findSuccession } from '../identity/key-succession';
import type { AnchorOutcome } from './anchor-hooks';
import type { KeyResolution } from './resolutions';

/** The longest time for which a verdict is reused. An anchor may ask for less. */
export const ANCHOR_CACHE_MS = 60_000;

export type AnchorKeyVerdict = Pick<
  KeyResolution,
  'state' | 'successionByRecordKey' | 'cacheSeconds'
>;

/**
 * `pending` means that no anchor has voted, `vetoed` that at least one disagrees.
 */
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
  // A missing age becomes -1 and is dropped along with negative ones, so it cannot shorten the
  // reuse.
  const maxAges = answers.flatMap(({ maxAgeSeconds = -1 }) =>
    maxAgeSeconds >= 0 ? [maxAgeSeconds] : [],
  );
  // Ages of 300 and 20 give 20 seconds; with no ages the result is 60.
  const cacheSeconds = Math.min(ANCHOR_CACHE_MS / 1000, ...maxAges);
  const entryIn = ({ keys }: AnchorDocument) =>
    keys.find(({ publicKey }) => publicKey === presentedPublicKey);

  const vote = countVotes(userId, outcomes, (document) => entryIn(document) !== undefined);
  if (vote !== 'confirmed') return { state: vote, successionByRecordKey: false, cacheSeconds };
  // One document with the hand-over is enough here, since the vote has already shown that all of
  // them list the key.
  const successionByRecordKey = answers.some(({ document }) => {
    const entry = entryIn(document);
    const { handOvers } = document;
    return entry && findSuccession({ userId, recordPublicKey, entry, handOvers }) !== undefined;
  });
  const state = successionByRecordKey ? 'confirmed-rotation' : 'confirmed-recovery';
  return { state, successionByRecordKey, cacheSeconds };
}

export function resolvePresentedAnchors({
  userId,
  presented,
  outcomes,
}: {
  userId: string;
  presented: readonly AnchorRef[] | undefined;
  outcomes: readonly AnchorOutcome[];
}): AnchorListVerdict {
  return countVotes(userId, outcomes, ({ anchors }) => sameAnchorList(anchors, presented));
}

/** One dissent outweighs any agreement, so a thief has to take every anchor that answers. */
function countVotes(
  userId: string,
  outcomes: readonly AnchorOutcome[],
  agrees: (document: AnchorDocument) => boolean,
): AnchorListVerdict {
  const votes = outcomes.filter((vote) => vote.outcome !== 'abstain');
  // Needed because `every` is true for an empty list: silence from all anchors would otherwise
  // confirm.
  if (votes.length === 0) return 'pending';
  // A document about another user counts as dissent. Two agreeing anchors and an abstaining one
  // confirm; two agreeing and one veto do not.
  const isUnanimous = votes.every(
    (vote) => vote.outcome !== 'veto' && vote.document.userId === userId && agrees(vote.document),
  );
  return isUnanimous ? 'confirmed' : 'vetoed';
}
