import { ed25519 } from '@noble/curves/ed25519.js';
import { equalBytes } from '@noble/curves/utils.js';
import { resultOr } from '../util/errors';
import { decodeBase64 } from './base64url';
import { KEY_BYTES } from './curves';

/** Refuses a text that is not a seed followed by that seed's public key. The failures tell nothing of it. */
export function assertWholeSecretKey(secretKey: string): void {
  const bytes = resultOr(undefined, () => decodeBase64(secretKey));
  if (bytes?.length !== 2 * KEY_BYTES) {
    throw new Error(`The secret key must be ${2 * KEY_BYTES} bytes in base64`);
  }
  if (!equalBytes(ed25519.getPublicKey(bytes.subarray(0, KEY_BYTES)), bytes.subarray(KEY_BYTES))) {
    throw new Error("The secret key's public half does not fit it");
  }
}
