/*
 * Derives a file's hash from its content: the bytes are cut into chunks, each chunk is hashed, and
 * the JSON list of those hashes is hashed again, so the order of the chunks counts.
 */
import { hashBytes, hashValue } from '../../crypto/hashes';
import { FILE_CHUNK_SIZE } from './limits';

/** A text stands for its UTF-8 bytes. */
export type FileData = Uint8Array | string;

export function fileHashOf(chunkHashes: readonly string[]): string {
  return hashValue(JSON.stringify(chunkHashes));
}

export function computeFileHash(data: FileData): string {
  return fileHashOf(cutIntoChunks(fileDataToBytes(data)).map(hashBytes));
}

export function isChunkHash(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{43}$/.test(value);
}

export function fileDataToBytes(data: FileData): Uint8Array {
  return typeof data === 'string' ? new TextEncoder().encode(data) : data;
}

/** Views of the same memory. */
export function cutIntoChunks(bytes: Uint8Array): Uint8Array[] {
  // Empty data gives no chunks, so its file hash is that of an empty list. The last chunk may be
  // shorter, as subarray stops at the end.
  return Array.from({ length: Math.ceil(bytes.length / FILE_CHUNK_SIZE) }, (_, index) =>
    bytes.subarray(index * FILE_CHUNK_SIZE, (index + 1) * FILE_CHUNK_SIZE),
  );
}
