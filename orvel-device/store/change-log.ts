import { ChangeTrackingTable } from '../../sdk/data/changes/change-tracking-table';
import { TABLE_NAMES_SQL } from '../../sdk/data/changes/count-changes';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import { groupBy } from '../../sdk/util/group-by';
import type { Change } from './change';
import { SIGNED_TABLES, VARIABLES_TABLE } from './table-kinds';

/** The `supersededAt` of a change that may not be accepted yet: not served, counted or compacted. */
export const HELD = Number.MAX_SAFE_INTEGER;

export const CHANGE_COLUMNS = 'changeId, transactionId, tableName, recordId, op, path, createdAt';

export interface LiveChanges {
  readonly active: readonly Change[];
  readonly held: readonly Change[];
}

// Two seeks for each record. With OR, SQLite would walk the whole history of a much-edited one, and
// a join with the list of ids could read that list again for every change of the table.
const liveChangesSql = (isOfRecords: string) => `
  SELECT ${CHANGE_COLUMNS}, value, 0 AS isHeld FROM ChangeTrackingV2
    WHERE tableName = $tableName AND ${isOfRecords} AND supersededAt IS NULL UNION ALL
  SELECT ${CHANGE_COLUMNS}, value, 1 AS isHeld FROM ChangeTrackingV2
    WHERE tableName = $tableName AND ${isOfRecords} AND supersededAt = ${HELD}`;
const LIVE_CHANGES_OF_ONE = liveChangesSql('recordId = $recordId');
const LIVE_CHANGES_OF_ALL = liveChangesSql('recordId IN (SELECT value FROM json_each($recordIds))');
const LIVE_CHANGES_OF_TABLE = `SELECT ${CHANGE_COLUMNS}, value FROM ChangeTrackingV2
  WHERE tableName = ? AND coalesce(supersededAt, ${HELD}) = ${HELD}`;

type LiveChange = Change & { isHeld: number };

/**
 * The change stays for two weeks, since readers may stand at it. Only whole rows that somebody has signed, and
 * former signing keys of packages, are read again: a novel would else be stored anew for each key typed, or each
 * time that a row with it is kept against a delete.
 */
const SUPERSEDE = `UPDATE ChangeTrackingV2 SET supersededAt = ?, value = iif(path = '/' AND (
    tableName IN ('${[...SIGNED_TABLES].join("', '")}') OR instr(value, '"signature"')
    OR tableName = '${VARIABLES_TABLE}' AND instr(value, '"isSecret":true')), value, NULL)
  WHERE changeId = ?`;

const liveSizesSql = (isLive: string) => `
  SELECT recordId, coalesce(octet_length(value), 0) AS bytes FROM ChangeTrackingV2
    WHERE tableName = $tableName AND recordId IN (SELECT value FROM json_each($recordIds))
      AND supersededAt ${isLive}`;
const LIVE_SIZES = `${liveSizesSql('IS NULL')} UNION ALL ${liveSizesSql(`= ${HELD}`)}`;

const APPENDS_AT_ONCE = 50;
const COLUMN_COUNT = 10;
const PLACEHOLDERS = `(${Array(COLUMN_COUNT).fill('?').join()})`;
// With OR FAIL, SQLite keeps no journal for the statement. A failure ends the transaction anyway.
const appendSql = (count: number) => `INSERT OR FAIL INTO ChangeTrackingV2
  (${CHANGE_COLUMNS}, value, appliedAt, supersededAt)
  VALUES ${Array(count).fill(PLACEHOLDERS).join()}`;
const APPEND_ONE = appendSql(1);
const APPEND_BATCH = appendSql(APPENDS_AT_ONCE);

/**
 * The signature of a change's row, in one form: anybody can write it in the other alphabet, padded, or with other bits
 * after the last byte. So its last character is left out.
 */
const signatureSql = (change: string) =>
  `substr(replace(replace(${change}.value ->> '$.signature', '+', '-'), '/', '_'), 1, 129)`;

/** The change records as tracking and synchronisation use them: at once, and with values as text. */
export class ChangeLog {
  readonly table: ChangeTrackingTable;
  readonly #db: TransactionalDatabase;
  #appendCount = 0;
  /** The values of the appends that are not written yet, one after another. Absent unless appends are batched. */
  #batch: unknown[] | undefined;

  constructor(db: TransactionalDatabase, now: () => number) {
    this.table = new ChangeTrackingTable(db, now);
    this.#db = db;
  }

  /** Counts the changes that were appended. While it stays the same, a change that was missing here still is. */
  get appendCount(): number {
    return this.#appendCount;
  }

  liveChangesOf(tableName: string, recordId: string): LiveChanges {
    const params = { tableName, recordId };
    return liveChangesIn(this.#db.allSync<LiveChange>(LIVE_CHANGES_OF_ONE, params));
  }

  /** The live changes of several records, by record id. One that has none is left out. */
  liveChangesOfAll(tableName: string, recordIds: readonly string[]): Map<string, LiveChanges> {
    if (recordIds.length === 0) return new Map();
    const params = { tableName, recordIds: JSON.stringify(recordIds) };
    const changes = this.#db.allSync<LiveChange>(LIVE_CHANGES_OF_ALL, params);
    const ofRecords = groupBy(changes, ({ recordId }) => recordId);
    return new Map([...ofRecords].map(([recordId, own]) => [recordId, liveChangesIn(own)]));
  }

  liveChangesOfTable(tableName: string): Promise<Change[]> {
    return this.#db.all<Change>(LIVE_CHANGES_OF_TABLE, [tableName]);
  }

  /** Measures the values that `liveChangesOfAll` would read. */
  liveSizesOf(
    tableName: string,
    recordIds: readonly string[],
  ): { recordId: string; bytes: number }[] {
    return this.#db.allSync(LIVE_SIZES, { tableName, recordIds: JSON.stringify(recordIds) });
  }

  /** Has those former changes of a record judged again that hold the text. They stay for two weeks. */
  holdFormer(tableName: string, recordId: string, text: string): void {
    this.#db.execSync(
      `UPDATE ChangeTrackingV2 SET supersededAt = ${HELD}
      WHERE tableName = ? AND recordId = ? AND supersededAt < ${HELD} AND instr(value, ?) > 0`,
      [tableName, recordId, text],
    );
  }

  /** Adds a change. Only inside a transaction: stamps must become visible in order, or readers pass some by. */
  append(change: Change, state: 'active' | 'held'): void {
    this.#appendCount++;
    const values = this.#batch ?? [];
    values.push(
      change.changeId,
      change.transactionId,
      change.tableName,
      change.recordId,
      change.op,
      change.path,
      change.createdAt,
      change.value,
      this.table.appliedClock.tick(),
      state === 'held' ? HELD : null,
    );
    if (!this.#batch) this.#db.execSync(APPEND_ONE, values);
    else if (values.length === APPENDS_AT_ONCE * COLUMN_COUNT) this.#writeBatch();
  }

  /** Inside a transaction. `work` must not supersede or delete a change that it has appended. */
  batchingAppends<Result>(work: () => Result): Result {
    this.#batch = [];
    try {
      const result = work();
      this.#writeBatch();
      return result;
    } finally {
      this.#batch = undefined;
    }
  }

  supersede({ changeId }: Change, time: number): void {
    this.#db.execSync(SUPERSEDE, [time, changeId]);
  }

  /** Moves a table's active changes to the end of the log, where every reader will meet them. */
  offerAgain(tableName: string): void {
    this.#writeBatch();
    const { appliedClock } = this.table;
    const start = appliedClock.tick();
    const { changes } = this.#db.execSync(
      `UPDATE ChangeTrackingV2 SET appliedAt = ? + moved.place
      FROM (SELECT changeId AS id, row_number() OVER (ORDER BY appliedAt) AS place
        FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL) AS moved
      WHERE changeId = moved.id`,
      [start, tableName],
    );
    appliedClock.seed(start + changes);
  }

  latestAppliedAt(before = Number.MAX_SAFE_INTEGER): number {
    const sql = 'SELECT max(appliedAt) AS time FROM ChangeTrackingV2 WHERE appliedAt < ?';
    return this.#db.getSync<{ time: number | null }>(sql, [before])?.time ?? 0;
  }

  /** When this store first took that signed row. Anybody could hand it in again later, as another change. */
  signedRowCameAt(changeId: string): number {
    const sql = `SELECT min(earlier.appliedAt) AS first
      FROM ChangeTrackingV2 AS change JOIN ChangeTrackingV2 AS earlier USING (tableName, recordId)
      WHERE change.changeId = ?
        AND ${signatureSql('earlier')} = ${signatureSql('change')}`;
    return this.#db.getSync<{ first: number | null }>(sql, [changeId])?.first ?? 0;
  }

  tableNames(): string[] {
    return this.#db.allSync<{ name: string }>(TABLE_NAMES_SQL).map(({ name }) => name);
  }

  /** The records of a table that have changes. Each page is read when it is asked for. */
  *recordIdPages(tableName: string, pageSize: number): Generator<string[]> {
    for (let after = ''; ; ) {
      const page = this.#db.allSync<{ recordId: string }>(
        `SELECT DISTINCT recordId FROM ChangeTrackingV2
        WHERE tableName = ? AND recordId > ? ORDER BY recordId LIMIT ?`,
        [tableName, after, pageSize],
      );
      if (page.length === 0) return;
      after = page.at(-1)!.recordId;
      yield page.map(({ recordId }) => recordId);
    }
  }

  /** The records of a table that have held changes, oldest change first. Asked after each pull. */
  *heldRecordIdPages(tableName: string, pageSize: number): Generator<string[]> {
    for (let after = ''; ; ) {
      // The plus counts: SQLite compiles a statement anew each time a bare "LIMIT ?" is bound.
      const page = this.#db.allSync<{ changeId: string; recordId: string }>(
        `SELECT changeId, recordId FROM ChangeTrackingV2
        WHERE tableName = ? AND supersededAt = ${HELD} AND changeId > ? ORDER BY changeId LIMIT +?`,
        [tableName, after, pageSize],
      );
      if (page.length === 0) return;
      after = page.at(-1)!.changeId;
      yield page.map(({ recordId }) => recordId);
    }
  }

  #writeBatch(): void {
    const values = this.#batch?.splice(0) ?? [];
    if (values.length === APPENDS_AT_ONCE * COLUMN_COUNT) this.#db.execSync(APPEND_BATCH, values);
    else while (values.length > 0) this.#db.execSync(APPEND_ONE, values.splice(0, COLUMN_COUNT));
  }
}

function liveChangesIn(changes: readonly LiveChange[]): LiveChanges {
  return {
    active: changes.filter(({ isHeld }) => !isHeld),
    held: changes.filter(({ isHeld }) => isHeld),
  };
}
