export const CHUNK_LIST_PAGE = 1000;

export interface ChunkEntry {
  hash: string;
  size: number;
  storedAt: number;
}

export interface ChunkTotals {
  count: number;
  bytes: number;
}

export interface ChunkListOptions {
  after?: string;
  limit?: number;
}

/**
 * The chunks that this device has for one store, of all those it keeps. Whoever knows the hash of a
 * chunk can list it in a store of theirs, and must not get another store's bytes by that.
 */
export interface StoreChunks extends Pick<ChunkStore, 'has' | 'get' | 'put'> {
  /** Notes that the chunks of a written file row belong to the store; of a copied row, once the source has them. */
  claim(hashes: readonly string[], copiedFromStoreId?: string): Promise<void>;
}

/** A file whose row is still to come. The chunks that it alone has brought go when it never does. */
export interface UnfinishedFile extends Pick<ChunkStore, 'put'> {
  end(isSaved: boolean): Promise<void>;
}

/** The contents of all files on this device, each chunk once, under the hash of its bytes. */
export interface ChunkStore {
  has(hash: string): Promise<boolean>;
  get(hash: string): Promise<Uint8Array | undefined>;
  /** Stores a copy, or keeps the bytes it has; either way the chunk counts as stored now. */
  put(hash: string, bytes: Uint8Array): Promise<void>;
  /** Deletes those of the chunks that were stored before the time, and answers how many. */
  delete(hashes: readonly string[], storedBefore: number): Promise<number>;
  /** Deletes at once, so that nothing can happen between the caller's decision and the delete. */
  deleteSync(hashes: readonly string[], storedBefore: number): ChunkTotals;
  /** A page of the chunks, in the order of their hashes. */
  list(options?: ChunkListOptions): Promise<ChunkEntry[]>;
  stats(): Promise<ChunkTotals>;
  /** Begins to save a file. Absent where nothing outlives the process. */
  startFile?(): UnfinishedFile;
  /** Absent where nobody else is served. */
  ofStore?(storeId: string): StoreChunks;
}

/** Whether a text can be a chunk's hash. Rows from peers may hold any text, and a store may make a path of it. */
export function isStorableHash(hash: string): boolean {
  return /^[\w-]+$/.test(hash);
}

export function assertStorableHash(hash: string): void {
  if (!isStorableHash(hash)) throw new Error(`Not a chunk hash: ${hash}`);
}
