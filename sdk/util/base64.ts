import { HostBuffer } from './buffer';

// `String.fromCharCode` takes its bytes as arguments, and the stack holds only so many.
const BYTES_PER_CALL = 0x2000;

// Newer browsers have these, and are many times faster with them than with `btoa` and `atob`.
type Base64Bytes = Uint8Array & { toBase64?(): string };
const Bytes: Uint8ArrayConstructor & { fromBase64?(text: string): Uint8Array<ArrayBuffer> } =
  Uint8Array;

/** Standard base64 with padding. */
export function bytesToBase64(bytes: Base64Bytes): string {
  if (HostBuffer) {
    return HostBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  }
  if (bytes.toBase64) return bytes.toBase64();
  let binary = '';
  for (let start = 0; start < bytes.length; start += BYTES_PER_CALL) {
    binary += String.fromCharCode(...bytes.subarray(start, start + BYTES_PER_CALL));
  }
  return btoa(binary);
}

/** Reads either alphabet and skips what belongs to neither, alike in the host and the window. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  // Copied, since a small `Buffer` is a view of a pool that holds other callers' bytes.
  if (HostBuffer) return new Uint8Array(HostBuffer.from(text, 'base64'));
  try {
    return Bytes.fromBase64?.(text) ?? readLeniently(text);
  } catch {
    return readLeniently(text); // not purely of the standard alphabet
  }
}

function readLeniently(text: string): Uint8Array<ArrayBuffer> {
  const digits = text
    .replace(/=.*|[^A-Za-z0-9+/_-]/gs, '')
    .replaceAll('-', '+')
    .replaceAll('_', '/');
  const binary = atob(digits.length % 4 === 1 ? digits.slice(0, -1) : digits);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < bytes.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}
