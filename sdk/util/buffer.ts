import { platform } from './platform';

// The host has `Buffer`; the window and the sandbox have plain byte arrays only.
export const HostBuffer = platform.Buffer;

export function isBuffer(value: unknown): value is Uint8Array {
  return HostBuffer?.isBuffer(value) ?? false;
}

/** The same memory as a `Buffer`, where the platform has that kind. */
export function bytesToBuffer(bytes: Uint8Array): Uint8Array {
  return HostBuffer?.from(bytes.buffer, bytes.byteOffset, bytes.byteLength) ?? bytes;
}

/** The same memory as a plain byte array. The two kinds are told apart on the wire. */
export function bufferToBytes(buffer: Uint8Array): Uint8Array {
  return new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength);
}
