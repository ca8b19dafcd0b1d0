/*
 * Keeps chunks in a map from hash to bytes and the time of their last put. That time decides what
 * a delete may free, and the clock can be passed in to control it. Bytes are copied on the way in
 * and out, so callers can't change a stored chunk.
 */
import {
  assertStorableHash,
  CHUNK_LIST_PAGE,
  type ChunkEntry,
  type ChunkListOptions,
  type ChunkStore,
  type ChunkTotals,
} from './chunk-store';

export class MemoryChunkStore implements ChunkStore {
  readonly #now: () => number;
  readonly #chunksByHash = new Map<string, { bytes: Uint8Array; storedAt: number }>();

  constructor(now: () => number = () => Date.now()) {
    this.#now = now;
  }

  async has(hash: string): Promise<boolean> {
    return this.#chunksByHash.has(hash);
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    return this.#chunksByHash.get(hash)?.bytes.slice();
  }

  async put(hash: string, bytes: Uint8Array): Promise<void> {
    assertStorableHash(hash);
    // A known hash keeps its first bytes and only gets a new time, which shields a chunk in use
    // again from a delete with an earlier cutoff.
    const kept = this.#chunksByHash.get(hash)?.bytes ?? new Uint8Array(bytes);
    this.#chunksByHash.set(hash, { bytes: kept, storedAt: this.#now() });
  }

  async delete(hashes: readonly string[], storedBefore: number): Promise<number> {
    return this.deleteSync(hashes, storedBefore).count;
  }

  deleteSync(hashes: readonly string[], storedBefore: number): ChunkTotals {
    const freed = { count: 0, bytes: 0 };
    for (const hash of hashes) {
      const chunk = this.#chunksByHash.get(hash);
      // A chunk stored exactly at the cutoff stays.
      if (!chunk || chunk.storedAt >= storedBefore) continue;
      this.#chunksByHash.delete(hash);
      freed.count++;
      freed.bytes += chunk.bytes.length;
    }
    return freed;
  }

  /**
   * Passing the last hash of one page as `after` gives the next page.
   */
  async list({
    after = '',
    limit = CHUNK_LIST_PAGE,
  }: ChunkListOptions = {}): Promise<ChunkEntry[]> {
    return [...this.#chunksByHash]
      .filter(([hash]) => hash > after)
      .sort(([one], [other]) => (one < other ? -1 : 1))
      .slice(0, limit)
      .map(([hash, { bytes, storedAt }]) => ({ hash, size: bytes.length, storedAt }));
  }

  async stats(): Promise<ChunkTotals> {
    const chunks = [...this.#chunksByHash.values()];
    return {
      count: chunks.length,
      bytes: chunks.reduce((sum, { bytes }) => sum + bytes.length, 0),
    };
  }
}
