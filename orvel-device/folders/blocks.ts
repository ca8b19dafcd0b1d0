// A block ends where a rolling hash of the last 32 bytes falls below a threshold. The cuts thus
// follow the contents, not the offsets: an insertion changes the block it falls in, and the rest
// of the file keeps its blocks. Devices share blocks only if they cut alike, so neither the table
// nor the threshold may ever change.
import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import {
  LOCAL_FOLDERS_CHUNK_AVG,
  LOCAL_FOLDERS_CHUNK_MAX,
  LOCAL_FOLDERS_CHUNK_MIN,
} from '../../sdk/contracts/system/local-folders';
import type { LocalFolderBlock } from '../../sdk/data/packages/local-folders';

const WINDOW_BYTES = 32;
const CUT_THRESHOLD = Math.floor(2 ** 32 / (LOCAL_FOLDERS_CHUNK_AVG - LOCAL_FOLDERS_CHUNK_MIN));
const GEAR = Int32Array.from({ length: 256 }, (_, byte) =>
  createHash('sha256').update(`orvel-block-gear/${byte}`).digest().readInt32BE(),
);

/** Cuts files into blocks, one file at a time and in the same memory whatever their size. */
export class BlockCutter {
  readonly #buffer = Buffer.allocUnsafeSlow(2 * LOCAL_FOLDERS_CHUNK_MAX);

  /** Cuts the file into blocks. Other work has its turn at every read. */
  async cut(file: FileHandle, signal: AbortSignal): Promise<LocalFolderBlock[]> {
    const buffer = this.#buffer;
    const blocks: LocalFolderBlock[] = [];
    let position = 0;
    let filled = 0;
    for (let isAtEnd = false; !isAtEnd; ) {
      signal.throwIfAborted();
      const { bytesRead } = await file.read(buffer, filled, buffer.length - filled, position);
      position += bytesRead;
      filled += bytesRead;
      isAtEnd = bytesRead === 0;
      let start = 0;
      while (filled - start >= (isAtEnd ? 1 : LOCAL_FOLDERS_CHUNK_MAX)) {
        const end = findCut(buffer, start, Math.min(filled, start + LOCAL_FOLDERS_CHUNK_MAX));
        blocks.push({ hash: blockHashOf(buffer.subarray(start, end)), size: end - start });
        start = end;
      }
      buffer.copyWithin(0, start, filled);
      filled -= start;
    }
    return blocks;
  }
}

export function blockHashOf(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

export function isBlock(bytes: unknown, { hash, size }: LocalFolderBlock): bytes is Uint8Array {
  return bytes instanceof Uint8Array && bytes.length === size && blockHashOf(bytes) === hash;
}

export const BLOCK_HASH = /^[0-9a-f]{64}$/;

function findCut(bytes: Uint8Array, start: number, limit: number): number {
  const earliest = start + LOCAL_FOLDERS_CHUNK_MIN;
  if (earliest >= limit) return limit;
  const gear = GEAR;
  const threshold = CUT_THRESHOLD;
  let hash = 0;
  let index = earliest - WINDOW_BYTES;
  for (; index < earliest; index++) hash = ((hash << 1) + gear[bytes[index]!]!) | 0;
  for (; index < limit; index++) {
    if (hash >>> 0 < threshold) return index;
    hash = ((hash << 1) + gear[bytes[index]!]!) | 0;
  }
  return limit;
}
