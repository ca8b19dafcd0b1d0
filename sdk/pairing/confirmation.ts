/*
 * Builds and checks the record by which one device shows the other that both derived the same
 * keys. createPairingConfirmation validates the contents and adds a MAC under the confirm key.
 * verifyPairingConfirmation recomputes that check on the other side, then compares the role,
 * transcript hash and device identity with what the caller expects.
 */
import { z } from 'zod';
import { deviceInfoSchema } from '../data/devices/device-records';
import { DEVICE_PAIRING_PROTOCOL_VERSION } from './constants';
import {
  pairingDevicePresentationSchema,
  pairingHashSchema,
  pairingRoleSchema,
  pairingVersionSchema,
} from './elements';
import { isMacOfRecord, macOfRecord } from './session-keys';

export const pairingConfirmationContentsSchema = z.strictObject({
  version: pairingVersionSchema,
  role: pairingRoleSchema,
  transcriptHash: pairingHashSchema,
  device: deviceInfoSchema,
  presentation: pairingDevicePresentationSchema,
});
/** A device's proof that it holds the code and sees the same transcript. */
export const pairingConfirmationSchema = pairingConfirmationContentsSchema.extend({
  mac: pairingHashSchema,
});
export type PairingConfirmation = z.infer<typeof pairingConfirmationSchema>;

const IDENTITY_MEMBERS = ['userId', 'deviceId', 'publicKey', 'publicBoxKey'] as const;

export function createPairingConfirmation(
  contents: Omit<PairingConfirmation, 'version' | 'mac'>,
  confirmKey: string,
): PairingConfirmation {
  const version = DEVICE_PAIRING_PROTOCOL_VERSION;
  // Here a stray member throws, because the schema is strict, and so does any version but the
  // current one. The MAC then covers exactly what was validated.
  const checked = pairingConfirmationContentsSchema.parse({ version, ...contents });
  return pairingConfirmationSchema.parse({ ...checked, mac: macOfRecord(checked, confirmKey) });
}

export function verifyPairingConfirmation(
  received: unknown,
  confirmKey: string,
  expected: Pick<PairingConfirmation, 'role' | 'transcriptHash' | 'device'>,
): PairingConfirmation {
  const confirmation = pairingConfirmationSchema.parse(received);
  const { mac, ...contents } = confirmation;
  // The MAC is checked before the fields, so a wrong code is reported as such even when the role
  // differs too.
  if (!isMacOfRecord(contents, mac, confirmKey)) throw new Error('Pairing code did not match');
  if (contents.role !== expected.role || contents.transcriptHash !== expected.transcriptHash) {
    throw new Error('Pairing confirmation does not match this ceremony');
  }
  // Just these four members must match; other device fields may differ.
  if (IDENTITY_MEMBERS.some((member) => contents.device[member] !== expected.device[member])) {
    throw new Error('Pairing confirmation identity mismatch');
  }
  return confirmation;
}
