import { FAR_MS } from '../../sdk/data/changes/change-tracking-table';
import {
  type SyncRecoveryQueueTable,
  syncRecoveryQueueTable,
} from '../../sdk/data/changes/recovery-queue-table';
import { writeNotAuthorized } from '../../sdk/data/write-check';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import { getTimestamp } from '../../sdk/util/timestamp';
import { ChangeLog } from './change-log';
import { Checkpoints } from './checkpoints';
import { Commit, type CommitSummary } from './commit';

export interface StoreOptions {
  /** This device's clock, in milliseconds since the epoch. */
  now?: () => number;
  /** Who writes here, and in which groups they may. Left out, this device may write every table. */
  localUser?: { userId: string; isWriter(groupId: string): Promise<boolean> };
}

export interface CommitOptions {
  /**
   * The device whose changes are being applied. It has them still, so a power cut may undo them
   * until the next flush, together with the checkpoint that says that they are here.
   */
  sourceDeviceId?: string;
}

/** One store's bookkeeping, and the one door through which its synchronised rows are written. */
export class TrackedStore {
  readonly db: TransactionalDatabase;
  /** Absent for the personal store. */
  readonly groupId: string | undefined;
  readonly now: () => number;
  readonly log: ChangeLog;
  readonly checkpoints: Checkpoints;
  readonly recoveryQueue: SyncRecoveryQueueTable;
  readonly #localUser: StoreOptions['localUser'];
  /** The place in the log up to which other devices may have read it, or have written to it. */
  sharedUpTo = 0;
  /** How far the system time was last set back in this run. */
  setBackMs = 0;
  #clockOffset: number;
  readonly #listeners = new Set<(summary: CommitSummary) => void>();
  #opening: Promise<void> | undefined;

  constructor(db: TransactionalDatabase, groupId: string | undefined, options: StoreOptions) {
    this.db = db;
    this.groupId = groupId;
    this.now = options.now ?? getTimestamp;
    this.#clockOffset = this.now() - performance.now();
    this.#localUser = options.localUser;
    this.log = new ChangeLog(db, this.now);
    this.checkpoints = new Checkpoints(db);
    this.recoveryQueue = syncRecoveryQueueTable(db);
  }

  /**
   * Whether the system time has been set back since the last call, by the clock that never jumps. Time that
   * the machine slept counts against it.
   */
  noticeSetBack(): boolean {
    const earlierOffset = this.#clockOffset;
    this.#clockOffset = this.now() - performance.now();
    const setBackMs = earlierOffset - this.#clockOffset;
    if (setBackMs <= FAR_MS) return false;
    this.setBackMs = setBackMs;
    return true;
  }

  noteShared(): void {
    this.sharedUpTo = this.log.table.appliedClock.value;
  }

  /** Builds the bookkeeping once, and again when the file was deleted and has come back empty. */
  async open(): Promise<void> {
    const opening = this.#opening;
    await opening;
    await this.db.get('SELECT 1');
    const isBuilt = opening !== undefined && this.hasTable(this.log.table.tableName);
    if (!isBuilt && this.#opening === opening) this.#opening = this.#build();
    await this.#opening;
  }

  async mayWrite(): Promise<boolean> {
    return !this.groupId || !this.#localUser || this.#localUser.isWriter(this.groupId);
  }

  /** No other device would take a Reader's change, so it is refused where it is made. */
  async assertMayWrite(tableName: string): Promise<void> {
    if (await this.mayWrite()) return;
    throw writeNotAuthorized(tableName, `${this.#localUser?.userId} isn't a Writer in the group`);
  }

  /** Runs `work` in one transaction and then reports what it wrote. Its reads see none of that. */
  commit<Result>(work: (commit: Commit) => Result, { sourceDeviceId }: CommitOptions = {}): Result {
    const commit = new Commit(this, sourceDeviceId);
    const result = this.db.runInTransaction(() => this.log.batchingAppends(() => work(commit)), {
      isFlushedLater: sourceDeviceId !== undefined,
    });
    for (const listener of this.#listeners) listener(commit);
    commit.emitRowEvents();
    return result;
  }

  /** The listener runs at once after each commit, and must not throw. */
  onCommit(listener: (summary: CommitSummary) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Whether the table holds this store's own bookkeeping, or SQLite's. */
  isBookkeeping(tableName: string): boolean {
    const own = [this.log.table, this.checkpoints.table, this.recoveryQueue];
    return tableName.startsWith('sqlite_') || own.some((table) => table.tableName === tableName);
  }

  hasTable(name: string): boolean {
    const sql = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?";
    return this.db.getSync(sql, [name]) !== undefined;
  }

  async #build(): Promise<void> {
    try {
      await this.log.table.initTable(true);
      await this.checkpoints.table.initTable(true);
      await this.recoveryQueue.initTable(true);
    } catch (error) {
      this.#opening = undefined;
      throw error;
    }
    // Two copies of a store must never give equal stamps: a reader would take one for the other.
    const { appliedClock } = this.log.table;
    appliedClock.seed(appliedClock.value + Math.random());
    this.noteShared();
  }
}
