import { deviceSyncInfoMetaData } from '../../sdk/data/changes/device-sync-infos';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import type { TransactionalDatabase } from '../../sdk/orm/types';

/** How far this store has read the log of each other device. */
export class Checkpoints {
  readonly table: SQLDataSource;
  readonly #db: TransactionalDatabase;
  #epoch = 0;

  constructor(db: TransactionalDatabase) {
    this.table = new SQLDataSource(db, deviceSyncInfoMetaData);
    this.#db = db;
  }

  /** Rises with every clearing, so that a pull under way does not put its old position back. */
  get epoch(): number {
    return this.#epoch;
  }

  get(deviceId: string): number {
    return Number(this.table.getSync(deviceId)?.timestampAppliedLast ?? 0);
  }

  set(deviceId: string, appliedAt: number): void {
    this.#db.execSync('INSERT OR REPLACE INTO DeviceSyncTracking VALUES (?, ?)', [
      deviceId,
      appliedAt,
    ]);
  }

  /** The latest position before `time` that this device has reached in another's log. */
  latestBefore(time: number): number {
    const sql = `SELECT max(timestampAppliedLast) AS latest FROM DeviceSyncTracking
      WHERE timestampAppliedLast < ?`;
    return this.#db.getSync<{ latest: number | null }>(sql, [time])?.latest ?? 0;
  }

  /** Whether this store has yet to read its first page from another device. */
  isEmpty(): boolean {
    return this.#db.getSync('SELECT 1 FROM DeviceSyncTracking LIMIT 1') === undefined;
  }

  clear(): void {
    this.#epoch++;
    this.#db.execSync('DELETE FROM DeviceSyncTracking');
  }
}
