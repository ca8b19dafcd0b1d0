import { ChangeTrackingTable } from '../../sdk/data/changes/change-tracking-table';
import { TABLE_NAMES_SQL } from '../../sdk/data/changes/count-changes';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import type { Change } from './change';

/** The `supersededAt` of a change that may not be accepted yet: not served, counted or compacted. */
export const HELD = Number.MAX_SAFE_INTEGER;

export const CHANGE_COLUMNS = 'changeId, transactionId, tableName, recordId, op, path, createdAt';

export interface LiveChanges {
  readonly active: readonly Change[];
  readonly held: readonly Change[];
}

const OF_RECORD = 'FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ?';

// Two seeks. With OR, SQLite would walk the whole history of a much-edited record.
const LIVE_CHANGES = `
  SELECT ${CHANGE_COLUMNS}, value, 0 AS isHeld ${OF_RECORD} AND supersededAt IS NULL UNION ALL
  SELECT ${CHANGE_COLUMNS}, value, 1 AS isHeld ${OF_RECORD} AND supersededAt = ${HELD}`;

const APPEND = `INSERT INTO ChangeTrackingV2 (${CHANGE_COLUMNS}, value, appliedAt, supersededAt)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/** The change records as tracking and synchronisation use them: at once, and with values as text. */
export class ChangeLog {
  readonly table: ChangeTrackingTable;
  readonly #db: TransactionalDatabase;

  constructor(db: TransactionalDatabase, now: () => number) {
    this.table = new ChangeTrackingTable(db, now);
    this.#db = db;
  }

  liveChangesOf(tableName: string, recordId: string): LiveChanges {
    const key = [tableName, recordId];
    const changes = this.#db.allSync<Change & { isHeld: number }>(LIVE_CHANGES, [...key, ...key]);
    return {
      active: changes.filter(({ isHeld }) => !isHeld),
      held: changes.filter(({ isHeld }) => isHeld),
    };
  }

  /** Only inside a transaction: stamps must become visible in their order, or readers pass some by. */
  append(change: Change, state: 'active' | 'held'): void {
    this.#db.execSync(APPEND, [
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
    ]);
  }

  supersede({ changeId }: Change, time: number): void {
    this.#db.execSync('UPDATE ChangeTrackingV2 SET supersededAt = ? WHERE changeId = ?', [
      time,
      changeId,
    ]);
  }

  /** Moves a table's active changes to the end of the log, where every reader will meet them. */
  offerAgain(tableName: string): void {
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

  latestAppliedAt(): number {
    const sql = 'SELECT max(appliedAt) AS time FROM ChangeTrackingV2';
    return this.#db.getSync<{ time: number | null }>(sql)?.time ?? 0;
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

  /** The records of a table that have held changes, oldest change first. */
  *heldRecordIdPages(tableName: string, pageSize: number): Generator<string[]> {
    for (let after = ''; ; ) {
      const page = this.#db.allSync<{ changeId: string; recordId: string }>(
        `SELECT changeId, recordId FROM ChangeTrackingV2
        WHERE tableName = ? AND supersededAt = ${HELD} AND changeId > ? ORDER BY changeId LIMIT ?`,
        [tableName, after, pageSize],
      );
      if (page.length === 0) return;
      after = page.at(-1)!.changeId;
      yield page.map(({ recordId }) => recordId);
    }
  }
}
