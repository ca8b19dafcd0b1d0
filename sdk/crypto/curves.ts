import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { abytes } from '@noble/hashes/utils.js';
import { sha512 } from '../util/sha2';
import { getNativeCodecs } from './codecs';

export const KEY_BYTES = 32;
export const SIGNATURE_BYTES = 64;
/** The seed, followed by the public key. */
const SECRET_KEY_BYTES = 64;
const X25519_BASE_POINT = Uint8Array.from({ length: KEY_BYTES }, (_, index) => (index ? 0 : 9));

export function signDetached(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
  const seed = seedOf(secretKey);
  return getNativeCodecs()?.sign(message, secretKey) ?? ed25519.sign(message, seed);
}

export function verifyDetached(
  message: Uint8Array,
  signature: Uint8Array,
  publicKey: Uint8Array,
): boolean {
  abytes(signature, SIGNATURE_BYTES, 'signature');
  abytes(publicKey, KEY_BYTES, 'publicKey');
  return (
    getNativeCodecs()?.verify(message, signature, publicKey) ||
    // The library's default rule would accept an all-zero signature under an all-zero key.
    ed25519.verify(signature, message, publicKey, { zip215: false })
  );
}

/** The X25519 shared secret. Throws for a point of low order, whose result anybody knows. */
export function scalarMult(secret: Uint8Array, publicKey: Uint8Array): Uint8Array {
  return getNativeCodecs()?.x25519?.(secret, publicKey) ?? x25519.scalarMult(secret, publicKey);
}

export function scalarMultBase(secret: Uint8Array): Uint8Array {
  return getNativeCodecs()?.x25519?.(secret, X25519_BASE_POINT) ?? x25519.getPublicKey(secret);
}

/** Lends `use` the X25519 form of an Ed25519 secret key, and wipes it afterwards. */
export function withBoxSecret<Result>(
  secretKey: Uint8Array,
  use: (boxSecret: Uint8Array) => Result,
): Result {
  const digest = sha512(seedOf(secretKey));
  digest[0]! &= 0b1111_1000;
  digest[31] = (digest[31]! & 0b0111_1111) | 0b0100_0000;
  try {
    return use(digest.subarray(0, KEY_BYTES));
  } finally {
    digest.fill(0);
  }
}

function seedOf(secretKey: Uint8Array): Uint8Array {
  return abytes(secretKey, SECRET_KEY_BYTES, 'secretKey').subarray(0, KEY_BYTES);
}
