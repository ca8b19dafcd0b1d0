import { sha256 } from '../util/sha2';
import { stableStringify } from '../util/stable-stringify';
import { encodeBase64 } from './base64url';

export function hashValue(text: string): string {
  return encodeBase64(sha256(text));
}

export function hashBytes(bytes: Uint8Array): string {
  return encodeBase64(sha256(bytes));
}

export function hashObject(value: unknown): string {
  return hashValue(stableStringify(value));
}
