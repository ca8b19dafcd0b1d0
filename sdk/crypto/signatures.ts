import { concatBytes } from '@noble/hashes/utils.js';
import { BoundedMap } from '../util/bounded-map';
import { resultOr } from '../util/errors';
import { isObject, toJSONKeepingTexts } from '../util/serial-json';
import { decodeBase64, encodeBase64 } from './base64url';
import { canonicalJSONString } from './canonical-json';
import { KEY_BYTES, SIGNATURE_BYTES, signDetached, verifyDetached } from './curves';
import { hashValue } from './hashes';
import { bytesToText, textToBytes } from './utf8';

export interface SignedObject<Contents = unknown> {
  contents: Contents;
  signature: string;
  publicKey: string;
}

/** Any row. Its `signature` member, if it has one, reads "<public key>:<signature>". */
export type Signable = object & { readonly signature?: unknown };

// Authority and write checks ask about the same rows again and again.
const verdictsByHash = new BoundedMap<string, boolean>(10_000);

export function signObjectWithSecretKey<Contents>(
  contents: Contents,
  secretKey: string,
): SignedObject<Contents> {
  const keyBytes = decodeBase64(secretKey);
  // The markers stand in for the contents only until `openSignedObject` takes them away again.
  const signed = contents ?? (emptyToMarker(contents) as Contents);
  return {
    contents: signed,
    signature: encodeBase64(signDetached(textToBytes(canonicalJSONString(signed)), keyBytes)),
    publicKey: encodeBase64(keyBytes.subarray(KEY_BYTES)),
  };
}

/** Proves that `publicKey` signed the contents. Whose key that is, the caller must still judge. */
export function openSignedObject<Contents>(signed: SignedObject<Contents>): Contents {
  if (!isCovered(signed, verifyText)) throw new Error('Signature verification failed');
  return markerToEmpty(signed.contents) as Contents;
}

export function addSignatureToObject<Row extends Signable>(
  object: Row,
  secretKey: string,
): Row & { signature: string } {
  const { publicKey, signature } = signObjectWithSecretKey(withoutSignature(object), secretKey);
  return { ...object, signature: `${publicKey}:${signature}` };
}

export function verifyObjectSignature(object: Signable): void {
  openSignedObject(inlineToSignedObject(object));
}

export function isObjectSignatureValid(object: Signable): boolean {
  return hasValidSignature(object, verifyText);
}

/** The signer's public key when the object's signature holds. Verdicts are remembered. */
export function signedByKey(object: Signable): string | undefined {
  const publicKey = getPublicKeyFromObjectSignature(object);
  return publicKey && hasValidSignature(object, verifyTextOnce) ? publicKey : undefined;
}

/** The key that the object claims to be signed by. Nothing is verified. */
export function getPublicKeyFromObjectSignature({ signature }: Signable): string | undefined {
  const parts = typeof signature === 'string' ? signature.split(':') : [];
  return (parts.length === 2 && parts[0]) || undefined;
}

export function signMessageWithSecretKey(message: string, secretKey: string): string {
  const bytes = textToBytes(message);
  return encodeBase64(concatBytes(signDetached(bytes, decodeBase64(secretKey)), bytes));
}

export function openMessageWithPublicKey(signedMessage: string, publicKey: string): string {
  const bytes = decodeBase64(signedMessage);
  const signature = bytes.subarray(0, SIGNATURE_BYTES);
  const message = bytes.subarray(SIGNATURE_BYTES);
  if (
    signature.length < SIGNATURE_BYTES ||
    !verifyDetached(message, signature, decodeBase64(publicKey))
  ) {
    throw new Error('Failed to open message');
  }
  return bytesToText(message);
}

type Verify = (text: string, signed: SignedObject) => boolean;

function hasValidSignature(object: Signable, verify: Verify): boolean {
  return resultOr(false, () => isCovered(inlineToSignedObject(object), verify));
}

function isCovered(signed: SignedObject, verify: Verify): boolean {
  const canonical = canonicalJSONString(signed.contents);
  if (verify(canonical, signed)) return true;
  // Stores still hold signatures that were made over the members in their own order.
  const inOwnOrder = JSON.stringify(toJSONKeepingTexts(signed.contents));
  return inOwnOrder !== canonical && verify(inOwnOrder, signed);
}

function verifyText(text: string, { signature, publicKey }: SignedObject): boolean {
  return verifyDetached(textToBytes(text), decodeBase64(signature), decodeBase64(publicKey));
}

// Remembers the verdict by the very text that was checked, so that a reordered copy can't spoil that on a true row.
function verifyTextOnce(text: string, signed: SignedObject): boolean {
  const hash = hashValue(`${signed.publicKey}:${signed.signature}:${text}`);
  return verdictsByHash.getOrMake(hash, () => verifyText(text, signed));
}

function inlineToSignedObject(object: Signable): SignedObject {
  if (!object.signature) throw new Error('Object has no signature to verify');
  const [publicKey = '', signature = ''] = String(object.signature).split(':');
  return { contents: withoutSignature(object), signature, publicKey };
}

function withoutSignature({ signature: _signature, ...contents }: Signable): object {
  return contents;
}

function emptyToMarker(empty: unknown): object {
  return empty === null ? { __isNull: true } : { __isUndefined: true };
}

function markerToEmpty(contents: unknown): unknown {
  if (!isObject(contents) || !(contents.__isUndefined || contents.__isNull)) return contents;
  if (Object.keys(contents).length !== 1) return contents;
  return contents.__isNull ? null : undefined;
}
