import { sha256 } from '../util/sha2';
import { stableStringify } from '../util/stable-stringify';
import { encodeBase64 } from './base64url';

/** Fewer are hashed sooner than handed over. */
const LEAST_BYTES_ASIDE = 64 * 1024;

export function hashValue(text: string): string {
  return encodeBase64(sha256(text));
}

export function hashBytes(bytes: Uint8Array): string {
  return encodeBase64(sha256(bytes));
}

/** `hashBytes`, on another thread where that pays: this one can go on meanwhile. */
export async function hashBytesAside(bytes: Uint8Array): Promise<string> {
  const { buffer, byteOffset, length } = bytes;
  const isPrivate = buffer instanceof ArrayBuffer; // the platform refuses to hash shared memory
  if (length < LEAST_BYTES_ASIDE || !isPrivate) return hashBytes(bytes);
  const view = new Uint8Array(buffer, byteOffset, length);
  return encodeBase64(new Uint8Array(await crypto.subtle.digest('SHA-256', view)));
}

export function hashObject(value: unknown): string {
  return hashValue(stableStringify(value));
}
