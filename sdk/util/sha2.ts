/*
 * Hashes bytes or text with SHA-256 and SHA-512, by the host's installed digests when the process
 * slot holds them and by the portable library otherwise.
 */
import { sha256 as portableSha256, sha512 as portableSha512 } from '@noble/hashes/sha2.js';
import { processSlot } from './process-slot';

/** A text stands for its UTF-8 bytes. */
export interface NativeHashes {
  sha256(data: Uint8Array | string): Uint8Array;
  sha512(data: Uint8Array | string): Uint8Array;
}

const nativeHashes = processSlot<NativeHashes>('@orvel-app/orvel-sdk/native-hashes');
const encoder = new TextEncoder();

export function sha256(data: Uint8Array | string): Uint8Array {
  // Native digests receive a text as it came and must encode it as UTF-8 themselves; `toBytes`
  // serves the portable path.
  return nativeHashes.get()?.sha256(data) ?? portableSha256(toBytes(data));
}

export function sha512(data: Uint8Array | string): Uint8Array {
  return nativeHashes.get()?.sha512(data) ?? portableSha512(toBytes(data));
}

/** Takes the host's own digests, which are ten times as fast. */
export function installNativeHashes(hashes: NativeHashes): void {
  nativeHashes.set(hashes);
}

function toBytes(data: Uint8Array | string): Uint8Array {
  return typeof data === 'string' ? encoder.encode(data) : data;
}
