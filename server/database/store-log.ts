import { sleep } from '../../sdk/util/timers';
import type { Connection } from './connection';
import { type Checkpoint, checkpointInThread } from './log-thread';

const LOOK_INTERVAL_MS = 20;
const PAGES_BETWEEN_CHECKPOINTS = 500;
/** The log starts anew once all of it is in the file, which steady writes would never let happen. */
const PAGES_BEFORE_A_PAUSE = 2000;
/** Should the thread not keep up, or not start: then SQLite does it at a commit, on our own thread. */
const PAGES_WITHOUT_THREAD = 4000;

interface StoreLogOptions {
  path: string;
  key: string;
  writer: Connection;
  /** Lets no write begin until `until` settles. */
  holdWrites(until: Promise<void>): void;
  isHeld(): boolean;
}

/** Keeps the write-ahead log of an open store short. */
export class StoreLog {
  readonly #options: StoreLogOptions;
  #hasGrown = false;
  #isWatching = false;
  #isClosed = false;
  #checkpoint: Checkpoint | undefined;

  constructor(options: StoreLogOptions) {
    this.#options = options;
    options.writer.limitLog(PAGES_WITHOUT_THREAD);
  }

  noteWrite(): void {
    this.#hasGrown = true;
    if (!this.#isWatching) void this.#watch();
  }

  /** While writes are held, no further checkpoint begins after that. */
  async whenIdle(): Promise<void> {
    await this.#checkpoint?.ended;
  }

  /** Call it before the store's own connections are closed. */
  close(): void {
    this.#isClosed = true;
    this.#checkpoint?.stop();
  }

  /** Until no more is written. Never fails. */
  async #watch(): Promise<void> {
    this.#isWatching = true;
    while (this.#hasGrown) {
      await sleep(LOOK_INTERVAL_MS);
      this.#hasGrown = false;
      if (this.#isClosed) return;
      await this.#shorten().catch(() => {}); // unreported: a report would be stored, as one more write
    }
    this.#isWatching = false;
  }

  async #shorten(): Promise<void> {
    const { writer, holdWrites, isHeld } = this.#options;
    if (isHeld()) {
      this.#hasGrown = true; // to look again: beside a checkpoint, a vacuum could not empty the log
      return;
    }
    const { pageCount, copiedCount } = writer.logLength();
    if (pageCount - copiedCount < PAGES_BETWEEN_CHECKPOINTS) return;
    await this.#copyToFile();
    if (pageCount < PAGES_BEFORE_A_PAUSE || this.#isClosed || isHeld()) return;
    // Most of it is in the file by now, so writes wait only for the rest.
    const copying = this.#copyToFile();
    holdWrites(copying);
    await copying;
  }

  #copyToFile(): Promise<void> {
    const { path, key } = this.#options;
    this.#checkpoint = checkpointInThread(path, key);
    return this.#checkpoint.ended;
  }
}
