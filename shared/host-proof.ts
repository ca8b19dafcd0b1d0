import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { encodeBase64 } from '../sdk/crypto/base64url';
import { textToBytes } from '../sdk/crypto/utf8';

/** The path at which the host answers a challenge, by HTTP on its loopback port. The text follows it. */
export const HOST_PROOF_PATH = '/proof/';

/** Shows that a host knows the token, without telling it: another program may have taken its port. */
export function hostProof(token: string, challenge: string): string {
  return encodeBase64(hmac(sha256, textToBytes(token), textToBytes(`orvel host ${challenge}`)));
}
