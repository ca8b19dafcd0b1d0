import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { findUserOnRecord, noteUndisputedMember } from '../data/users/on-record';
import { anchorsToAsk, askAnchors } from '../identity/anchor-hooks';
import { ANCHOR_CACHE_MS } from '../identity/anchor-verdicts';
import { BoundedMap } from '../util/bounded-map';
import { LimitedQueue } from '../util/limited-queue';
import { adoptKey } from './adopt-key';
import { evaluatePresentedKey } from './presented-key';

interface Question {
  askedAt: number;
  whenAnswered: Promise<void>;
}

/** How many listed keys are tried. Each costs a round of the anchors, and a person's own anchor could list hundreds. */
const MAX_LISTED_KEYS = 4;

const MAX_PEOPLE = 1000;
const questionsByPerson = new BoundedMap<string, Question>(MAX_PEOPLE);

/** Asks 20 at once: a link can let in hundreds of made-up people, each with anchors that take ten seconds to fail. */
const places = new LimitedQueue(20);

/**
 * Asks the anchors of somebody we know whether they have a new key, and takes it over if it counts. For
 * whoever cannot reach them under the known one, or hears from them under another. It never fails.
 *
 * Strangers can call in anybody's name, with a new key each time. So it is not their key that is looked
 * up but the person's own, and that once a minute.
 */
export function learnPresentKey(personal: DataContext, userId: string): Promise<void> {
  return askOnceAMinute(personal, userId, () => takeNewKey(personal, userId));
}

/** `learnPresentKey` for what others can bring about in any number: their calls, and dials that fail. */
export function learnPresentKeyInTurn(personal: DataContext, userId: string): Promise<void> {
  if (places.waitingCount >= MAX_PEOPLE) return Promise.resolve();
  return askOnceAMinute(personal, userId, () => places.run(() => takeNewKey(personal, userId)));
}

async function askOnceAMinute(
  { userContext }: DataContext,
  userId: string,
  ask: () => Promise<void>,
): Promise<void> {
  const person = `${userContext.eventNamePrefix}${userId}`;
  let question = questionsByPerson.get(person);
  if (!question || performance.now() - question.askedAt > ANCHOR_CACHE_MS) {
    const whenAnswered = ask().catch((error) => {
      if (!userContext.disposed) console.error(`Could not ask for the key of ${userId}:`, error);
    });
    question = { askedAt: performance.now(), whenAnswered };
    questionsByPerson.set(person, question);
  }
  await question.whenAnswered;
}

async function takeNewKey(personal: DataContext, userId: string): Promise<void> {
  if (personal.userContext.disposed || userId === personal.userContext.userId) return;
  const record = await findUserOnRecord(personal, userId);
  if (!record?.publicKey) return;
  const outcomes = await askAnchors(anchorsToAsk(record), userId);
  const documents = outcomes.flatMap((answer) => ('document' in answer ? answer.document : []));
  const listedKeys = new Set(documents.flatMap(({ keys }) => keys.map((key) => key.publicKey)));
  if (listedKeys.size === 0 || listedKeys.has(record.publicKey)) return;
  if (personal.userContext.disposed) return; // meanwhile, and a read would open the store again

  for (const presentedKey of [...listedKeys].slice(0, MAX_LISTED_KEYS)) {
    const presentedBoxKey = derivePublicBoxKey(presentedKey);
    if (!presentedBoxKey) continue;
    // One answer settles it: a second might differ, or not come.
    const presented = { presentedKey, presentedBoxKey, outcomes };
    const claim = { dataContext: personal, userId, record, ...presented };
    const adopt = record.groupName === undefined;
    const { accepted, state } = await evaluatePresentedKey({ ...claim, adopt });
    if (!accepted) continue;
    // A person known through a group alone has no row of ours yet that could hold the new key.
    if (!adopt && state === 'confirmed-rotation') {
      const isNoted = await noteUndisputedMember(personal, record);
      if (isNoted) await adoptKey(claim, presentedBoxKey, outcomes);
    }
    return;
  }
}
