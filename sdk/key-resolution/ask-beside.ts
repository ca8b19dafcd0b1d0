import { ANCHOR_CACHE_MS, type AnchorListVerdict } from '../identity/anchor-verdicts';
import { BoundedMap } from '../util/bounded-map';
import { idFromKey } from '../util/ids';
import { KeyedQueue } from '../util/keyed-queue';
import { LimitedQueue } from '../util/limited-queue';
import { Listeners } from '../util/listeners';

/** Something that only a user's anchors can settle. */
export interface AnchorQuestion {
  /** All that the answer depends on: whoever asks the same gets the same answer. */
  readonly topic: readonly unknown[];
  /**
   * Questions in one line are asked one after another, and hold up no other line. What the user has signed
   * has one of its own, since anybody can make up the rest.
   */
  readonly line: string;
  ask(): Promise<AnchorListVerdict>;
}

/** How many questions are asked at once. Anybody can make up people, each with anchors that take ten seconds to fail. */
const ASKED_AT_ONCE = 20;
const MAX_LINES = 1000;
/** How many questions about one person may wait: there is no end to the keys that can be made up. */
const MAX_IN_LINE = 20;

/** How long an answer is kept. Meanwhile, the long log can be read again in which the profile stands. */
const KEPT_MS = 5 * 60_000;

/** Tells that anchors have confirmed something for which a pull could not wait. It has to be judged again. */
export const anchorsConfirmed = new Listeners(
  'Could not judge anew what the anchors have confirmed',
);

const places = new LimitedQueue(ASKED_AT_ONCE);
const lines = new KeyedQueue();
const idsByLine = new Map<string, Set<string>>();
const answersById = new BoundedMap<string, { verdict: AnchorListVerdict; askedAt: number }>(1000);

/**
 * The anchors' word for a caller that can wait for nobody, such as a pull, which holds up all others of
 * its store. Until they have answered, the verdict is pending.
 */
export function askBeside(question: AnchorQuestion): AnchorListVerdict {
  const { topic, line } = question;
  const id = idFromKey(JSON.stringify(topic));
  const known = answersById.get(id);
  // Each profile that is held has all others judged again: a hundred would cost ten thousand questions.
  const keptMs = known?.verdict === 'pending' ? ANCHOR_CACHE_MS : KEPT_MS;
  if (known && performance.now() - known.askedAt < keptMs) return known.verdict;
  const ids = idsByLine.get(line) ?? new Set();
  const hasRoom = ids.size < MAX_IN_LINE && (ids.size > 0 || idsByLine.size < MAX_LINES);
  if (hasRoom && !ids.has(id)) {
    idsByLine.set(line, ids.add(id));
    void lines.run(line, () => places.run(() => takeAnswer(id, question)));
  }
  return 'pending';
}

async function takeAnswer(id: string, { line, ask }: AnchorQuestion): Promise<void> {
  const verdict = await ask().catch((error) => {
    console.error('Could not ask the anchors', error);
    return 'pending' as const;
  });
  const ids = idsByLine.get(line);
  ids?.delete(id);
  if (ids?.size === 0) idsByLine.delete(line);
  answersById.set(id, { verdict, askedAt: performance.now() });
  if (verdict === 'confirmed') anchorsConfirmed.notify();
}
