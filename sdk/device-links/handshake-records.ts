import { encodeBase64 } from '../crypto/base64url';
import { newEphemeralBoxKeyPair } from '../crypto/keys';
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
  return info;
}

export function openHandshakeBox(device: Device, box: unknown): OpenedHandshake {
  const signed = unboxSignedObject(device, box);
  return { signed, record: deviceHandshakeSchema.parse(openSignedObject(signed)) };
}

/** What another device made with `signAndBoxDataForDevice`. The signature is not checked yet. */
export function unboxSignedObject(device: Device, box: unknown): SignedObject {
  const contents = device.openBoxWithSecretKey(dataBoxSchema.parse(box), { isFromStranger: true });
  return signedObjectSchema.parse(contents);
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
    throw new Error('Inconsistent public keys');
  }
  if (record.userId !== server.userId || record.deviceId !== server.deviceId) {
    throw new Error('Inconsistent device info');
  }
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
