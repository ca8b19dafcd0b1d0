/*
 * Carries the user's identity from the source device to the destination's temporary device. The
 * source validates the credentials, ties them to a transcript and an expiry, then signs and boxes
 * them. Opening goes through the layers in reverse, and compares each key with the one the caller
 * expects before relying on what that layer holds.
 */
import { z } from 'zod';
import { openSignedObject } from '../crypto/signatures';
import type { DeviceInfo } from '../data/devices/device-records';
import type { Device } from '../device-links/device';
import { unboxSignedObject } from '../device-links/handshake-records';
import { zodPeerId } from '../orm/schema/field-schemas';
import { DEVICE_PAIRING_PROTOCOL_VERSION } from './constants';
import {
  pairingBase64urlSchema,
  pairingHashSchema,
  pairingTimeSchema,
  pairingVersionSchema,
} from './elements';

/**
 * Being strict, this throws on an extra member, such as a database secret passed along by mistake,
 * instead of sending or dropping it.
 */
const credentialsSchema = z.strictObject({
  userId: zodPeerId,
  secretKey: pairingBase64urlSchema.length(86),
});
export type PairingCredentials = z.infer<typeof credentialsSchema>;

export const pairingCredentialContentsSchema = credentialsSchema.extend({
  version: pairingVersionSchema,
  transcriptHash: pairingHashSchema,
  expiresAt: pairingTimeSchema,
});
export type PairingCredentialContents = z.infer<typeof pairingCredentialContentsSchema>;

/** The user's identity, signed by the source and boxed for the destination's temporary device. */
export const pairingCredentialEnvelopeSchema = z.strictObject({
  contents: pairingBase64urlSchema.max(4096),
  nonce: pairingBase64urlSchema.length(32),
  fromPublicKey: pairingBase64urlSchema.length(43),
});
export type PairingCredentialEnvelope = z.infer<typeof pairingCredentialEnvelopeSchema>;

export interface PairingCredentialExpectation {
  sourcePublicBoxKey: string;
  sourcePublicKey: string;
  transcriptHash: string;
  /**
   * Milliseconds since the epoch; the current time is used when it is left out.
   */
  now?: number;
}

export function createPairingCredentialEnvelope(
  source: Device,
  recipient: Pick<DeviceInfo, 'publicBoxKey'>,
  credentials: PairingCredentials,
  transcriptHash: string,
  expiresAt: number,
): PairingCredentialEnvelope {
  // The credentials are parsed on their own first. They are spread last, so a stray version or
  // expiresAt among them would otherwise replace the values set here.
  const contents = pairingCredentialContentsSchema.parse({
    version: DEVICE_PAIRING_PROTOCOL_VERSION,
    transcriptHash,
    expiresAt,
    ...credentialsSchema.parse(credentials),
  });
  return pairingCredentialEnvelopeSchema.parse(source.signAndBoxDataForDevice(contents, recipient));
}

export function openPairingCredentialEnvelope(
  temporaryDevice: Device,
  received: unknown,
  expected: PairingCredentialExpectation,
): PairingCredentialContents {
  const envelope = pairingCredentialEnvelopeSchema.parse(received);
  if (envelope.fromPublicKey !== expected.sourcePublicBoxKey) {
    throw new Error('Pairing credentials came from an unexpected device');
  }
  const signed = unboxSignedObject(temporaryDevice, envelope);
  // The box key and the signing key are separate, so matching the first does not settle who signed
  // the contents.
  if (signed.publicKey !== expected.sourcePublicKey) {
    throw new Error('Pairing credentials were signed by an unexpected device');
  }
  const contents = pairingCredentialContentsSchema.parse(openSignedObject(signed));
  if (contents.transcriptHash !== expected.transcriptHash) {
    throw new Error('Pairing credentials do not match this ceremony');
  }
  // The last millisecond still counts: with expiresAt 1000, the envelope opens at 1000 and is
  // refused at 1001.
  if (contents.expiresAt < (expected.now ?? Date.now())) {
    throw new Error('Pairing credentials have expired');
  }
  return contents;
}
