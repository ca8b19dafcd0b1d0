import { boxDataWithKeys, openBoxWithSecretKey } from '../crypto/boxes';
import type { TxDecodeOptions } from '../crypto/payload';
import { openSignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { signedObjectSchema } from '../crypto/signed-object-schema';
import {
  type InviteEnvelope,
  type InviteIdentity,
  inviteEnvelopeSchema,
  ORVEL_INVITE_VERSION,
} from '../invites/shapes';
import { type InviteMessage, inviteMessageSchema, inviteMessageSender } from './invite-message';

export interface OpenedInviteEnvelope {
  message: InviteMessage;
  /** The key that signed the message. */
  senderPublicKey: string;
  /** The key that boxed it. */
  senderPublicBoxKey: string;
}

export function sealInviteEnvelope(
  message: InviteMessage,
  sender: { secretKey: string },
  recipient: { userId: string; publicBoxKey: string },
): InviteEnvelope {
  const signed = signObjectWithSecretKey(inviteMessageSchema.parse(message), sender.secretKey);
  return inviteEnvelopeSchema.parse({
    v: ORVEL_INVITE_VERSION,
    to: recipient.userId,
    box: boxDataWithKeys(signed, recipient.publicBoxKey, sender.secretKey),
  });
}

/** Checks the addressee and the signature only: every receiver goes on to `verifyInviteSender`. */
export function openInviteEnvelope(
  envelope: unknown,
  me: { userId: string; secretKey: string },
  options?: TxDecodeOptions,
): OpenedInviteEnvelope {
  const { to, box } = inviteEnvelopeSchema.parse(envelope);
  if (to !== me.userId) throw new Error('Invite envelope is addressed to a different user');
  const signed = signedObjectSchema.parse(openBoxWithSecretKey(box, me.secretKey, options));
  return {
    message: inviteMessageSchema.parse(openSignedObject(signed)),
    senderPublicKey: signed.publicKey,
    senderPublicBoxKey: box.fromPublicKey,
  };
}

/**
 * The sender's identity, once its keys prove to be those that signed and boxed the message. Anybody
 * can write another's name into a message, or box anew one that was signed for themselves.
 */
export function verifyInviteSender(opened: OpenedInviteEnvelope): InviteIdentity {
  const sender = inviteMessageSender(opened.message);
  if (
    sender.publicKey !== opened.senderPublicKey ||
    sender.publicBoxKey !== opened.senderPublicBoxKey
  ) {
    throw new Error('Invite message was not sent by the identity it names');
  }
  return sender;
}
