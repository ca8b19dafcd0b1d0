import type { SqlParams } from '../../sdk/orm/types';
import { type ChunkDatabase, IN_LIST } from './chunk-database';
import { rowPages } from './row-pages';

/** Since when files have gone unused. Each device keeps its own: it judges by what it has seen. */
export class DisuseLog {
  readonly #database: ChunkDatabase;

  constructor(database: ChunkDatabase) {
    this.#database = database;
  }

  async unusedSince(storeId: string, fileIds: readonly string[]): Promise<Map<string, number>> {
    const rows = await this.#all<{ fileId: string; since: number }>(
      `SELECT fileId, since FROM UnusedFiles WHERE storeId = ? AND fileId ${IN_LIST}`,
      [storeId, JSON.stringify(fileIds)],
    );
    return new Map(rows.map(({ fileId, since }) => [fileId, since]));
  }

  /** A file that is noted already keeps its time. */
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

  /** Remembers the chunks of a file whose row is gone, since nothing else leads to them any more. */
  noteReleased(hashes: readonly string[], now: number): Promise<void> {
    return this.#run(
      `INSERT OR REPLACE INTO ReleasedChunks SELECT hash, ? FROM Chunks WHERE hash ${IN_LIST}`,
      [now, JSON.stringify(hashes)],
    );
  }

  async *releasedBy(time: number): AsyncGenerator<string> {
    const query = { select: '*', from: 'ReleasedChunks', keyName: 'hash' };
    const db = { all: this.#all.bind(this) };
    for await (const page of rowPages<{ hash: string; since: number }>(db, query)) {
      for (const { hash, since } of page) if (since <= time) yield hash;
    }
  }

  async #all<Result>(sql: string, params: SqlParams = []): Promise<Result[]> {
    return (await this.#database.open()).all(sql, params);
  }

  async #run(sql: string, params: SqlParams): Promise<void> {
    (await this.#database.open()).run(sql, params);
  }
}
