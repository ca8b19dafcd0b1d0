/*
 * Derives the two keys of a link, one for each direction, from two shared secrets and the details
 * of the handshake. `deriveFrameKeys` checks its input, runs HKDF-SHA256 with the connection ID as
 * salt, and cuts the output in half. `frameKeysForRole` then tells one end which half it sends
 * with. Both ends must give the same input, with the same device as client, or nothing opens.
 */
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { FRAME_CIPHER_KEY_BYTES } from './frame-cipher';

export interface FrameKeys {
  clientToServer: Uint8Array;
  serverToClient: Uint8Array;
}

export interface RoleFrameKeys {
  sendKey: Uint8Array;
  receiveKey: Uint8Array;
}

/** What ties a pair of keys to one handshake of one connection. */
export interface FrameKeyContext {
  connectionId: string;
  clientDeviceId: string;
  serverDeviceId: string;
  /** The client's handshake time. */
  timestamp: number;
}

export interface FrameKeyInput extends FrameKeyContext {
  ephemeralSharedSecret: Uint8Array;
  staticSharedSecret: Uint8Array;
}

const SHARED_SECRET_BYTES = 32;
const LABEL = utf8ToBytes('orvel-frame-v1');

/** The static secret proves who holds the keys; the ephemeral one keeps past links unreadable. */
export function deriveFrameKeys(input: FrameKeyInput): FrameKeys {
  const { connectionId, clientDeviceId, serverDeviceId } = input;
  // The order is part of the derivation: swapped secrets give other keys.
  const secrets = [input.ephemeralSharedSecret, input.staticSharedSecret];
  if (secrets.some((secret) => secret.length !== SHARED_SECRET_BYTES)) {
    throw new Error('Frame key derivation requires two 32-byte X25519 shared secrets');
  }
  if (!connectionId || !clientDeviceId || !serverDeviceId) {
    throw new Error('Frame key derivation requires connectionId and both device IDs');
  }
  // The length prefixes keep the IDs apart: without them, `ab` with `c` and `a` with `bc` would
  // give the same bytes.
  const info = concatBytes(
    LABEL,
    withLengthPrefix(clientDeviceId),
    withLengthPrefix(serverDeviceId),
    timestampToBytes(input.timestamp),
  );
  const keyMaterial = concatBytes(...secrets);
  const salt = utf8ToBytes(connectionId);
  const keys = hkdf(sha256, keyMaterial, salt, info, 2 * FRAME_CIPHER_KEY_BYTES);
  // Wipes only the joined copy; the caller's secrets stay as they are.
  keyMaterial.fill(0);
  return {
    clientToServer: keys.subarray(0, FRAME_CIPHER_KEY_BYTES),
    serverToClient: keys.subarray(FRAME_CIPHER_KEY_BYTES),
  };
}

export function frameKeysForRole(keys: FrameKeys, role: 'client' | 'server'): RoleFrameKeys {
  return role === 'client'
    ? { sendKey: keys.clientToServer, receiveKey: keys.serverToClient }
    : { sendKey: keys.serverToClient, receiveKey: keys.clientToServer };
}

function withLengthPrefix(text: string): Uint8Array {
  const bytes = utf8ToBytes(text);
  if (bytes.length > 0xffff) throw new Error('Key derivation input too long');
  // `Uint8Array.of` keeps the low eight bits of each value, so a length of 300 is written as 1,
  // 44.
  return concatBytes(Uint8Array.of(bytes.length >> 8, bytes.length), bytes);
}

function timestampToBytes(timestamp: number): Uint8Array {
  // `setBigUint64` would wrap a negative number round, and beyond the safe integers neighbouring
  // times could become equal.
  if (!Number.isSafeInteger(timestamp) || timestamp < 0) {
    throw new Error(`Invalid handshake timestamp for key derivation: ${timestamp}`);
  }
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setBigUint64(0, BigInt(timestamp));
  return bytes;
}
