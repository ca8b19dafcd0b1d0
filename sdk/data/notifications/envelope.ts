/*
 * Carries a notification, or the withdrawal of earlier ones, from one user to another as a signed
 * and encrypted envelope. Sealing validates the record, signs it and boxes the signed object for
 * the recipient; opening undoes these steps in reverse and validates the record again, since its
 * contents come from somebody else. Both directions share one parser, which picks the schema by
 * the `retract` flag. Times travel as numbers of milliseconds, while the stored row holds dates.
 */
import { z } from 'zod';
import { boxDataWithKeys, openBoxWithSecretKey } from '../../crypto/boxes';
import { openSignedObject, signObjectWithSecretKey } from '../../crypto/signatures';
import { signedObjectSchema } from '../../crypto/signed-object-schema';
import { dataBoxSchema } from '../../invites/shapes';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { isPlainObject } from '../../util/plain-object';
import { NOTIFICATION_TOKEN_MAX, notificationSchema } from './notifications';

/**
 * Taken from the stored row's schema, so that a text too long for the table is already refused in
 * transit.
 */
const { title, body, kind, key, link, level, fromName } = notificationSchema.shape;

/** Milliseconds that a date can hold. */
const time = z.number().finite().min(0).max(8_640_000_000_000_000);

/**
 * Strict, so an unknown field makes the parse throw instead of being dropped. An empty title is
 * refused here, though the row's schema would take it.
 */
export const notificationDeliverySchema = z.strictObject({
  notificationId: zodPeerId,
  recipientUserId: zodPeerId,
  groupId: zodPeerId,
  level: level.describe('The level the sender asks for'),
  title: title.min(1),
  body,
  kind,
  key,
  link,
  sourcePackageId: zodPeerId.optional(),
  fromUserId: zodPeerId,
  fromName,
  createdAt: time,
  expiresAt: time.optional(),
});
export type NotificationDelivery = z.infer<typeof notificationDeliverySchema>;

/** Withdraws the recipient's notifications that were sent with the key. */
export const notificationRetractionSchema = z.strictObject({
  retract: z.literal(true),
  recipientUserId: zodPeerId,
  groupId: zodPeerId,
  key: z.string().min(1).max(NOTIFICATION_TOKEN_MAX),
  sourcePackageId: zodPeerId.optional(),
  fromUserId: zodPeerId,
  createdAt: time,
});
export type NotificationRetraction = z.infer<typeof notificationRetractionSchema>;

/** A notification under way. Whoever carries it learns only the recipient's id and the sender's box key. */
export const notificationEnvelopeSchema = z.strictObject({
  v: z.literal(1),
  type: z.literal('notification'),
  to: zodPeerId,
  box: dataBoxSchema,
});
export type NotificationEnvelope = z.infer<typeof notificationEnvelopeSchema>;

/**
 * Each branch declares the other's field as undefined, so a caller can read either one and narrow
 * the type by testing it.
 */
export type OpenedNotificationEnvelope = { senderPublicKey: string } & (
  | { delivery: NotificationDelivery; retraction?: undefined }
  | { retraction: NotificationRetraction; delivery?: undefined }
);

export function sealNotificationEnvelope(
  record: NotificationDelivery | NotificationRetraction,
  sender: { secretKey: string },
  recipientPublicBoxKey: string,
): NotificationEnvelope {
  // Parsing comes before signing, so a malformed record throws here and nothing is signed for it.
  const parsed = parseRecord(record);
  const signed = signObjectWithSecretKey(parsed, sender.secretKey);
  // `to` is copied from the signed record, because opening requires both addresses to name the
  // recipient.
  return notificationEnvelopeSchema.parse({
    v: 1,
    type: 'notification',
    to: parsed.recipientUserId,
    box: boxDataWithKeys(signed, recipientPublicBoxKey, sender.secretKey),
  });
}

/** Opens an envelope. The caller must check that the key is that of `fromUserId`: anybody can name another there. */
export function openNotificationEnvelope(
  envelope: unknown,
  recipient: { userId: string; secretKey: string },
): OpenedNotificationEnvelope {
  const { to, box } = notificationEnvelopeSchema.parse(envelope);
  if (to !== recipient.userId) {
    throw new Error('Notification envelope is addressed to a different user');
  }
  const signed = signedObjectSchema.parse(openBoxWithSecretKey(box, recipient.secretKey));
  const record = parseRecord(openSignedObject(signed));
  // `to` lies outside the signature and can be rewritten on the way, so the signed address is
  // compared as well.
  if (record.recipientUserId !== recipient.userId) {
    throw new Error('Notification is addressed to a different user');
  }
  return isNotificationRetraction(record)
    ? { retraction: record, senderPublicKey: signed.publicKey }
    : { delivery: record, senderPublicKey: signed.publicKey };
}

/** Whether some mail is a notification. Only opening it says whether it is sound. */
export function isNotificationEnvelope(value: unknown): value is NotificationEnvelope {
  // Looks at the type alone, so a damaged envelope still passes here and throws when it is opened.
  return isPlainObject(value) && value.type === 'notification';
}

export function isNotificationRetraction(record: unknown): record is NotificationRetraction {
  return isPlainObject(record) && record.retract === true;
}

function parseRecord(record: unknown): NotificationDelivery | NotificationRetraction {
  // A record with `retract: false` goes to the delivery schema, which refuses the field as
  // unknown.
  const schema = isNotificationRetraction(record)
    ? notificationRetractionSchema
    : notificationDeliverySchema;
  return schema.parse(record);
}
