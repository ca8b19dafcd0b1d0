import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hash,
  type KeyObject,
  sign,
  verify,
} from 'node:crypto';
import { gunzipSync, gzipSync } from 'node:zlib';
import { ed25519 } from '@noble/curves/ed25519.js';
import { encodeBase64 } from '../../sdk/crypto/base64url';
import { installNativeCodecs } from '../../sdk/crypto/codecs';
import { KEY_BYTES } from '../../sdk/crypto/curves';
import { PayloadTooLargeError } from '../../sdk/crypto/message-pack';
import { installNativeAead } from '../../sdk/device-links/wire/aead';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { bufferToBytes } from '../../sdk/util/buffer';
import { errorMessage, resultOr } from '../../sdk/util/errors';
import { installNativeHashes } from '../../sdk/util/sha2';
import { hostAead } from './aead';

// Importing a key costs more than using it, and the same few keys sign nearly everything.
const signingKeysBySeed = new BoundedMap<string, KeyObject>(64);
const verifyingKeysByText = new BoundedMap<string, KeyObject | null>(4096);

/** Moves signatures, key agreement, hashes and gzip out of the interpreter. Safe to repeat. */
export function installHostCodecs(): void {
  installNativeHashes({
    sha256: (data) => digest('sha256', data),
    sha512: (data) => digest('sha512', data),
  });
  installNativeAead(hostAead);
  installNativeCodecs({
    gzip: (bytes, level) => gzipSync(bytes, { level }),
    gunzip,
    sign: signEd25519,
    verify: verifyEd25519,
    x25519,
  });
}

function gunzip(bytes: Uint8Array, maxBytes: number): Uint8Array {
  try {
    return gunzipSync(bytes, { maxOutputLength: maxBytes });
  } catch (error) {
    const isTooLarge = (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE';
    throw isTooLarge ? new PayloadTooLargeError(errorMessage(error)) : error;
  }
}

function digest(algorithm: string, data: Uint8Array | string): Uint8Array {
  return bufferToBytes(hash(algorithm, data, 'buffer'));
}

function signEd25519(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
  const seed = encodeBase64(secretKey.subarray(0, KEY_BYTES));
  const key = signingKeysBySeed.getOrMake(seed, () => importSecret('Ed25519', seed));
  return bufferToBytes(sign(null, message, key));
}

function verifyEd25519(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  const key = verifyingKeysByText.getOrMake(encodeBase64(publicKey), (text) =>
    isSoundPublicKey(publicKey) ? importPublic('Ed25519', text) : null,
  );
  return key !== null && verify(null, message, key, signature);
}

/** Node takes keys of small order, for which anybody can sign. The window's library does not. */
function isSoundPublicKey(publicKey: Uint8Array): boolean {
  return resultOr(false, () => !ed25519.Point.fromBytes(publicKey, false).isSmallOrder());
}

function x25519(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array | undefined {
  try {
    return bufferToBytes(
      diffieHellman({
        privateKey: importSecret('X25519', encodeBase64(secretKey)),
        publicKey: importPublic('X25519', encodeBase64(publicKey)),
      }),
    );
  } catch {
    return undefined; // a wrong size or a point of low order: the library says which
  }
}

type Curve = 'Ed25519' | 'X25519';

// Keys are imported as JWK, which Node reads many times faster than DER. It wants an `x`, but derives it from `d`.
function importSecret(curve: Curve, secret: string): KeyObject {
  return createPrivateKey({ format: 'jwk', key: { kty: 'OKP', crv: curve, d: secret, x: '' } });
}

function importPublic(curve: Curve, publicKey: string): KeyObject {
  return createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: curve, x: publicKey } });
}
