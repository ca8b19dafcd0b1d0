import { FILE_COLLECTION_GRACE_MS } from '../../sdk/data/files/limits';
import type { SqlParams } from '../../sdk/orm/types';
import { type ChunkDatabase, IN_LIST } from './chunk-database';

/** The entry that stands in place of a file, and tells when the collector last ran. */
const LAST_RUN = { storeId: '', fileId: '' };

/** Notes since when files have gone unused. Each device keeps its own notes: it judges by what it has seen. */
export class DisuseLog {
  readonly #database: ChunkDatabase;

  constructor(database: ChunkDatabase) {
    this.#database = database;
  }

  async unusedSince(storeId: string, fileIds: readonly string[]): Promise<Map<string, number>> {
    const rows = (await this.#database.open()).all<{ fileId: string; since: number }>(
      `SELECT fileId, since FROM UnusedFiles WHERE storeId = ? AND fileId ${IN_LIST}`,
      [storeId, JSON.stringify(fileIds)],
    );
    return new Map(rows.map(({ fileId, since }) => [fileId, since]));
  }

  /** Notes files as unused from now on. One that is noted already keeps its time. */
  noteUnused(storeId: string, fileIds: readonly string[], now: number): Promise<void> {
    return this.#run('INSERT OR IGNORE INTO UnusedFiles SELECT ?, value, ? FROM json_each(?)', [
      storeId,
      now,
      JSON.stringify(fileIds),
    ]);
  }

  noteUsed(storeId: string, fileIds: readonly string[]): Promise<void> {
    return this.#run(`DELETE FROM UnusedFiles WHERE storeId = ? AND fileId ${IN_LIST}`, [
      storeId,
      JSON.stringify(fileIds),
    ]);
  }

  /** Leaves out the time of a long absence or a wrong clock: others may have put a file to use since. */
  async leaveOutAbsence(now: number): Promise<void> {
    const { storeId, fileId } = LAST_RUN;
    const lastRunAt = (await this.unusedSince(storeId, [fileId])).get(fileId) ?? now;
    const passedMs = now - lastRunAt;
    if (passedMs < 0 || passedMs > FILE_COLLECTION_GRACE_MS) {
      await this.#run('UPDATE LeftoverChunks SET dueAt = dueAt + ?', [passedMs]);
      await this.#run('UPDATE UnusedFiles SET since = since + ?', [passedMs]);
    }
    await this.#run('INSERT OR REPLACE INTO UnusedFiles VALUES (?, ?, ?)', [storeId, fileId, now]);
  }

  async #run(sql: string, params: SqlParams): Promise<void> {
    (await this.#database.open()).run(sql, params);
  }
}
