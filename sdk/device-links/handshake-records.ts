import { encodeBase64 } from '../crypto/base64url';
import { derivePublicBoxKey, newEphemeralBoxKeyPair } from '../crypto/keys';
import { openSignedObject, type SignedObject } from '../crypto/signatures';
import { signedObjectSchema } from '../crypto/signed-object-schema';
import {
  type DeviceHandshake,
  type DeviceInfo,
  deviceHandshakeSchema,
  deviceInfoSchema,
  type HandshakeFrameCrypto,
} from '../data/devices/device-records';
import { dataBoxSchema } from '../invites/shapes';
import { assertConnectionId, type Device } from './device';

export interface OpenedHandshake {
  signed: SignedObject;
  record: DeviceHandshake;
}

export function readSignedDeviceInfo(answer: unknown): DeviceInfo {
  const signed = signedObjectSchema.parse(answer);
  const info = deviceInfoSchema.parse(openSignedObject(signed));
  if (signed.publicKey !== info.publicKey) {
    throw new Error('Device info signing key does not match claimed identity key');
  }
  // Under somebody else's box key, what we seal for this listener would be a handshake with them.
  if (info.publicBoxKey !== derivePublicBoxKey(info.publicKey)) throw inconsistentKeys();
  return info;
}

/**
 * Opens a box that only the record's maker can have made. A listener could otherwise pass on the signed record of a
 * device that dials it, and take its place with somebody else.
 */
export function openHandshakeBox(device: Device, box: unknown): OpenedHandshake {
  const { fromPublicKey } = dataBoxSchema.parse(box);
  const signed = unboxSignedObject(device, box);
  const record = deviceHandshakeSchema.parse(openSignedObject(signed));
  if (fromPublicKey !== record.publicBoxKey) throw inconsistentKeys();
  return { signed, record };
}

/** What another device made with `signAndBoxDataForDevice`. The signature is not checked yet. */
export function unboxSignedObject(device: Device, box: unknown): SignedObject {
  return signedObjectSchema.parse(device.openBoxWithSecretKey(dataBoxSchema.parse(box)));
}

/** The server's record must come from the device that introduced itself, on this very link. */
export function assertAnswerMatches(
  { signed, record }: OpenedHandshake,
  server: DeviceInfo,
  connectionId: string,
): void {
  assertConnectionId(record, connectionId);
  if (
    signed.publicKey !== server.publicKey ||
    record.publicKey !== server.publicKey ||
    record.publicBoxKey !== server.publicBoxKey
  ) {
    throw inconsistentKeys();
  }
  if (record.userId !== server.userId || record.deviceId !== server.deviceId) {
    throw new Error('Inconsistent device info');
  }
}

function inconsistentKeys(): Error {
  return new Error('Inconsistent public keys');
}

export function ephemeralBoxKeyOf({ frameCrypto, deviceId }: DeviceHandshake): string {
  if (frameCrypto) return frameCrypto.ephemeralBoxKey;
  throw new Error(
    `Device ${deviceId} does not support frame encryption; update Orvel on that device to connect`,
  );
}

export function newFrameCrypto(): { frameCrypto: HandshakeFrameCrypto; secretKey: Uint8Array } {
  const { publicKey, secretKey } = newEphemeralBoxKeyPair();
  return { frameCrypto: { version: 1, ephemeralBoxKey: encodeBase64(publicKey) }, secretKey };
}
