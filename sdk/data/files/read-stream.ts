/*
 * Turns a file's chunk list into a stream of bytes with a movable position. Reads and moves queue
 * up, so they can share one place and one map of pending loads without locks. A move drops the
 * pending loads and starts new ones at its target, and a read copies out of the loads in order,
 * then starts those that follow. The chunk list is checked against the file hash once, and each
 * chunk against its own hash, unless verification is skipped.
 */
import { hashBytesAside } from '../../crypto/hashes';
import { KeyedQueue } from '../../util/keyed-queue';
import { type ChunkReader, userChunkReader } from './file-chunks';
import { fileHashOf } from './file-hash';
import type { FileRow } from './file-row';
import { FILE_CHUNK_SIZE } from './limits';

/** Reads a file a chunk at a time, from this device or from others. Calls run in their order. */
export class FileReadStream {
  readonly #file: FileRow;
  readonly #readAhead: number;
  readonly #skipVerification: boolean;
  readonly #readChunk: ChunkReader;
  readonly #calls = new KeyedQueue<this>();
  /**
   * Holds chunks that are loading or loaded but not yet used up. An entry goes once its chunk is
   * read to the end, so memory stays near the read-ahead window.
   */
  readonly #loadsByIndex = new Map<number, Promise<Uint8Array>>();
  #checkedHashes: readonly string[] | undefined;
  #place: Place = { position: 0, index: 0, offset: 0 };
  #wasMovedPastList = false;
  /** No chunk from this index on is loaded ahead. */
  #loadEnd = Number.POSITIVE_INFINITY;

  constructor(
    file: FileRow,
    readAhead = 2,
    skipVerification = false,
    readChunk: ChunkReader = userChunkReader(),
  ) {
    this.#file = copyRow(file);
    this.#readAhead = readAhead;
    this.#skipVerification = skipVerification;
    this.#readChunk = readChunk;
  }

  /** Reads on. Answers nothing at the end of the file. A read that fails moves nothing, and can be tried again. */
  read(length = FILE_CHUNK_SIZE): Promise<Uint8Array | undefined> {
    return this.#calls.run(this, () => {
      // Checked even at the end, so that an empty file with a wrong hash fails instead of reading
      // as finished.
      this.#chunkHashes();
      return this.isEOF() ? undefined : this.#take(length);
    });
  }

  seek(position: number): Promise<void> {
    return this.#calls.run(this, () => this.#moveTo(position));
  }

  /** Up to `length` bytes from a position, loading no chunk that they do not lie in. */
  readRange(position: number, length: number): Promise<Uint8Array> {
    return this.#calls.run(this, async () => {
      // For 10 bytes from 1,048,570 this gives 2, so chunks 0 and 1 may load and no others. It is
      // set before the move, which already starts loading.
      this.#loadEnd = length > 0 ? Math.ceil((position + length) / FILE_CHUNK_SIZE) : 0;
      try {
        this.#moveTo(position);
        return await this.#take(length);
      } finally {
        this.#loadEnd = Number.POSITIVE_INFINITY;
      }
    });
  }

  /** Reads the whole file. Answers nothing when a chunk is missing or damaged. */
  readAll(): Promise<Uint8Array | undefined> {
    return this.#calls.run(this, async () => {
      try {
        this.#moveTo(0);
        return await this.#take(this.#file.fileSize);
      } catch (error) {
        // Only chunk failures become an empty answer. A broken row or an index out of bounds still
        // throws.
        if (error instanceof UnusableChunkError) return undefined;
        throw error;
      }
    });
  }

  getMetadata(): FileRow {
    return copyRow(this.#file);
  }

  getPosition(): number {
    return this.#place.position;
  }

  getFileSize(): number {
    return this.#file.fileSize;
  }

  isEOF(): boolean {
    return this.#wasMovedPastList || this.getBytesRemaining() <= 0;
  }

  getBytesRemaining(): number {
    return this.#file.fileSize - this.#place.position;
  }

  #moveTo(position: number): void {
    if (position < 0) throw new Error('Seek position cannot be negative');
    if (position > this.#file.fileSize) throw new Error('Seek position beyond file size');
    if (!Number.isInteger(position)) throw new Error('Seek position must be a whole number');
    const index = Math.floor(position / FILE_CHUNK_SIZE);
    // At the end of a 2 MiB file the index is 2 with two chunks listed, so there is nothing to
    // load. A list too short for the file size also counts as the end here.
    this.#wasMovedPastList = index >= this.#chunkHashes().length;
    this.#place = { position, index, offset: position % FILE_CHUNK_SIZE };
    this.#loadsByIndex.clear();
    if (!this.isEOF()) this.#loadAhead(index);
  }

  async #take(length: number): Promise<Uint8Array> {
    const bytes = new Uint8Array(Math.min(length, this.getBytesRemaining()));
    // Works on local copies, so a failure halfway leaves the place as it was. Chunks already used
    // up are then loaded again on the next try.
    let { index, offset } = this.#place;
    for (let filled = 0; filled < bytes.length; ) {
      const chunk = await this.#chunkAt(index);
      const piece = chunk.subarray(offset, offset + bytes.length - filled);
      bytes.set(piece, filled);
      filled += piece.length;
      offset += piece.length;
      // Bytes left in the chunk mean that the read is full, so the loop ends with the offset
      // inside this chunk.
      if (offset < chunk.length) continue;
      this.#loadsByIndex.delete(index++);
      offset = 0;
    }
    this.#place = { position: this.#place.position + bytes.length, index, offset };
    if (!this.isEOF()) this.#loadAhead(index);
    return bytes;
  }

  async #chunkAt(index: number): Promise<Uint8Array> {
    this.#loadAhead(index);
    const load = this.#loadsByIndex.get(index);
    // There is no load when the index lies past the chunk list, as when the chunks hold fewer
    // bytes than the file size claims.
    if (load === undefined) throw new Error(`Chunk index ${index} out of bounds`);
    try {
      return await load;
    } catch (error) {
      // The later ones have likely failed too, and a device that has them may connect any moment.
      this.#loadsByIndex.clear();
      throw error;
    }
  }

  #loadAhead(first: number): void {
    const hashes = this.#chunkHashes();
    // At least one chunk is loaded even with a read-ahead of 0, or the one being read would never
    // arrive. With a read-ahead of 2 and four chunks, starting at 3 loads just the last.
    const end = Math.min(first + Math.max(this.#readAhead, 1), hashes.length, this.#loadEnd);
    for (let index = first; index < end; index++) {
      if (this.#loadsByIndex.has(index)) continue;
      const load = this.#load(hashes[index]!);
      load.catch(() => {}); // surfaces when its chunk is read, which may be never
      this.#loadsByIndex.set(index, load);
    }
  }

  async #load(hash: string): Promise<Uint8Array> {
    const chunk = await this.#readChunk(hash);
    if (!chunk) {
      const { name } = this.#file;
      throw new UnusableChunkError(
        `No connected device has all of "${name}" (missing chunk ${hash}). Connect one that has opened it`,
      );
    }
    const actual = this.#skipVerification ? hash : await hashBytesAside(chunk);
    if (actual === hash) return chunk;
    throw new UnusableChunkError(`Chunk integrity check failed: expected ${hash}, got ${actual}`);
  }

  #chunkHashes(): readonly string[] {
    if (this.#checkedHashes) return this.#checkedHashes;
    const { fileId, fileSize, fileHash, chunkHashes = [] } = this.#file;
    if (chunkHashes.length === 0 && fileSize > 0)
      throw new Error(`File ${fileId} has no chunk list`);
    // When verification is skipped the hash is compared with itself and passes, but a missing list
    // has already failed above.
    const computed = this.#skipVerification ? fileHash : fileHashOf(chunkHashes);
    if (computed !== fileHash) {
      throw new Error(
        `File integrity check failed for ${fileId}: chunk hashes produce ${computed}, expected ${fileHash}`,
      );
    }
    this.#checkedHashes = chunkHashes;
    return chunkHashes;
  }
}

interface Place {
  readonly position: number;
  /** The place of the chunk that holds the position. */
  readonly index: number;
  readonly offset: number;
}

/**
 * Sets a missing or damaged chunk apart from other errors, which `readAll` relies on.
 */
class UnusableChunkError extends Error {}

/**
 * The list is copied too, so changes a caller makes to its row don't reach the stream, nor the
 * other way round.
 */
function copyRow(file: FileRow): FileRow {
  return { ...file, ...(file.chunkHashes && { chunkHashes: [...file.chunkHashes] }) };
}
