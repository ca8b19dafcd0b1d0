import type {
  FileCollectionResult,
  FileCollectorStatus,
} from '../../sdk/contracts/system/file-storage-shape';
import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import { fileCollectionDelays } from '../../sdk/data/files/limits';
import type { Subscription } from '../../sdk/events/events';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { unrefTimer } from '../../sdk/util/timers';
import { Collection } from './collection';
import type { FileContext } from './context';
import { watchFileUse } from './file-use';
import { freeLeftovers } from './free-leftovers';
import { localStoreIds } from './local-stores';

/** The wait before the first run, for packages to load whose tables name files. */
const FIRST_RUN_DELAY_MS = 10 * 60_000;
const RUN_INTERVAL_MS = 24 * 60 * 60_000;

/** Collects once a day, and frees what deleted rows, broken-off saves and purged stores have left. */
export class FileCollector {
  readonly #context: FileContext;
  readonly #deletes: Subscription;
  /** Whoever reads all stores has them to themselves: one that is deleted just then would be made anew. */
  readonly #turns = new KeyedQueue<this>();
  #current: Promise<FileCollectionResult> | undefined;
  #lastRun: FileCollectionResult | undefined;
  #nextRunAt: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(context: FileContext) {
    this.#context = context;
    const { sources, storage } = context;
    const { leftovers } = storage;
    leftovers.onAbandoned = () => void this.freeLeftovers();
    this.#deletes = sources.userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
      filesTableName,
      ({ data: { op, dataObject } }) =>
        op === 'delete' &&
        leftovers.note(
          dataObject.chunkHashes ?? [],
          storage.now() + fileCollectionDelays().graceMs, // others may bring the row back
        ),
    );
    this.#schedule(FIRST_RUN_DELAY_MS);
  }

  async collect({ dryRun = false }: { dryRun?: boolean } = {}): Promise<FileCollectionResult> {
    const collection = new Collection(this.#context, dryRun);
    if (this.#current !== undefined) return collection.skip('a collection is already running');
    const use = watchFileUse(this.#context.sources, collection.spare.bind(collection));
    this.#current = this.#turns.run(this, () => collection.run());
    this.#lastRun = await this.#current;
    if (!dryRun) await this.freeLeftovers();
    this.#current = undefined;
    use.unsubscribe();
    return this.#lastRun;
  }

  /** Never fails: what is left this time goes with the next. */
  async freeLeftovers(): Promise<void> {
    try {
      await this.#turns.run(this, () => freeLeftovers(this.#context));
    } catch (error) {
      if (!this.#context.signal.aborted) console.warn('Could not free unused chunks:', error);
    }
  }

  /** See `FileService.deleteStore`. */
  async deleteStore(storeId: string, deleteFile: () => void): Promise<void> {
    const { sources, storage } = this.#context;
    await this.#turns.run(this, async () => {
      const otherIds = localStoreIds(sources).filter((id) => id !== storeId);
      deleteFile(); // first, since a full disk has room for notes only then
      const chunks = storage.owners.chunksOnlyOf(storeId, otherIds);
      await chunks
        .then((hashes) => storage.leftovers.note(hashes, 0))
        .catch((error) => console.warn('Could not note unused chunks:', error));
    });
    void this.freeLeftovers();
  }

  status(): FileCollectorStatus {
    const state = this.#current === undefined ? 'idle' : 'running';
    return { state, lastRun: this.#lastRun, nextRunAt: this.#nextRunAt };
  }

  /** Completes when a run that is under way has stopped; it is the signal that stops it. */
  async dispose(): Promise<void> {
    clearTimeout(this.#timer);
    this.#nextRunAt = undefined;
    await this.#turns.idle();
    this.#deletes.unsubscribe();
  }

  #schedule(delayMs: number): void {
    this.#nextRunAt = this.#context.storage.now() + delayMs;
    this.#timer = unrefTimer(setTimeout(() => void this.#runScheduled(), delayMs));
  }

  async #runScheduled(): Promise<void> {
    this.#schedule(RUN_INTERVAL_MS);
    const { state, reason } = await this.collect();
    if (reason && !this.#context.signal.aborted) {
      console.warn(`File collection ${state}: ${reason}`);
    }
  }
}
