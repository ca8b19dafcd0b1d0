/*
 * Turns random seeds into identities and agrees on shared secrets. One 64-byte secret key, seed
 * then public key, serves both signing and boxes: the X25519 secret is derived from it for each
 * use and wiped afterwards. Long-lived keys travel as base64url text, ephemeral ones as raw bytes.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { resultOr } from '../util/errors';
import { randomBytes } from '../util/random-bytes';
import { decodeBase64, encodeBase64 } from './base64url';
import { KEY_BYTES, scalarMult, scalarMultBase, withBoxSecret } from './curves';

export interface PublicKeys {
  /** Ed25519: checks signatures. */
  publicKey: string;
  /** X25519: receives boxes. */
  publicBoxKey: string;
}

export interface KeySet extends PublicKeys {
  secretKey: string;
}

/**
 * The 32-byte secret fits `computeEphemeralSharedSecret`; the static variant accepts only a
 * 64-byte secret key.
 */
export interface EphemeralBoxKeyPair {
  publicKey: Uint8Array;
  secretKey: Uint8Array;
}

/** Makes the same keys from the same seed of `KEY_BYTES`. */
export function newKeys(seed: Uint8Array = randomBytes(KEY_BYTES)): KeySet {
  return hydrateKeys(encodeBase64(concatBytes(seed, ed25519.getPublicKey(seed))));
}

export function hydrateKeys(secretKey: string): KeySet {
  const bytes = decodeBase64(secretKey);
  // The public key is copied from the second half, not recomputed from the seed, so mismatched
  // halves go unnoticed here. A key that is not 64 bytes long throws in `withBoxSecret`.
  return {
    secretKey: encodeBase64(bytes),
    publicKey: encodeBase64(bytes.subarray(KEY_BYTES)),
    publicBoxKey: encodeBase64(withBoxSecret(bytes, scalarMultBase)),
  };
}

/** The box key that belongs to a signing key, or null for a text that is no such key. */
export function derivePublicBoxKey(publicKey: string): string | null {
  return resultOr(null, () => encodeBase64(ed25519.utils.toMontgomery(decodeBase64(publicKey))));
}

export function newEphemeralBoxKeyPair(): EphemeralBoxKeyPair {
  const secretKey = randomBytes(KEY_BYTES);
  return { publicKey: scalarMultBase(secretKey), secretKey };
}

/**
 * The result is raw curve output that `withBoxSecret` does not wipe; that is left to the caller.
 */
export function computeStaticSharedSecret(secretKey: string, publicBoxKey: string): Uint8Array {
  return withBoxSecret(decodeBase64(secretKey), (boxSecret) =>
    computeEphemeralSharedSecret(boxSecret, publicBoxKey),
  );
}

export function computeEphemeralSharedSecret(
  ephemeralSecret: Uint8Array,
  publicBoxKey: string,
): Uint8Array {
  return scalarMult(ephemeralSecret, decodeBase64(publicBoxKey));
}

/**
 * The default 32 bytes give 43 characters.
 */
export function newToken(byteCount = 32): string {
  return encodeBase64(randomBytes(byteCount));
}
