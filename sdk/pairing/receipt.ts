/*
 * Makes and checks the signed message with which the destination reports the device it has been
 * set up as. The temporary device signs validated contents that include the transcript hash. The
 * verifier requires that same temporary key and transcript, and answers the device's details only
 * once both match and the signature holds.
 */
import { z } from 'zod';
import { openSignedObject } from '../crypto/signatures';
import { type DeviceInfo, deviceInfoSchema } from '../data/devices/device-records';
import type { Device } from '../device-links/device';
import { DEVICE_PAIRING_PROTOCOL_VERSION } from './constants';
import {
  pairingBase64urlSchema,
  pairingHashSchema,
  pairingTimeSchema,
  pairingVersionSchema,
} from './elements';

export const pairingInstallationReceiptContentsSchema = z.strictObject({
  version: pairingVersionSchema,
  transcriptHash: pairingHashSchema,
  initializedDevice: deviceInfoSchema,
  installedAt: pairingTimeSchema,
});

/** The destination's word, under its temporary key, on which device of the user it has become. */
export const signedPairingInstallationReceiptSchema = z.strictObject({
  contents: pairingInstallationReceiptContentsSchema,
  signature: pairingBase64urlSchema.length(86),
  publicKey: pairingBase64urlSchema.length(43),
});
export type SignedPairingInstallationReceipt = z.infer<
  typeof signedPairingInstallationReceiptSchema
>;

export function createSignedPairingInstallationReceipt(
  temporaryDevice: Device,
  transcriptHash: string,
  initializedDevice: DeviceInfo,
  installedAt = Date.now(),
): SignedPairingInstallationReceipt {
  const contents = pairingInstallationReceiptContentsSchema.parse({
    version: DEVICE_PAIRING_PROTOCOL_VERSION,
    transcriptHash,
    initializedDevice,
    installedAt,
  });
  const signed = temporaryDevice.signObjectWithSecretKey(contents);
  // Parsing the signed result checks the lengths of the signature and key before the receipt
  // leaves this device.
  return signedPairingInstallationReceiptSchema.parse(signed);
}

export function verifySignedPairingInstallationReceipt(
  received: unknown,
  expected: { temporaryDestinationPublicKey: string; transcriptHash: string },
): DeviceInfo {
  const signed = signedPairingInstallationReceiptSchema.parse(received);
  // A valid signature shows only that the holder of the enclosed key signed, so that key must
  // first equal the one expected from this pairing.
  if (signed.publicKey !== expected.temporaryDestinationPublicKey) {
    throw new Error('Pairing receipt came from an unexpected device');
  }
  // The contents are taken from the opened object, which throws if they were altered after
  // signing.
  const { transcriptHash, initializedDevice } = openSignedObject(signed);
  if (transcriptHash !== expected.transcriptHash) {
    throw new Error('Pairing receipt does not match this ceremony');
  }
  return initializedDevice;
}
