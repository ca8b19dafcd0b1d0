import { Emitter, type Event } from '../../events/events';
import { SQLDataSource } from '../../orm/sql/sql-data-source';
import { decodeOrKeep } from '../../orm/sql/values';
import type { DataChangedEvent, ITableMetaData, SqlDatabase, SqlParams } from '../../orm/types';
import { batchesOf } from '../../util/batches';
import { HybridLogicalClock } from '../../util/hybrid-logical-clock';
import { newid } from '../../util/ids';
import { PeerDeviceConsts } from '../../util/peer-device-consts';
import { toJSONString } from '../../util/serial-json';
import { nextTurn } from '../../util/timers';
import { getTimestamp } from '../../util/timestamp';
import { type ChangeRecord, changeRecordSchema, changeTrackingMetaData } from './change-record';
import {
  type ChangeCount,
  type CountChangesRequest,
  countChangesStatement,
  parseCountChangesRequest,
} from './count-changes';

const TOLERANCE_MS = PeerDeviceConsts.CHANGE_TIMESTAMP_TOLERANCE_MS;
/**
 * A change dated this far ahead was written here, under a wrong clock: none from another device would have been
 * accepted.
 */
export const FAR_MS = 2 * TOLERANCE_MS;

export interface SupersededMark {
  changeId: string;
  supersededAt: number;
}

// Two sub-selects are two index seeks; both maxima in one select would scan the table.
const LATEST_TIMES = `SELECT
  (SELECT max(createdAt) FROM ChangeTrackingV2 WHERE createdAt <= ?) AS createdAt,
  (SELECT max(appliedAt) FROM ChangeTrackingV2) AS appliedAt`;

// Lists travel as one JSON parameter: bound one by one, they would fail above 32,766 values.
// The answer is one list, too: the driver takes longer over a row than SQLite over a seek.
/** The most ids that are looked up in one step. Another device may name a million, which takes seconds. */
const IDS_AT_ONCE = 10_000;
const WANTED_IDS = 'SELECT json_group_array(wanted.value) AS ids FROM json_each(?) AS wanted';
const DELETE_BY_IDS =
  'DELETE FROM ChangeTrackingV2 WHERE changeId IN (SELECT value FROM json_each(?))';
const MARK_EACH = `UPDATE ChangeTrackingV2 SET supersededAt = marks.value ->> 'supersededAt'
  FROM json_each(?) AS marks WHERE changeId = marks.value ->> 'changeId'`;
const MARK_PRIOR = `UPDATE ChangeTrackingV2 SET supersededAt = $supersededAt
  WHERE tableName = $tableName AND recordId = $recordId
    AND supersededAt IS NULL AND createdAt < $supersededAt`;
const DELETE_SUPERSEDED = 'DELETE FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt < ?';

/** The change records of one store, with the two clocks that stamp them. */
export class ChangeTrackingTable extends SQLDataSource<ChangeRecord> {
  /** Stamps `appliedAt`. It may run far ahead: its stamps only order this store's own log. */
  readonly appliedClock: HybridLogicalClock;
  readonly dataChangedEmitter: Emitter<DataChangedEvent<ChangeRecord>>;
  readonly dataChanged: Event<DataChangedEvent<ChangeRecord>>;
  readonly #now: () => number;
  #clock: HybridLogicalClock;
  #seeding: Promise<void> | undefined;

  static getTableMetaData(): ITableMetaData {
    return changeTrackingMetaData;
  }

  constructor(db: SqlDatabase, now: () => number = getTimestamp) {
    super(db, changeTrackingMetaData, changeRecordSchema);
    this.#now = now;
    this.#clock = new HybridLogicalClock({ now });
    this.appliedClock = new HybridLogicalClock({ now, maxSkewMs: Number.POSITIVE_INFINITY });
    this.dataChangedEmitter = new Emitter(`${this.tableName}_DataChanged_${newid()}`);
    this.dataChanged = this.dataChangedEmitter.event;
  }

  /** The write clock, which never goes back. It is replaced once a wrong system time has been set right. */
  get clock(): HybridLogicalClock {
    if (this.#clock.value > this.#now() + FAR_MS) {
      this.#clock = new HybridLogicalClock({ now: this.#now });
    }
    return this.#clock;
  }

  override async initTable(force = false): Promise<boolean> {
    const wasRebuilt = await super.initTable(force);
    if (force) this.#seeding = undefined;
    this.#seeding ??= this.#seedClocks().catch((error) => {
      this.#seeding = undefined;
      throw error;
    });
    await this.#seeding;
    return wasRebuilt;
  }

  override async dropTableIfExists(): Promise<void> {
    await super.dropTableIfExists();
    this.#seeding = undefined;
  }

  /** Stamps before it commits. Where others read by `appliedAt`, use `insertSync` instead. */
  override async insert(change: ChangeRecord): Promise<ChangeRecord> {
    await this.initTable();
    return super.insert(this.#stamped(change));
  }

  override insertSync(change: ChangeRecord): ChangeRecord {
    return super.insertSync(this.#stamped(change));
  }

  override update(change: ChangeRecord): Promise<ChangeRecord> {
    return super.update(withValueAsText(change));
  }

  override updateSync(change: ChangeRecord): ChangeRecord {
    return super.updateSync(withValueAsText(change));
  }

  override sqlRecordToJsRecord(row: ChangeRecord): ChangeRecord;
  override sqlRecordToJsRecord(row: ChangeRecord | undefined): ChangeRecord | undefined;
  override sqlRecordToJsRecord(row: ChangeRecord | undefined): ChangeRecord | undefined {
    const change = super.sqlRecordToJsRecord(row);
    if (typeof change?.value === 'string') change.value = decodeOrKeep(change.value);
    return change;
  }

  /** The ids whose records are deleted. Name the table where two may share a key, as those keyed by user do. */
  filterToDeletedIds(recordIds: readonly string[], tableName?: string): Promise<string[]> {
    return this.#filterIds(
      recordIds,
      `'delete' = (SELECT op FROM ChangeTrackingV2
        WHERE recordId = wanted.value AND path = '/' ${tableName ? 'AND tableName = ?' : ''}
        ORDER BY createdAt DESC, changeId DESC LIMIT 1)`,
      tableName,
    );
  }

  filterToMissingIds(recordIds: readonly string[], tableName?: string): Promise<string[]> {
    return this.#filterIds(
      recordIds,
      `NOT EXISTS (SELECT 1 FROM ChangeTrackingV2
        WHERE recordId = wanted.value ${tableName ? 'AND tableName = ?' : ''})`,
      tableName,
    );
  }

  filterToMissingChangeIds(changeIds: readonly string[]): Promise<string[]> {
    return this.#filterIds(
      changeIds,
      'NOT EXISTS (SELECT 1 FROM ChangeTrackingV2 WHERE changeId = wanted.value)',
    );
  }

  async countChanges(request: CountChangesRequest): Promise<ChangeCount[]> {
    const { sql, params } = countChangesStatement(parseCountChangesRequest(request));
    await this.initTable();
    return this.db.all<ChangeCount>(sql, params);
  }

  async markAllPriorChangesSuperseded(
    tableName: string,
    recordId: string,
    supersededAt: number,
  ): Promise<void> {
    await this.db.exec(MARK_PRIOR, { tableName, recordId, supersededAt });
  }

  markAllPriorChangesSupersededSync(
    tableName: string,
    recordId: string,
    supersededAt: number,
  ): void {
    if (!this.db.execSync) throw new Error('Recovery writes require a synchronous database');
    this.db.execSync(MARK_PRIOR, { tableName, recordId, supersededAt });
  }

  async batchMarkSuperseded(marks: readonly SupersededMark[]): Promise<void> {
    if (marks.length > 0) await this.#exec(MARK_EACH, [JSON.stringify(marks)]);
  }

  batchMarkSupersededSync(marks: readonly SupersededMark[]): void {
    if (marks.length > 0) this.db.execSync?.(MARK_EACH, [JSON.stringify(marks)]);
  }

  deleteSupersededChangesOlderThan(tableName: string, time: number): Promise<void> {
    return this.#exec(DELETE_SUPERSEDED, [tableName, time]);
  }

  deleteSupersededChangesOlderThanSync(tableName: string, time: number): void {
    this.db.execSync?.(DELETE_SUPERSEDED, [tableName, time]);
  }

  async deleteChanges(changeIds: readonly string[]): Promise<void> {
    if (changeIds.length > 0) await this.#exec(DELETE_BY_IDS, [JSON.stringify(changeIds)]);
  }

  deleteChangesSync(changeIds: readonly string[]): void {
    if (changeIds.length > 0) this.db.execSync?.(DELETE_BY_IDS, [JSON.stringify(changeIds)]);
  }

  deleteTableChanges(tableName: string): Promise<void> {
    return this.#exec('DELETE FROM ChangeTrackingV2 WHERE tableName = ?', [tableName]);
  }

  async #seedClocks(): Promise<void> {
    // A change dated further ahead must never pull the write clock along.
    const bound = this.#clock.now() + TOLERANCE_MS;
    type Times = { createdAt: number | null; appliedAt: number | null };
    const latest = await this.db.get<Times>(LATEST_TIMES, [bound]);
    this.#clock.seed(latest?.createdAt ?? 0);
    this.appliedClock.seed(latest?.appliedAt ?? 0);
  }

  #stamped(change: ChangeRecord): ChangeRecord {
    change.appliedAt = this.appliedClock.tick();
    return withValueAsText(change);
  }

  async #filterIds(ids: readonly string[], test: string, tableName?: string): Promise<string[]> {
    if (ids.length === 0) return [];
    await this.initTable();
    const found: string[] = [];
    for (const batch of batchesOf(ids, IDS_AT_ONCE)) {
      const params = [JSON.stringify(batch), ...(tableName ? [tableName] : [])];
      const page = await this.db.get<{ ids: string }>(`${WANTED_IDS} WHERE ${test}`, params);
      found.push(...JSON.parse(page?.ids ?? '[]'));
      if (batch.length === IDS_AT_ONCE) await nextTurn();
    }
    return found;
  }

  async #exec(sql: string, params: SqlParams): Promise<void> {
    await this.initTable();
    await this.db.exec(sql, params);
  }
}

function withValueAsText(change: ChangeRecord): ChangeRecord {
  if (change.value !== undefined) change.value = toJSONString(change.value);
  return change;
}
