import type {
  FileCollectionResult,
  FileCollectorStatus,
} from '../../sdk/contracts/system/file-storage-shape';
import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import type { Subscription } from '../../sdk/events/events';
import { unrefTimer } from '../../sdk/util/timers';
import { Collection } from './collection';
import type { FileContext } from './context';
import { watchFileUse } from './file-use';

/** The wait before the first run, for packages to load whose tables name files. */
const FIRST_RUN_DELAY_MS = 10 * 60_000;
const RUN_INTERVAL_MS = 24 * 60 * 60_000;

/** Collects once a day, and in between notes the chunks of files whose rows are deleted. */
export class FileCollector {
  readonly #context: FileContext;
  readonly #deletes: Subscription;
  #current: Promise<FileCollectionResult> | undefined;
  #lastRun: FileCollectionResult | undefined;
  #nextRunAt: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(context: FileContext) {
    this.#context = context;
    const { sources, storage, disuse } = context;
    this.#deletes = sources.userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
      filesTableName,
      ({ data: { op, dataObject } }) =>
        op === 'delete' && disuse.noteReleased(dataObject.chunkHashes ?? [], storage.now()),
    );
    this.#schedule(FIRST_RUN_DELAY_MS);
  }

  async collect({ dryRun = false }: { dryRun?: boolean } = {}): Promise<FileCollectionResult> {
    const collection = new Collection(this.#context, dryRun);
    if (this.#current !== undefined) return collection.skip('a collection is already running');
    const use = watchFileUse(this.#context.sources, collection.spare.bind(collection));
    this.#current = collection.run();
    this.#lastRun = await this.#current;
    this.#current = undefined;
    use.unsubscribe();
    return this.#lastRun;
  }

  status(): FileCollectorStatus {
    const state = this.#current === undefined ? 'idle' : 'running';
    return { state, lastRun: this.#lastRun, nextRunAt: this.#nextRunAt };
  }

  /** Completes when a run that is under way has stopped; it is the signal that stops it. */
  async dispose(): Promise<void> {
    clearTimeout(this.#timer);
    this.#nextRunAt = undefined;
    await this.#current;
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
