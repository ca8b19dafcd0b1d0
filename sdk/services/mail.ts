import { z } from 'zod';
import { notificationEnvelopeSchema } from '../data/notifications/envelope';
import { inviteEnvelopeSchema } from '../invites/shapes';
import { boundedArray } from '../util/bounded-array';
import { boundedBoxSchema, userAddressSchema } from './addresses';
import { nothingSchema } from './calls';
import { defineServiceCall } from './service-call';

export const MAX_LETTERS = 500;
/** The most letters of one sender in one mailbox, so that nobody can fill it. */
export const MAX_LETTERS_OF_SENDER = 100;
export const MAX_LETTER_LENGTH = 64 * 1024;
export const LETTERS_PER_PAGE = 50;

const mailKindSchema = z.enum(['invite', 'notification']);
export type MailKind = z.infer<typeof mailKindSchema>;

const box = boundedBoxSchema(MAX_LETTER_LENGTH);
const mailEnvelopeSchema = z.union([
  inviteEnvelopeSchema.extend({ box }),
  notificationEnvelopeSchema.extend({ box }),
]);
export type MailEnvelope = z.infer<typeof mailEnvelopeSchema>;

export function mailKindOf(envelope: MailEnvelope): MailKind {
  return 'type' in envelope ? 'notification' : 'invite';
}

const letterIdSchema = z.number().int().nonnegative();
const letterSchema = z.object({ letterId: letterIdSchema, envelope: mailEnvelopeSchema });
export type Letter = z.infer<typeof letterSchema>;

/** The envelope names the recipient's user id, and `publicKey` their key. */
export const POST_MAIL_CALL = defineServiceCall(
  'mail.post',
  z.object({ envelope: mailEnvelopeSchema, publicKey: userAddressSchema.shape.publicKey }),
  z.enum(['taken', 'unregistered', 'full']),
);
/** A page of the caller's letters, oldest first. An empty one is the last. */
export const FETCH_MAIL_CALL = defineServiceCall(
  'mail.fetch',
  z.object({ kinds: boundedArray(mailKindSchema, 2), afterLetterId: letterIdSchema }),
  boundedArray(letterSchema, LETTERS_PER_PAGE),
);
/** Deletes these letters of the caller. */
export const ACKNOWLEDGE_MAIL_CALL = defineServiceCall(
  'mail.acknowledge',
  boundedArray(letterIdSchema, LETTERS_PER_PAGE),
  nothingSchema,
);
/** Called by the service on the recipient's connected devices. */
export const MAIL_ARRIVED_CALL = defineServiceCall('mail.arrived', nothingSchema, nothingSchema);
