/*
 * Holds one device's identity, names and key set, and makes the signed and boxed records with
 * which it introduces itself to others. `#info` gathers the public part; `getDeviceInfo` signs
 * that and keeps the result, while `#record` extends it with the details of one link for
 * `getHandshake` and `handshakeResponse`. A change of names discards the kept record. Frame keys
 * take another path: they come from an ephemeral and a static shared secret, both wiped once the
 * keys exist.
 */
import { boxDataWithKeys, type DataBox, openBoxWithSecretKey } from '../crypto/boxes';
import {
  computeEphemeralSharedSecret,
  computeStaticSharedSecret,
  type KeySet,
  newKeys,
} from '../crypto/keys';
import {
  openSignedObject,
  type SignedObject,
  signMessageWithSecretKey,
  signObjectWithSecretKey,
} from '../crypto/signatures';
import {
  type DeviceHandshake,
  type DeviceInfo,
  deviceHandshakeSchema,
  deviceInfoSchema,
  type HandshakeFrameCrypto,
} from '../data/devices/device-records';
import { cutDisplayName } from '../data/users/users';
import type { SignedKeyContest } from '../identity/key-contest';
import { errorMessage } from '../util/errors';
import { newid } from '../util/ids';
import { cutOutsideText } from '../util/outside-text';
import { deriveFrameKeys, type FrameKeyContext, type FrameKeys } from './wire/frame-keys';

export interface DisplayInfo {
  userName?: string;
  deviceName?: string;
}

export interface DeviceFrameKeyInput extends FrameKeyContext {
  /** Wiped by the derivation. */
  ephemeralSecretKey: Uint8Array;
  remoteEphemeralBoxKey: string;
  remotePublicBoxKey: string;
}

type BoxRecipient = Pick<DeviceInfo, 'publicBoxKey'>;

/** This device as the network sees it. It signs and boxes, and touches no socket or table. */
export class Device {
  readonly userId: string;
  readonly deviceId: string;
  // Private, so that logging a device or a connection never prints the secret key.
  readonly #keys: KeySet;
  #names: DisplayInfo = {};
  /**
   * Empty until `getDeviceInfo` first runs, and again after a change of names. Ids and keys are
   * fixed at construction, so the names are the one part that could make it stale.
   */
  #signedInfo: SignedObject<DeviceInfo> | undefined;

  /**
   * The defaults are evaluated per call, so a device made without arguments gets fresh ids and
   * keys. To restore a known device, pass its stored keys along with its ids.
   */
  constructor(userId = newid(), deviceId = newid(), keys = newKeys(), names: DisplayInfo = {}) {
    this.userId = userId;
    this.deviceId = deviceId;
    this.#keys = keys;
    this.setDisplayInfo(names);
  }

  get keys(): KeySet {
    return this.#keys;
  }

  get publicKey(): string {
    return this.#keys.publicKey;
  }

  get publicBoxKey(): string {
    return this.#keys.publicBoxKey;
  }

  get userName(): string | undefined {
    return this.#names.userName;
  }

  get deviceName(): string | undefined {
    return this.#names.deviceName;
  }

  /**
   * Replaces both names together: one that is left out is cleared, so `{ userName: 'Ann' }` also
   * removes an earlier device name.
   */
  setDisplayInfo(names: DisplayInfo): void {
    const userName = cutDisplayName(names.userName ?? '') || undefined;
    const deviceName = cutDisplayName(names.deviceName ?? '') || undefined;
    // Compared after cutting, so names that differ just in the part cut off keep the signed
    // record.
    if (userName === this.userName && deviceName === this.deviceName) return;
    // A missing name leaves no key at all, so that spreading the names in `#info` adds no
    // undefined fields.
    this.#names = { ...(userName && { userName }), ...(deviceName && { deviceName }) };
    this.#signedInfo = undefined;
  }

  /** A copy without names, for those who must not learn what the device is called. */
  withoutNames(): Device {
    // The copy shares the key set but signs its own device info, since the kept record of this
    // device contains the names.
    return new Device(this.userId, this.deviceId, this.#keys);
  }

  signMessageWithSecretKey(message: string): string {
    return signMessageWithSecretKey(message, this.#keys.secretKey);
  }

  signObjectWithSecretKey<Contents>(contents: Contents): SignedObject<Contents> {
    return signObjectWithSecretKey(contents, this.#keys.secretKey);
  }

  boxDataWithKeys(value: unknown, publicBoxKey: string): DataBox {
    return boxDataWithKeys(value, publicBoxKey, this.#keys.secretKey);
  }

  boxDataForDevice(value: unknown, device: BoxRecipient): DataBox {
    return this.boxDataWithKeys(value, device.publicBoxKey);
  }

  openBoxWithSecretKey<Value = unknown>(box: DataBox): Value {
    return openBoxWithSecretKey(box, this.#keys.secretKey);
  }

  signAndBoxDataForDevice(value: unknown, device: BoxRecipient): DataBox {
    return this.signAndBoxDataForKey(value, device.publicBoxKey);
  }

  /**
   * The signature lies inside the box, so the receiver has to unbox first and check the signature
   * second.
   */
  signAndBoxDataForKey(value: unknown, publicBoxKey: string): DataBox {
    return this.boxDataWithKeys(this.signObjectWithSecretKey(value), publicBoxKey);
  }

  /**
   * Uses up its input: the caller's ephemeral key is zeroed even when a step throws, so another
   * attempt needs a new key pair.
   */
  deriveFrameKeys(input: DeviceFrameKeyInput): FrameKeys {
    const { ephemeralSecretKey, remoteEphemeralBoxKey, remotePublicBoxKey, ...context } = input;
    // Declared outside the `try` so that `finally` can wipe whichever secret was computed before a
    // failure.
    let ephemeralSharedSecret: Uint8Array | undefined;
    let staticSharedSecret: Uint8Array | undefined;
    try {
      ephemeralSharedSecret = computeEphemeralSharedSecret(
        ephemeralSecretKey,
        remoteEphemeralBoxKey,
      );
      staticSharedSecret = computeStaticSharedSecret(this.#keys.secretKey, remotePublicBoxKey);
      return deriveFrameKeys({ ...context, ephemeralSharedSecret, staticSharedSecret });
    } finally {
      ephemeralSecretKey.fill(0);
      ephemeralSharedSecret?.fill(0);
      staticSharedSecret?.fill(0);
    }
  }

  getDeviceInfo(): SignedObject<DeviceInfo> {
    // This record has no timestamp or connection id, so one signature serves all callers.
    // Handshake records carry both and are signed anew each time.
    this.#signedInfo ??= this.signObjectWithSecretKey(deviceInfoSchema.parse(this.#info()));
    return this.#signedInfo;
  }

  getHandshake(
    connectionId: string,
    serverAddress: string,
    frameCrypto?: HandshakeFrameCrypto,
    keyContest?: SignedKeyContest,
  ): SignedObject<DeviceHandshake> {
    return asHandshakeStep(() =>
      this.signObjectWithSecretKey(
        this.#record(connectionId, serverAddress, frameCrypto, keyContest),
      ),
    );
  }

  /** Checks a client's record and answers this device's own, unsigned. */
  handshakeResponse(
    signedHandshake: SignedObject,
    connectionId: string,
    serverAddress: string,
    frameCrypto?: HandshakeFrameCrypto,
    keyContest?: SignedKeyContest,
  ): DeviceHandshake {
    return asHandshakeStep(() => {
      const client = deviceHandshakeSchema.parse(openSignedObject(signedHandshake));
      // A record can name any identity, so the key that signed it has to be the one it claims.
      if (signedHandshake.publicKey !== client.publicKey) {
        throw new Error('Handshake signing key does not match claimed identity key');
      }
      assertConnectionId(client, connectionId);
      // Nothing from the client's record goes into the answer; the link details are the caller's
      // arguments.
      return this.#record(connectionId, serverAddress, frameCrypto, keyContest);
    });
  }

  #record(
    connectionId: string,
    serverAddress: string,
    frameCrypto?: HandshakeFrameCrypto,
    keyContest?: SignedKeyContest,
  ): DeviceHandshake {
    return deviceHandshakeSchema.parse({
      ...this.#info(),
      connectionId,
      serverAddress,
      timestamp: Date.now(),
      ...(frameCrypto && { frameCrypto }),
      ...(keyContest && { keyContest }),
    });
  }

  #info(): DeviceInfo {
    const { userId, deviceId, publicKey, publicBoxKey } = this;
    return { userId, deviceId, publicKey, publicBoxKey, ...this.#names };
  }
}

/** A record that was made for another link is a replay. */
export function assertConnectionId(record: DeviceHandshake, connectionId: string): void {
  if (record.connectionId !== connectionId) {
    throw new Error(
      `Invalid connectionId ${cutOutsideText(record.connectionId)}, expected ${connectionId}`,
    );
  }
}

/**
 * The step must be synchronous. A promise would be returned before it rejects, and its error would
 * miss this prefix.
 */
function asHandshakeStep<Result>(step: () => Result): Result {
  try {
    return step();
  } catch (cause) {
    throw new Error(`Failed to handshake: ${errorMessage(cause)}`, { cause });
  }
}
