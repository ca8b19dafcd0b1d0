import type { FileCollectionResult } from '../../sdk/contracts/system/file-storage-shape';
import { getCurrentUserAccessLevel } from '../../sdk/data/authority/authority';
import { type FileRow, isRuntimeBundleFile } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { fileCollectionDelays } from '../../sdk/data/files/limits';
import { AccessLevel } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { nextTurn } from '../../sdk/util/timers';
import type { FileContext } from './context';
import { CHUNKS_DELETED_AT_ONCE } from './host-chunk-storage';
import { type LocalStore, localStoreIds, openLocalStore } from './local-stores';
import { type SurveyedFile, surveyStore } from './store-survey';

const DAY_MS = 86_400_000;

/** One run of the collector: frees the chunks that only expired files list, and spares what is touched meanwhile. */
export class Collection {
  readonly #context: FileContext;
  readonly #result: FileCollectionResult;
  readonly #liveHashes = new Set<string>();
  readonly #expiredByKey = new Map<string, { store: LocalStore; file: FileRow }>();
  readonly #sparedKeys = new Set<string>();

  constructor(context: FileContext, dryRun: boolean) {
    this.#context = context;
    const startedAt = context.storage.now();
    this.#result = {
      state: 'completed',
      dryRun,
      contexts: [],
      problems: [],
      files: 0,
      expiredFiles: 0,
      liveChunks: 0,
      chunksFreed: 0,
      bytesFreed: 0,
      rowsDeleted: 0,
      startedAt,
      finishedAt: startedAt,
    };
  }

  /** Never fails: the result says how far it came. */
  async run(): Promise<FileCollectionResult> {
    // A store that cannot be read may list any chunk, so then nothing is freed.
    let stateOnFailure: FileCollectionResult['state'] = 'skipped';
    try {
      const { sources, disuse } = this.#context;
      if (!this.#result.dryRun) await disuse.leaveOutAbsence(this.#result.startedAt);
      for (const storeId of localStoreIds(sources)) await this.#survey(storeId);
      stateOnFailure = 'stopped';
      this.#result.expiredFiles = this.#expiredByKey.size;
      this.#result.liveChunks = this.#liveHashes.size;
      await this.#freeChunks();
      await this.#deleteBundleRows();
    } catch (error) {
      this.#result.state = this.#context.signal.aborted ? 'stopped' : stateOnFailure;
      this.#result.reason = errorMessage(error);
    }
    return { ...this.#result, finishedAt: this.#context.storage.now() };
  }

  skip(reason: string): FileCollectionResult {
    return { ...this.#result, state: 'skipped', reason };
  }

  /** Keeps a file that is saved or referenced while this runs. A new one gives its chunks. */
  spare(storeId: string, fileId: string, chunkHashes?: readonly string[]): void {
    const key = keyOf(storeId, fileId);
    this.#keepChunks(chunkHashes ?? this.#expiredByKey.get(key)?.file.chunkHashes);
    this.#expiredByKey.delete(key);
    this.#sparedKeys.add(key);
  }

  async #survey(storeId: string): Promise<void> {
    const { sources, disuse, signal } = this.#context;
    signal.throwIfAborted();
    const now = this.#result.startedAt;
    // A file that is unused here may be used elsewhere by now. If no other device tells, contents stay for twice the
    // time.
    const wasRead = await this.#context.wasRead(storeId, now - DAY_MS);
    const freedIfExpiredBy = wasRead ? now : now - fileCollectionDelays().retentionMs;
    const store = await openLocalStore(sources, storeId);
    const { pages, problems } = await surveyStore(store, { disuse, now, startsRetention: true });
    this.#result.problems.push(...problems);
    for await (const page of pages) {
      signal.throwIfAborted();
      for (const { file, state, expiresAt = now } of page) {
        const key = keyOf(storeId, file.fileId);
        const isExpired = state === 'expired' && !this.#sparedKeys.has(key);
        const isDue = expiresAt <= freedIfExpiredBy;
        if (isExpired && isDue) this.#expiredByKey.set(key, { store, file });
        else this.#keepChunks(file.chunkHashes);
      }
      this.#result.files += page.length;
      if (!this.#result.dryRun) await this.#noteDisuse(storeId, page);
    }
    this.#result.contexts.push(storeId);
  }

  async #noteDisuse(storeId: string, page: readonly SurveyedFile[]): Promise<void> {
    const { disuse } = this.#context;
    const unusedIds: string[] = [];
    const otherIds: string[] = [];
    for (const { file, expiresAt } of page) {
      const isUnused =
        expiresAt !== undefined && !this.#sparedKeys.has(keyOf(storeId, file.fileId));
      (isUnused ? unusedIds : otherIds).push(file.fileId);
    }
    await disuse.noteUnused(storeId, unusedIds, this.#result.startedAt);
    await disuse.noteUsed(storeId, otherIds);
  }

  async #freeChunks(): Promise<void> {
    const { storage, signal } = this.#context;
    const storedBefore = this.#result.startedAt - fileCollectionDelays().chunkFloorMs;
    const hashes = await this.#storedCandidates();
    for (let start = 0; start < hashes.length; start += CHUNKS_DELETED_AT_ONCE) {
      await storage.database.open();
      // Nothing is awaited from here to the delete: in a fresh turn, every write so far has been heard of.
      await nextTurn();
      signal.throwIfAborted();
      const batch = hashes
        .slice(start, start + CHUNKS_DELETED_AT_ONCE)
        .filter((hash) => !this.#liveHashes.has(hash));
      const freed = this.#result.dryRun
        ? storage.measureSync(batch, storedBefore)
        : storage.deleteSync(batch, storedBefore);
      this.#result.chunksFreed += freed.count;
      this.#result.bytesFreed += freed.bytes;
    }
  }

  /** The chunks here that may be deleted. Rows of expired files stay, so most of them name chunks long gone. */
  async #storedCandidates(): Promise<string[]> {
    const { storage } = this.#context;
    const candidates = new Set<string>();
    for (const { file } of this.#expiredByKey.values()) {
      for (const hash of await storage.storedAmong(file.chunkHashes ?? [])) candidates.add(hash);
      await nextTurn();
    }
    return [...candidates].filter((hash) => !this.#liveHashes.has(hash));
  }

  async #deleteBundleRows(): Promise<void> {
    for (const [key, { store, file }] of this.#expiredByKey) {
      const { dataContext } = store;
      if (!dataContext || !isRuntimeBundleFile(file)) continue;
      // A Reader deletes no row: nobody would take that, and the stores would differ for good.
      const mayWrite = (await getCurrentUserAccessLevel(dataContext)) >= AccessLevel.Writer;
      await nextTurn();
      this.#context.signal.throwIfAborted();
      if (!mayWrite || !this.#expiredByKey.has(key)) continue;
      if (!this.#result.dryRun) await Files(dataContext).deleteFile(file.fileId);
      this.#result.rowsDeleted++;
    }
  }

  #keepChunks(hashes: readonly string[] = []): void {
    for (const hash of hashes) this.#liveHashes.add(hash);
  }
}

function keyOf(storeId: string, fileId: string): string {
  return `${storeId}/${fileId}`;
}
