import { base64ToBytes, bytesToBase64 } from '../util/base64';
import { HostBuffer } from '../util/buffer';

const PADDED_BASE64 = /^[A-Za-z0-9+/_-]*={0,2}$/;

/** Base64url without padding: the text form of every key, signature, hash and ciphertext. */
export function encodeBase64(bytes: Uint8Array): string {
  if (HostBuffer) {
    return HostBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64url');
  }
  return bytesToBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
}

/** Reads either alphabet, with or without padding, and refuses anything else. */
export function decodeBase64(text: string): Uint8Array<ArrayBuffer> {
  if (typeof text !== 'string') {
    throw new TypeError(`decodeBase64 expected a string but received ${typeof text}`);
  }
  const padded = text.padEnd(Math.ceil(text.length / 4) * 4, '=');
  if (!PADDED_BASE64.test(padded)) throw new TypeError('invalid encoding');
  return base64ToBytes(padded);
}
