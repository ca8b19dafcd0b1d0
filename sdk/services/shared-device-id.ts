import { z } from 'zod';
import { signedObjectMembersSchema } from '../crypto/signed-object-schema';
import { zodPeerId } from '../orm/schema/id-schema';
import { defineServiceCall } from './service-call';

export const SHARED_ID_PURPOSE = 'orvel-shared-device-id';

/** What a machine signs about the device id that it goes by. */
const statementSchema = z.object({
  purpose: z.literal(SHARED_ID_PURPOSE),
  deviceId: zodPeerId,
  /** What it would go by from then on. Until it has said so, nobody else can know it. */
  nextDeviceId: zodPeerId,
  /** The `nextDeviceId` of another machine. Only a living one can repeat what was just made up. */
  heardDeviceId: zodPeerId.nullable(),
});

const signedStatementSchema = signedObjectMembersSchema
  .extend({ contents: statementSchema })
  .nullish();

/** Takes what the other machine has said, and answers this one's statement, or nothing to the same machine. */
export const SHARED_DEVICE_ID_CALL = defineServiceCall(
  'sharedDeviceId',
  signedStatementSchema,
  signedStatementSchema,
);
export type SignedSharedIdStatement = z.infer<typeof signedStatementSchema>;

export type AskMachine = (said: SignedSharedIdStatement) => Promise<SignedSharedIdStatement>;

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
