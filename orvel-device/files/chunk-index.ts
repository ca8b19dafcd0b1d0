/*
 * Keeps one in-memory map per store, from chunk hash to the ids of the files that list it. The
 * first question about a store starts a read of its file rows page by page, and the answer waits
 * for that read. Change events then update the maps that exist, through the same two helpers that
 * work on the hash lists.
 */
import type { UserContext } from '../../sdk/context/user-context';
import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import type { Subscription } from '../../sdk/events/events';
import { type StoreSources, storeDatabase } from './local-stores';
import { filePages } from './row-pages';

interface StoreIndex {
  readonly fileIdsByHash: Map<string, string[]>;
  readonly filled: Promise<void>;
}

/** Tells which stores have a file with a chunk, without a search of all file rows for each. */
export class ChunkIndex {
  readonly #sources: StoreSources;
  readonly #indexesByStoreId = new Map<string, StoreIndex>();
  readonly #subscription: Subscription;

  constructor(sources: StoreSources) {
    this.#sources = sources;
    this.#subscription = this.#follow(sources.userContext);
  }

  /** A store is read when it is first asked about, and followed from then on. */
  async isListedIn(storeId: string, hash: string): Promise<boolean> {
    const index = this.#indexesByStoreId.get(storeId) ?? this.#build(storeId);
    await index.filled;
    return index.fileIdsByHash.has(hash);
  }

  /** After rows were changed past the tables. */
  forget(): void {
    this.#indexesByStoreId.clear();
  }

  dispose(): void {
    this.#subscription.unsubscribe();
    this.forget();
  }

  #follow(userContext: UserContext): Subscription {
    return userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
      filesTableName,
      ({ dataContextId, data: { op, dataObject } }) => {
        const index = this.#indexesByStoreId.get(dataContextId);
        // A store without an index is skipped, since its rows are read in full once somebody asks.
        if (index) (op === 'delete' ? removeFile : addFile)(index.fileIdsByHash, dataObject);
      },
    );
  }

  #build(storeId: string): StoreIndex {
    const fileIdsByHash = new Map<string, string[]>();
    const fill = async () => {
      for await (const page of filePages(storeDatabase(this.#sources, storeId))) {
        for (const file of page) addFile(fileIdsByHash, file);
      }
    };
    const index = { fileIdsByHash, filled: fill() };
    // A failed read still rejects for those who wait on it, but the next question starts a new
    // one.
    index.filled.catch(() => this.#indexesByStoreId.delete(storeId));
    // Set before any page has arrived, so that questions meanwhile share this read and changes
    // reach the same map.
    this.#indexesByStoreId.set(storeId, index);
    return index;
  }
}

function addFile(
  fileIdsByHash: Map<string, string[]>,
  { fileId, chunkHashes = [] }: FileRow,
): void {
  for (const hash of chunkHashes) {
    const fileIds = fileIdsByHash.get(hash);
    // A row can come both from a page and from an event, so an id is added once.
    if (!fileIds) fileIdsByHash.set(hash, [fileId]);
    else if (!fileIds.includes(fileId)) fileIds.push(fileId);
  }
}

function removeFile(
  fileIdsByHash: Map<string, string[]>,
  { fileId, chunkHashes = [] }: FileRow,
): void {
  for (const hash of chunkHashes) {
    // With ['f1', 'f2'], removing f1 leaves ['f2']. Removing f2 as well must drop the key, because
    // `isListedIn` asks only whether the key exists.
    const others = fileIdsByHash.get(hash)?.filter((id) => id !== fileId) ?? [];
    if (others.length > 0) fileIdsByHash.set(hash, others);
    else fileIdsByHash.delete(hash);
  }
}
