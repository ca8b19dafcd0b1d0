import { errorMessage } from '../../sdk/util/errors';
import { type ChunkConnection, type ChunkDatabase, IN_LIST } from './chunk-database';
import { localStoreIds, type StoreSources, storeDatabase } from './local-stores';
import { filePages } from './row-pages';

/** Stands in place of a source: this device fetched the chunk for the store, or wrote it there. */
const HERE = '';

/** The database's own number says whether the notes of owners were lost, and are to be looked up. */
const IS_LOST = 'PRAGMA user_version';
const NOTE_LOSS = `${IS_LOST} = 1`;
const NOTE_FOUND = `${IS_LOST} = 0`;

/** Remembers for which stores this device has each chunk: whoever knows a hash can save a file row with it. */
export class ChunkOwners {
  readonly #database: ChunkDatabase;
  #sources: StoreSources | undefined;
  #lookUp: Promise<void> | undefined;

  constructor(database: ChunkDatabase) {
    this.#database = database;
  }

  /** Tells in which stores to look up whose the chunks are, if the notes of that were lost. */
  setSources(sources: StoreSources): void {
    this.#sources = sources;
  }

  /** See `StoreChunks.claim`. */
  async claim(storeId: string, hashes: readonly string[], sourceId = HERE): Promise<void> {
    claimIn(await this.#open(), storeId, hashes, sourceId);
  }

  /** Copies another database's notes of who owns these chunks, also lost ones: the stores may fetch them again. */
  async copyFrom(other: ChunkDatabase, hashes: readonly string[]): Promise<void> {
    const rows = (await other.open()).all(`SELECT * FROM ChunkOwners WHERE hash ${IN_LIST}`, [
      JSON.stringify(hashes),
    ]);
    (await this.#open()).run(
      `INSERT OR IGNORE INTO ChunkOwners
        SELECT value ->> 'hash', value ->> 'storeId', value ->> 'sourceId' FROM json_each(?)`,
      [JSON.stringify(rows)],
    );
  }

  /** Has lost notes of owners made anew from the stores' lists of files, or nobody could read a file. */
  async lookUpAgain(): Promise<void> {
    (await this.#database.open()).run(NOTE_LOSS, []);
  }

  async isOwner(storeId: string, hash: string): Promise<boolean> {
    return (await this.#origins(storeId, hash)).includes(HERE);
  }

  /** The ids of the store itself and of all stores from which this device copied rows with the chunk into it. */
  async sourceIds(storeId: string, hash: string): Promise<string[]> {
    return (await this.#origins(storeId, hash)).filter((id) => id !== HERE);
  }

  /** The chunks that this device has for the store, and for none of the others. */
  async chunksOnlyOf(storeId: string, otherIds: readonly string[]): Promise<string[]> {
    const rows = (await this.#open()).all<{ hash: string }>(
      `SELECT DISTINCT hash FROM ChunkOwners AS own WHERE storeId = ? AND NOT EXISTS
        (SELECT 1 FROM ChunkOwners WHERE hash = own.hash AND storeId ${IN_LIST})`,
      [storeId, JSON.stringify(otherIds)],
    );
    return rows.map(({ hash }) => hash);
  }

  async #origins(storeId: string, hash: string): Promise<string[]> {
    const rows = (await this.#open()).all<{ id: string }>(
      `WITH RECURSIVE Origins(id) AS (VALUES (?) UNION
        SELECT sourceId FROM ChunkOwners JOIN Origins ON storeId = id WHERE hash = ?)
        SELECT id FROM Origins`,
      [storeId, hash],
    );
    return rows.map(({ id }) => id);
  }

  async #open(): Promise<ChunkConnection> {
    const db = await this.#database.open();
    if (this.#sources && db.get<{ user_version: number }>(IS_LOST, [])?.user_version) {
      this.#lookUp ??= lookUpOwners(db, this.#sources).finally(() => {
        this.#lookUp = undefined;
      });
      await this.#lookUp;
    }
    return db;
  }
}

/**
 * Gives the chunks to every store that lists them by now, this once: any later listing may be by somebody who
 * fishes for them. A store that cannot be read must not shut off the files of the others.
 */
async function lookUpOwners(db: ChunkConnection, sources: StoreSources): Promise<void> {
  for (const storeId of localStoreIds(sources)) {
    try {
      for await (const page of filePages(storeDatabase(sources, storeId))) {
        const hashes = page.flatMap(({ chunkHashes = [] }) => chunkHashes);
        claimIn(db, storeId, hashes, HERE);
      }
    } catch (error) {
      console.error(`Could not read the files of store ${storeId}: ${errorMessage(error)}`);
    }
  }
  db.run(NOTE_FOUND, []);
}

function claimIn(
  db: ChunkConnection,
  storeId: string,
  hashes: readonly string[],
  sourceId: string,
): void {
  db.run('INSERT OR IGNORE INTO ChunkOwners SELECT value, ?, ? FROM json_each(?)', [
    storeId,
    sourceId,
    JSON.stringify(hashes),
  ]);
}
