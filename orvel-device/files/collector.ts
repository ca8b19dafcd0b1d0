import type {
  FileCollectionResult,
  FileCollectorStatus,
} from '../../sdk/contracts/system/file-storage-shape';
import type { Subscription } from '../../sdk/events/events';
import { unrefTimer } from '../../sdk/util/timers';
import { Collection } from './collector-run';
import type { FileContext } from './context';
import { watchFileActivity } from './file-activity';
import { localStoreIds } from './local-stores';

/** Long enough for packages to load, whose tables name files. */
const FIRST_RUN_DELAY_MS = 10 * 60_000;
const RUN_INTERVAL_MS = 24 * 60 * 60_000;

/** Collects once a day, and in between starts a file's retention anew whenever it is used. */
export class FileCollector {
  readonly #context: FileContext;
  readonly #activity: Subscription;
  #current: { collection: Collection; result: Promise<FileCollectionResult> } | undefined;
  #lastRun: FileCollectionResult | undefined;
  #nextRunAt: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(context: FileContext) {
    this.#context = context;
    const { sources, storage, disuse } = context;
    const { userId } = sources.userContext;
    this.#activity = watchFileActivity(sources.userContext, {
      onReferenced: (storeId, fileIds) => {
        // The user's settings name files of groups too.
        const storeIds = storeId === userId ? localStoreIds(sources) : [storeId];
        for (const id of storeIds) {
          for (const fileId of fileIds) this.#current?.collection.spare(id, fileId);
        }
        return Promise.all(storeIds.map((id) => disuse.noteUsed(id, fileIds)));
      },
      onFileWritten: async (storeId, { op, dataObject: { fileId, chunkHashes = [] } }) => {
        if (op === 'delete') await disuse.noteReleased(chunkHashes, storage.now());
        else this.#current?.collection.spare(storeId, fileId, chunkHashes);
        await disuse.noteUsed(storeId, [fileId]);
      },
    });
    this.#schedule(FIRST_RUN_DELAY_MS);
  }

  async collect({ dryRun = false }: { dryRun?: boolean } = {}): Promise<FileCollectionResult> {
    const collection = new Collection(this.#context, dryRun);
    if (this.#current) return collection.skip('a collection is already running');
    this.#current = { collection, result: collection.run() };
    this.#lastRun = await this.#current.result;
    this.#current = undefined;
    return this.#lastRun;
  }

  status(): FileCollectorStatus {
    const state = this.#current ? 'running' : 'idle';
    return { state, lastRun: this.#lastRun, nextRunAt: this.#nextRunAt };
  }

  /** Completes when a run that is under way has stopped; it is the signal that stops it. */
  async dispose(): Promise<void> {
    clearTimeout(this.#timer);
    this.#nextRunAt = undefined;
    await this.#current?.result;
    this.#activity.unsubscribe();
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
