import { errorMessage } from '../../sdk/util/errors';
import {
  type ChunkConnection,
  type ChunkDatabase,
  hasChunkOwners,
  IN_LIST,
  noteChunkOwners,
} from './chunk-database';
import { localStoreIds, type StoreSources, storeDatabase } from './local-stores';
import { filePages } from './row-pages';

/** In place of a source: this device fetched the chunk for the store, or wrote it there. */
const HERE = '';

/** In place of a source, and with no hash: the store's earlier chunks could not be looked up yet. */
const UNREAD = 'unread';

/**
 * Remembers for which stores this device has each chunk. That a store lists one says nothing: whoever
 * knows the hash of another store's chunk can save a file row with it.
 */
export class ChunkOwners {
  readonly #database: ChunkDatabase;
  #sources: StoreSources | undefined;
  /** Once for each time the database is opened. */
  #adoption: { db: ChunkConnection; end: Promise<void> } | undefined;

  constructor(database: ChunkDatabase) {
    this.#database = database;
  }

  /** Where to look up the owners of chunks that were stored before owners were noted. */
  setSources(sources: StoreSources): void {
    this.#sources = sources;
  }

  /** See `StoreChunks.claim`. */
  async claim(storeId: string, hashes: readonly string[], sourceId = HERE): Promise<void> {
    claimIn(await this.#open(), storeId, hashes, sourceId);
  }

  /** Takes over whose the chunks are, also of lost ones: the stores may fetch them again. */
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

  /** Lets the stores' lists count once more after the notes were lost, or nobody could read a file. */
  async lookUpAgain(): Promise<void> {
    noteChunkOwners(await this.#database.open(), false);
    this.#adoption = undefined;
  }

  async isOwner(storeId: string, hash: string): Promise<boolean> {
    return (await this.#origins(storeId, hash)).includes(HERE);
  }

  /** The store, and those from which this device copied its rows with the chunk. */
  async sourceIds(storeId: string, hash: string): Promise<string[]> {
    return (await this.#origins(storeId, hash)).filter((id) => id !== HERE);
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
    if (this.#sources && this.#adoption?.db !== db) {
      const end = adoptEarlierChunks(db, this.#sources).catch((error) => {
        this.#adoption = undefined; // such as a full disk: the next use tries again
        throw error;
      });
      this.#adoption = { db, end };
    }
    await this.#adoption?.end;
    return db;
  }
}

/**
 * Earlier chunks count for every store that lists them by now, this once: any later listing may be by
 * somebody who fishes for them. A store that cannot be read must not shut off the files of the others,
 * nor lose its own: it is read at a later start, with whatever it lists by then.
 */
async function adoptEarlierChunks(db: ChunkConnection, sources: StoreSources): Promise<void> {
  const isFirst = !hasChunkOwners(db);
  const unread = db.all<{ storeId: string }>(
    "SELECT storeId FROM ChunkOwners WHERE hash = '' AND sourceId = ?",
    [UNREAD],
  );
  for (const storeId of localStoreIds(sources)) {
    if (!isFirst && !unread.some((store) => store.storeId === storeId)) continue;
    let isRead = true;
    for await (const hashes of listedChunks(sources, storeId)) {
      if (hashes) claimIn(db, storeId, hashes, HERE);
      else isRead = false;
    }
    if (!isRead) claimIn(db, storeId, [''], UNREAD);
    else
      db.run("DELETE FROM ChunkOwners WHERE hash = '' AND storeId = ? AND sourceId = ?", [
        storeId,
        UNREAD,
      ]);
  }
  if (isFirst) noteChunkOwners(db);
}

/** In pages. The first that cannot be read is the last, and undefined. */
async function* listedChunks(
  sources: StoreSources,
  storeId: string,
): AsyncGenerator<string[] | undefined> {
  try {
    for await (const page of filePages(storeDatabase(sources, storeId))) {
      yield page.flatMap(({ chunkHashes = [] }) => chunkHashes);
    }
  } catch (error) {
    console.error(`Could not read the files of store ${storeId}: ${errorMessage(error)}`);
    yield undefined;
  }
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
