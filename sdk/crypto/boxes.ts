import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { u8, u32 } from '@noble/ciphers/utils.js';
import { errorMessage, resultOr } from '../util/errors';
import { randomBytes } from '../util/random-bytes';
import { fromJSONString, isObject, toJSONString } from '../util/serial-json';
import { decodeBase64, encodeBase64 } from './base64url';
import { KEY_BYTES } from './curves';
import { computeStaticSharedSecret, hydrateKeys } from './keys';
import { type TxDecodeOptions, txDecode, txEncode } from './payload';
import { bytesToText, textToBytes } from './utf8';

/** A value that only one identity can read, and that only one other can have written. */
export type DataBox = {
  contents: string;
  nonce: string;
  /** The sender's box key, not the signing key. */
  fromPublicKey: string;
};

const NONCE_BYTES = 24;
const SALSA_CONSTANT = u32(textToBytes('expand 32-byte k'));
const PREVIEW_LENGTH = 24;
const SECRET_BOX_TEXT = /^[\w+/=-]+~[\w+/-]{32}$/;

export function boxDataWithKeys(
  value: unknown,
  toPublicBoxKey: string,
  fromSecretKey: string,
): DataBox {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = xsalsa20poly1305(agreeOnKey(fromSecretKey, toPublicBoxKey), nonce);
  return {
    contents: encodeBase64(cipher.encrypt(txEncode(value))),
    nonce: encodeBase64(nonce),
    fromPublicKey: hydrateKeys(fromSecretKey).publicBoxKey,
  };
}

/** Opens a box within the bounds for strangers, unless told otherwise: anybody can box a value for us. */
export function openBoxWithSecretKey<Value = unknown>(
  box: DataBox,
  secretKey: string,
  options: TxDecodeOptions = { sender: 'stranger' },
): Value {
  const plain = open(box.contents, box.nonce, agreeOnKey(secretKey, box.fromPublicKey));
  if (!plain) throw new Error('Message was null or verification failed');
  return txDecode(plain, options);
}

/** Whether the key's holder can open the box. */
export function isBoxedFor(
  secretKey: string,
  { contents, nonce, fromPublicKey }: DataBox,
): boolean {
  return open(contents, nonce, agreeOnKey(secretKey, fromPublicKey)) !== undefined;
}

export function isBoxedData(value: unknown): value is DataBox {
  return (
    isObject(value) &&
    typeof value.contents === 'string' &&
    typeof value.nonce === 'string' &&
    typeof value.fromPublicKey === 'string'
  );
}

/** "<ciphertext>~<nonce>", under a 32-byte key or the seed half of a secret key. */
export function encryptData(value: unknown, key: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = xsalsa20poly1305(decodeBase64(key).subarray(0, KEY_BYTES), nonce);
  const ciphertext = cipher.encrypt(textToBytes(toJSONString(value)));
  return `${encodeBase64(ciphertext)}~${encodeBase64(nonce)}`;
}

export function decryptData<Value = unknown>(text: string, key: string): Value {
  return fromJSONString(decryptString(text, key));
}

function decryptString(text: string, key: string): string {
  try {
    const [ciphertext = '', nonce = ''] = text.split('~');
    const plain = open(ciphertext, nonce, decodeBase64(key).subarray(0, KEY_BYTES));
    if (!plain) throw new Error('secretbox.open returned null (wrong key or corrupted ciphertext)');
    return bytesToText(plain);
  } catch (error) {
    throw new Error(describeDecryptFailure(text, error));
  }
}

function describeDecryptFailure(stored: unknown, error: unknown): string {
  const looksEncrypted = typeof stored === 'string' && stored.includes('~');
  const reason = looksEncrypted
    ? 'base64 decode or secretbox failed'
    : "value does not look encrypted (missing '~' separator — was it saved without encryption?)";
  // A value that was never encrypted is the secret itself, and a password may well hold a "~".
  const preview =
    looksEncrypted && SECRET_BOX_TEXT.test(stored) ? stored.slice(0, PREVIEW_LENGTH) : '';
  return `decryptString failed: ${reason}. Preview: "${preview}…" | Original error: ${errorMessage(error)}`;
}

/** NaCl's box key: the shared point is not uniformly random, so it goes through HSalsa20. */
function agreeOnKey(secretKey: string, publicBoxKey: string): Uint8Array {
  const shared = computeStaticSharedSecret(secretKey, publicBoxKey);
  const key = new Uint32Array(KEY_BYTES / 4);
  hsalsa(SALSA_CONSTANT, u32(shared), new Uint32Array(4), key);
  shared.fill(0);
  return u8(key);
}

function open(ciphertext: string, nonce: string, key: Uint8Array): Uint8Array | undefined {
  const sealed = decodeBase64(ciphertext);
  const cipher = xsalsa20poly1305(key, decodeBase64(nonce));
  return resultOr(undefined, () => cipher.decrypt(sealed));
}
