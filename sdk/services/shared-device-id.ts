import type { z } from 'zod';
import { boundedBoxSchema } from './addresses';
import { defineServiceCall } from './service-call';

const MAX_BOX_LENGTH = 1024;

/** What a machine says about the device id that it goes by. Only its user's own devices can read it. */
const sealedStatementSchema = boundedBoxSchema(MAX_BOX_LENGTH).nullish();
export type SealedIdStatement = z.infer<typeof sealedStatementSchema>;

/** Takes what the other machine has said, and answers this one's statement, or nothing to the same machine. */
export const SHARED_DEVICE_ID_CALL = defineServiceCall(
  'sharedDeviceId',
  sealedStatementSchema,
  sealedStatementSchema,
);

export type AskMachine = (said: SealedIdStatement) => Promise<SealedIdStatement>;

/**
 * For whoever is connected to two machines under one device id: passes on what they say of it, until
 * each has proof that the other is there. They believe nobody else, and so need not trust the one between
 * them. Answers whether they are two.
 */
export async function introduceMachines(first: AskMachine, second: AskMachine): Promise<boolean> {
  const [ofFirst, ofSecond] = await Promise.all([first(undefined), second(undefined)]);
  if (!ofFirst || !ofSecond) return false;
  const [firstHeard, secondHeard] = await Promise.all([first(ofSecond), second(ofFirst)]);
  if (!firstHeard || !secondHeard) return false;
  // Neither waits for the other any more: whoever has proof hangs up, to come back under its new id.
  await Promise.allSettled([first(secondHeard), second(firstHeard)]);
  return true;
}
