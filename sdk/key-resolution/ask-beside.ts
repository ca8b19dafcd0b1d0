import { ANCHOR_CACHE_MS, type AnchorListVerdict } from '../identity/anchor-verdicts';
import { BoundedMap } from '../util/bounded-map';
import { idFromKey } from '../util/ids';
import { LimitedQueue } from '../util/limited-queue';
import { Listeners } from '../util/listeners';

/** Something that only a user's anchors can settle. */
export interface AnchorQuestion {
  /** All that the answer depends on: whoever asks the same gets the same answer. */
  readonly topic: readonly unknown[];
  ask(): Promise<AnchorListVerdict>;
}

/** How many questions are asked at once. Anybody can make up people, each with anchors that take ten seconds to fail. */
const ASKED_AT_ONCE = 20;
const MAX_WAITING = 1000;

/** How long an answer is kept. Meanwhile, the long log can be read again in which the profile stands. */
const KEPT_MS = 5 * 60_000;

/** Tells that anchors have confirmed something for which a pull could not wait. It has to be judged again. */
export const anchorsConfirmed = new Listeners(
  'Could not judge anew what the anchors have confirmed',
);

const places = new LimitedQueue(ASKED_AT_ONCE);
const waitingIds = new Set<string>();
const answersById = new BoundedMap<string, { verdict: AnchorListVerdict; askedAt: number }>(1000);

/** The anchors' word for a caller that cannot wait, such as a pull. Pending until they have answered. */
export function askBeside({ topic, ask }: AnchorQuestion): AnchorListVerdict {
  const id = idFromKey(JSON.stringify(topic));
  const known = answersById.get(id);
  // Each profile that is held has all others judged again: a hundred would cost ten thousand questions.
  const keptMs = known?.verdict === 'pending' ? ANCHOR_CACHE_MS : KEPT_MS;
  if (known && performance.now() - known.askedAt < keptMs) return known.verdict;
  if (!waitingIds.has(id) && waitingIds.size < MAX_WAITING) {
    waitingIds.add(id);
    void places.run(() => takeAnswer(id, ask));
  }
  return 'pending';
}

async function takeAnswer(id: string, ask: AnchorQuestion['ask']): Promise<void> {
  const verdict = await ask().catch((error) => {
    console.error('Could not ask the anchors', error);
    return 'pending' as const;
  });
  waitingIds.delete(id);
  answersById.set(id, { verdict, askedAt: performance.now() });
  if (verdict === 'confirmed') anchorsConfirmed.notify();
}
