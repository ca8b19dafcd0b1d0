/*
 * Keeps a lasting note of records whose writes failed, with the latest errors, an attempt count,
 * and whether and when to try again. A failure is merged into the known entry by withFailure and
 * then inserted or updated, while parking, scheduling and clearing are single SQL statements on
 * the table name and record id. Most operations come as an async and a sync form. The async ones
 * await initTable first; the sync ones do not, so the table must exist before they are called, and
 * they throw when the database has no synchronous calls.
 */
import { isTransactional } from '../../orm/sql/database';
import { SQLDataSource } from '../../orm/sql/sql-data-source';
import type { SqlDatabase } from '../../orm/types';
import { errorMessage } from '../../util/errors';
import { newid } from '../../util/ids';
import { getTimestamp } from '../../util/timestamp';
import {
  SYNC_RECOVERY_MAX_ERROR_LENGTH,
  type SyncRecoveryEntry,
  type SyncRecoveryParkedReason,
  syncRecoveryEntrySchema,
  syncRecoveryQueueMetaData,
} from './recovery-entry';

export interface RecordFailure {
  tableName: string;
  recordId: string;
  error: unknown;
  sourceDeviceId?: string;
}

/**
 * Only the error details are limited: after 12 failures attemptCount is 12, while the list holds
 * numbers 3 to 12.
 */
const KEPT_FAILURES = 10;
const NOT_SYNCHRONOUS = 'Synchronous database operations are required for recovery queue updates';

/**
 * Its two placeholders come last in each statement built from it, so the parameters must end with
 * tableName and recordId, after any assigned values.
 */
const OF_RECORD = 'WHERE tableName = ? AND recordId = ?';
const FIND = `SELECT * FROM SyncRecoveryQueue ${OF_RECORD}`;
const CLEAR = `DELETE FROM SyncRecoveryQueue ${OF_RECORD}`;
/**
 * Parking an entry that is already parked replaces the reason but keeps the first parkedAt.
 */
const PARK = 'parkedReason = ?, parkedAt = coalesce(parkedAt, ?)';
const SCHEDULE = 'nextAttemptAt = ?';
/**
 * The schedule goes too, so an unpark also drops any nextAttemptAt that was set before.
 */
const UNPARK = 'parkedAt = NULL, parkedReason = NULL, nextAttemptAt = NULL';

const queuesByDatabase = new WeakMap<SqlDatabase, SyncRecoveryQueueTable>();

/** The one queue of a store, kept as long as its database object lives. */
export function syncRecoveryQueueTable(db: SqlDatabase): SyncRecoveryQueueTable {
  const queue = queuesByDatabase.get(db) ?? new SyncRecoveryQueueTable(db);
  queuesByDatabase.set(db, queue);
  return queue;
}

/** At most one entry for each record that cannot be written, with its failures and its schedule. */
export class SyncRecoveryQueueTable extends SQLDataSource<SyncRecoveryEntry> {
  constructor(db: SqlDatabase) {
    super(db, syncRecoveryQueueMetaData, syncRecoveryEntrySchema);
  }

  async findRecord(tableName: string, recordId: string): Promise<SyncRecoveryEntry | undefined> {
    await this.initTable();
    const row = await this.db.get<SyncRecoveryEntry>(FIND, [tableName, recordId]);
    return this.sqlRecordToJsRecord(row);
  }

  findRecordSync(tableName: string, recordId: string): SyncRecoveryEntry | undefined {
    if (!this.db.getSync) throw new Error(NOT_SYNCHRONOUS);
    return this.sqlRecordToJsRecord(
      this.db.getSync<SyncRecoveryEntry>(FIND, [tableName, recordId]),
    );
  }

  async recordFailure(failure: RecordFailure): Promise<SyncRecoveryEntry> {
    await this.initTable();
    // The lookup and the write then share one synchronous callback, so no other failure can be
    // counted between them. The table was set up above because the sync path does not do it.
    if (isTransactional(this.db)) {
      return this.db.runInTransaction(() => this.recordFailureSync(failure));
    }
    const known = await this.findRecord(failure.tableName, failure.recordId);
    const entry = withFailure(known, failure);
    return known ? this.update(entry) : this.insert(entry);
  }

  recordFailureSync(failure: RecordFailure): SyncRecoveryEntry {
    // Checked before the lookup, so a database that cannot write synchronously fails before
    // anything is read.
    if (!this.db.execSync) throw new Error(NOT_SYNCHRONOUS);
    const known = this.findRecordSync(failure.tableName, failure.recordId);
    const entry = withFailure(known, failure);
    return known ? this.updateSync(entry) : this.insertSync(entry);
  }

  clearRecord(tableName: string, recordId: string): Promise<void> {
    return this.#exec(CLEAR, [tableName, recordId]);
  }

  clearRecordSync(tableName: string, recordId: string): void {
    this.#execSync(CLEAR, [tableName, recordId]);
  }

  /** Clears an entry that was read and worked on, but not a failure that arrived meanwhile. */
  clearGenerationSync(syncRecoveryId: string, attemptCount: number): void {
    const { changes } = this.#execSync(
      'DELETE FROM SyncRecoveryQueue WHERE syncRecoveryId = ? AND attemptCount = ?',
      [syncRecoveryId, attemptCount],
    );
    if (changes !== 1) throw new Error('Recovery entry changed');
  }

  park(tableName: string, recordId: string, reason: SyncRecoveryParkedReason): Promise<void> {
    return this.#exec(updateOf(PARK), [reason, getTimestamp(), tableName, recordId]);
  }

  parkSync(tableName: string, recordId: string, reason: SyncRecoveryParkedReason): void {
    this.#execSync(updateOf(PARK), [reason, getTimestamp(), tableName, recordId]);
  }

  unpark(tableName: string, recordId: string): Promise<void> {
    return this.#exec(updateOf(UNPARK), [tableName, recordId]);
  }

  unparkSync(tableName: string, recordId: string): void {
    this.#execSync(updateOf(UNPARK), [tableName, recordId]);
  }

  /**
   * Without a time the column is set to NULL, which removes the schedule. The sync form requires a
   * time.
   */
  setNextAttempt(tableName: string, recordId: string, time?: number): Promise<void> {
    return this.#exec(updateOf(SCHEDULE), [time ?? null, tableName, recordId]);
  }

  setNextAttemptSync(tableName: string, recordId: string, time: number): void {
    this.#execSync(updateOf(SCHEDULE), [time, tableName, recordId]);
  }

  /** Answers the new count; nothing when the record has no entry. */
  async noteUnresolvedSweep(tableName: string, recordId: string): Promise<number | undefined> {
    // A missing count is taken as 0, so the first sweep gives 1. With no entry the update touches
    // no row, and the lookup after it finds nothing.
    await this.#exec(updateOf('sweepCount = coalesce(sweepCount, 0) + 1'), [tableName, recordId]);
    return (await this.findRecord(tableName, recordId))?.sweepCount;
  }

  async #exec(sql: string, params: unknown[]): Promise<void> {
    await this.initTable();
    await this.db.exec(sql, params);
  }

  #execSync(sql: string, params: unknown[]): { changes: number } {
    if (!this.db.execSync) throw new Error(NOT_SYNCHRONOUS);
    return this.db.execSync(sql, params);
  }
}

function updateOf(assignments: string): string {
  return `UPDATE SyncRecoveryQueue SET ${assignments} ${OF_RECORD}`;
}

/**
 * Builds the entry to store without changing the known one. What stands before the spread of known
 * is only a default, so the id and firstFailedAt survive later failures; what stands after it
 * replaces the old value. Parking and schedule are carried over untouched, so a new failure does
 * not unpark a record, but sweepCount is dropped.
 */
function withFailure(
  known: SyncRecoveryEntry | undefined,
  { tableName, recordId, error, sourceDeviceId }: RecordFailure,
): SyncRecoveryEntry {
  const erroredAt = getTimestamp();
  const text = errorMessage(error).slice(0, SYNC_RECOVERY_MAX_ERROR_LENGTH);
  // Without a source device the key is left out altogether instead of being present as undefined.
  const failure = { error: text, erroredAt, ...(sourceDeviceId && { sourceDeviceId }) };
  return {
    syncRecoveryId: newid(),
    firstFailedAt: erroredAt,
    ...known,
    tableName,
    recordId,
    lastFailedAt: erroredAt,
    attemptCount: (known?.attemptCount ?? 0) + 1,
    failures: [...(known?.failures ?? []), failure].slice(-KEPT_FAILURES),
    sweepCount: undefined,
  };
}
