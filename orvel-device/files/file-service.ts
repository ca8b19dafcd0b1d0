import type {
  ChunkMigrationResult,
  FileCollectionResult,
  FileListing,
  FileListingOptions,
  FileStorageStatus,
} from '../../sdk/contracts/system/file-storage-shape';
import {
  resetChunkStore,
  setChunkDownloader,
  setChunkStore,
} from '../../sdk/data/files/chunk-registry';
import { errorMessage } from '../../sdk/util/errors';
import type { StoreReads } from '../mesh/store-reads';
import {
  ChunkExchange,
  type ChunkLink,
  type ReadableStores,
  type SharerDialler,
} from './chunk-exchange';
import type { ChunkPeer } from './chunk-source';
import { FileCollector } from './collector';
import type { FileContext } from './context';
import { DisuseLog } from './disuse-log';
import type { HostChunkStorage } from './host-chunk-storage';
import { migrateLegacyChunks } from './legacy-migration';
import { listFiles } from './listing';
import { localStoreIds, openLocalStore, type StoreSources } from './local-stores';
import { readReferences } from './references';

export interface FileServiceOptions extends StoreSources {
  readonly storage: HostChunkStorage;
  readonly wasRead: StoreReads['wasRead'];
  readonly storeIdsReadableBy: ReadableStores;
  /** Dials devices that may have a chunk. Left out, only connected ones are asked. */
  readonly dialSharers?: SharerDialler;
}

/** The signed-in user's file contents on this device: stored, exchanged, collected and migrated. */
export class FileService {
  readonly #context: FileContext;
  readonly #abort = new AbortController();
  readonly #exchange: ChunkExchange;
  readonly #collector: FileCollector;
  #migration: Promise<ChunkMigrationResult> | undefined;
  #lastMigration: ChunkMigrationResult | undefined;
  #isInstalled = false;
  #disposal: Promise<void> | undefined;

  constructor(options: FileServiceOptions) {
    const { storage, wasRead, storeIdsReadableBy, dialSharers } = options;
    storage.owners.setSources(options);
    const disuse = new DisuseLog(storage.database);
    this.#context = { sources: options, storage, disuse, wasRead, signal: this.#abort.signal };
    this.#exchange = new ChunkExchange(storage, storeIdsReadableBy, dialSharers);
    this.#collector = new FileCollector(this.#context);
  }

  /** Lets the process's `Files` tables read and write through this service from now on. */
  install(): void {
    this.#isInstalled = true;
    setChunkStore(this.#context.storage);
    setChunkDownloader((hash, storeId) => this.#exchange.download(hash, storeId));
    void this.#collector.freeLeftovers();
  }

  /** Exchanges chunks with a device. Call it for each verified connection. */
  connect(peer: ChunkPeer): ChunkLink {
    return this.#exchange.connect(peer);
  }

  collect(options?: { dryRun?: boolean }): Promise<FileCollectionResult> {
    return this.#collector.collect(options);
  }

  /** Runs `deleteFile` for a store that goes for good, and then frees what only its files had. */
  deleteStore(storeId: string, deleteFile: () => void): Promise<void> {
    return this.#collector.deleteStore(storeId, deleteFile);
  }

  listFiles(dataContextId: string, options?: FileListingOptions): Promise<FileListing> {
    return listFiles(this.#context, dataContextId, options);
  }

  /** References are read afresh at each use, so this only says which tables cannot be read. */
  async reindex(): Promise<{ contexts: number; problems: string[] }> {
    const { sources } = this.#context;
    const problems: string[] = [];
    let contexts = 0;
    for (const storeId of localStoreIds(sources)) {
      try {
        const { dataContext, db } = await openLocalStore(sources, storeId);
        if (!dataContext) continue;
        problems.push(...(await readReferences(dataContext, db)).problems);
        contexts++;
      } catch (error) {
        problems.push(`${storeId}: ${errorMessage(error)}`);
      }
    }
    return { contexts, problems };
  }

  /** A call made while one runs shares it. */
  migrate(): Promise<ChunkMigrationResult> {
    this.#migration ??= this.#migrate().finally(() => {
      this.#migration = undefined;
    });
    return this.#migration;
  }

  /** Moves the legacy chunks, if there are any. The boot need not wait: files can be read meanwhile. Never fails. */
  async migrateIfNeeded(): Promise<void> {
    if (this.#migrationState() !== 'pending') return;
    try {
      const { verified, problems, corrupt } = await this.migrate();
      if (!verified) console.warn('Legacy chunks are not fully migrated:', { problems, corrupt });
    } catch (error) {
      if (!this.#abort.signal.aborted) console.error('Could not migrate the legacy chunks:', error);
    }
  }

  /** Verifies again first: rows may have arrived since, whose chunks only the folder has. */
  async removeLegacyChunks(): Promise<{ removed: boolean; location?: string }> {
    const { legacy } = this.#context.storage;
    if (legacy.exists() && !(await this.migrate()).verified) {
      throw new Error("The legacy chunks are still needed: this account's could not all be copied");
    }
    return legacy.remove();
  }

  async getStatus(): Promise<FileStorageStatus> {
    const { storage } = this.#context;
    const { legacy } = storage;
    return {
      store: await storage.stats(),
      ...(legacy.exists() && {
        legacy: { location: legacy.location, unmigratedAccountIds: legacy.unmigratedAccountIds() },
      }),
      migration: { state: this.#migrationState(), lastRun: this.#lastMigration },
      collection: this.#collector.status(),
    };
  }

  /** Await it before the stores are closed. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    this.#abort.abort(new Error('interrupted'));
    if (this.#isInstalled) resetChunkStore();
    this.#exchange.dispose();
    await Promise.allSettled([this.#collector.dispose(), this.#migration]);
    this.#context.storage.close();
  }

  async #migrate(): Promise<ChunkMigrationResult> {
    this.#lastMigration = await migrateLegacyChunks(this.#context);
    return this.#lastMigration;
  }

  #migrationState(): FileStorageStatus['migration']['state'] {
    const { legacy } = this.#context.storage;
    if (this.#migration !== undefined) return 'running';
    if (legacy.isMigrated()) return 'verified';
    return legacy.exists() ? 'pending' : 'not-needed';
  }
}
