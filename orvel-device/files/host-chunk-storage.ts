import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hashBytes } from '../../sdk/crypto/hashes';
import {
  assertStorableHash,
  CHUNK_LIST_PAGE,
  type ChunkEntry,
  type ChunkListOptions,
  type ChunkStore,
  type ChunkTotals,
  type StoreChunks,
  type UnfinishedFile,
} from '../../sdk/data/files/chunk-store';
import { bufferToBytes } from '../../sdk/util/buffer';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { nextTurn } from '../../sdk/util/timers';
import {
  type ChunkConnection,
  ChunkDatabase,
  type ChunkDatabaseOptions,
  IN_LIST,
} from './chunk-database';
import { ChunkOwners } from './chunk-owners';
import { Leftovers } from './leftovers';
import { LegacyChunks, type LegacyChunksOptions } from './legacy-chunks';

export interface ChunkStorageOptions extends ChunkDatabaseOptions, LegacyChunksOptions {
  now?: () => number;
}

/** The chunks that are deleted in one go. Each has a megabyte moved into its place, and all else waits. */
export const CHUNKS_DELETED_AT_ONCE = 4;

/** The room that files leave. On a full disk no row could be saved, and SQLite could not even free a chunk. */
const ROOM_LEFT_BYTES = 32 * 1024 * 1024;

/** One damaged page can hide ten thousand chunks. After so many failures in a row, no more will come. */
const MOST_HIDDEN_CHUNKS = 100_000;

interface StoredContents {
  rowid: number;
  hash: string;
  bytes: Uint8Array;
}

/** An account's chunk store. Making it touches no file. */
export function hostChunkStorage(options: ChunkStorageOptions): HostChunkStorage {
  return new HostChunkStorage(options);
}

/** Chunks in an encrypted database. One that only the legacy folder has is copied when it is asked for. */
export class HostChunkStorage implements ChunkStore {
  readonly database: ChunkDatabase;
  readonly owners: ChunkOwners;
  readonly leftovers: Leftovers;
  readonly legacy: LegacyChunks;
  readonly now: () => number;
  readonly #options: ChunkStorageOptions;
  readonly #transfers = new KeyedQueue<this>();

  constructor(options: ChunkStorageOptions) {
    this.database = new ChunkDatabase(options);
    this.owners = new ChunkOwners(this.database);
    this.leftovers = new Leftovers(this.database);
    this.legacy = new LegacyChunks(options);
    this.now = options.now ?? (() => Date.now());
    this.#options = options;
  }

  has(hash: string): Promise<boolean> {
    return this.#findOrAdopt(hash, async () => (await this.storedAmong([hash])).size > 0);
  }

  get(hash: string): Promise<Uint8Array | undefined> {
    return this.#findOrAdopt(hash, () => this.#read(hash));
  }

  startFile(): UnfinishedFile {
    return this.leftovers.startFile(this);
  }

  /** A chunk that comes before its file's row is noted as a leftover, until it has one. */
  async put(hash: string, bytes: Uint8Array, hasNoRow = false): Promise<void> {
    assertStorableHash(hash);
    await assertRoomIn(dirname(this.#options.dbPath));
    await this.#transfer((db) =>
      db.runInTransaction(() => {
        const now = this.now();
        if (db.run('UPDATE Chunks SET storedAt = ? WHERE hash = ?', [now, hash]).changes) return;
        db.run('INSERT INTO Chunks VALUES (?, ?, ?)', [hash, bytes.length, now]);
        db.run('INSERT INTO ChunkContents VALUES (?, ?)', [hash, bytes]);
        if (hasNoRow) db.run('INSERT INTO LeftoverChunks VALUES (?, 0)', [hash]);
      }),
    );
  }

  async delete(hashes: readonly string[], storedBefore: number): Promise<number> {
    let count = 0;
    for (let start = 0; start < hashes.length; start += CHUNKS_DELETED_AT_ONCE) {
      const batch = hashes.slice(start, start + CHUNKS_DELETED_AT_ONCE);
      count += await this.#transfer(() => this.deleteSync(batch, storedBefore).count);
    }
    return count;
  }

  ofStore(storeId: string): StoreChunks {
    const { owners } = this;
    return {
      has: async (hash) => (await owners.isOwner(storeId, hash)) && this.has(hash),
      get: async (hash) => ((await owners.isOwner(storeId, hash)) ? this.get(hash) : undefined),
      put: async (hash, bytes) => {
        // The owner is noted before the bytes are stored, or after a kill between the two the chunk would be here for
        // nobody.
        await owners.claim(storeId, [hash]);
        await this.put(hash, bytes);
      },
      claim: (hashes, copiedFromStoreId) => owners.claim(storeId, hashes, copiedFromStoreId),
    };
  }

  /** Deletes at once. An asynchronous call must have opened the database before. */
  deleteSync(hashes: readonly string[], storedBefore: number): ChunkTotals {
    return this.#totals(`DELETE ${LISTED_AND_OLD} RETURNING size`, hashes, storedBefore);
  }

  /** Measures what `deleteSync` would free. */
  measureSync(hashes: readonly string[], storedBefore: number): ChunkTotals {
    return this.#totals(`SELECT size ${LISTED_AND_OLD}`, hashes, storedBefore);
  }

  #totals(sql: string, hashes: readonly string[], storedBefore: number): ChunkTotals {
    const params = [JSON.stringify(hashes), storedBefore];
    const chunks = this.database.opened().all<{ size: number }>(sql, params);
    return { count: chunks.length, bytes: chunks.reduce((sum, { size }) => sum + size, 0) };
  }

  async list({
    after = '',
    limit = CHUNK_LIST_PAGE,
  }: ChunkListOptions = {}): Promise<ChunkEntry[]> {
    const db = await this.database.open();
    return db.all('SELECT * FROM Chunks WHERE hash > ? ORDER BY hash LIMIT ?', [after, limit]);
  }

  async stats(): Promise<ChunkTotals> {
    const db = await this.database.open();
    return db.get<ChunkTotals>('SELECT count, bytes FROM ChunkTotals', [])!;
  }

  /** Answers which of the chunks the database holds. The legacy folder is not asked. */
  async storedAmong(hashes: readonly string[]): Promise<Set<string>> {
    const db = await this.database.open();
    const rows = db.all<{ hash: string }>(`SELECT hash FROM Chunks WHERE hash ${IN_LIST}`, [
      JSON.stringify(hashes),
    ]);
    return new Set(rows.map(({ hash }) => hash));
  }

  /** Copies a chunk from the legacy folder. Wrong bytes, once under a hash, would stay for good. */
  async adopt(hash: string): Promise<'copied' | 'missing' | 'corrupt'> {
    const bytes = await this.legacy.read(hash);
    if (!bytes) return 'missing';
    if (hashBytes(bytes) !== hash) return 'corrupt';
    await this.put(hash, bytes);
    return 'copied';
  }

  /** Copies what can be read of this damaged database into `dbPath`. Answers from where `salvage` has to go on. */
  async salvageTo(dbPath: string): Promise<number> {
    const copy = new HostChunkStorage({ ...this.#options, dbPath });
    try {
      const firstEnd = await copy.salvage(this.#options.dbPath);
      // The first pass takes minutes. Of what was stored meanwhile, a kill after the exchange must cost nothing.
      const end = await copy.salvage(this.#options.dbPath, firstEnd);
      await copy.database.takeInLog();
      return end;
    } finally {
      copy.close();
    }
  }

  /** Copies what can still be read of a damaged database, maybe the only copy of a file. Answers where it ends. */
  async salvage(dbPath: string, from = 1): Promise<number> {
    const openDatabase = this.#options.openDamaged;
    const damaged = new HostChunkStorage({ ...this.#options, dbPath, openDatabase });
    try {
      await this.#copyOwners(damaged).catch(() => this.owners.lookUpAgain());
      // Fails here for a file that does not open: below, each place in it would be tried in vain.
      await damaged.database.open();
      return await this.#copyReadable(damaged, from);
    } finally {
      damaged.close();
    }
  }

  /** Copies the chunks that can be read, by their place in the file: the lists of their hashes may be damaged too. */
  async #copyReadable(damaged: HostChunkStorage, from: number): Promise<number> {
    const sql = 'SELECT rowid, * FROM ChunkContents WHERE rowid >= ? ORDER BY rowid LIMIT 1';
    let at = from;
    for (let failures = 0; failures < MOST_HIDDEN_CHUNKS; at++) {
      const row = await damaged
        .#transfer((db) => db.get<StoredContents>(sql, [at]) ?? 'end')
        .catch(() => undefined);
      if (row === 'end') break;
      failures = row ? 0 : failures + 1;
      if (!row) continue;
      at = row.rowid;
      const bytes = bufferToBytes(row.bytes);
      if (hashBytes(bytes) === row.hash) await this.put(row.hash, bytes);
    }
    return at;
  }

  async #copyOwners(damaged: HostChunkStorage): Promise<void> {
    let page = await damaged.list();
    while (page.length > 0) {
      const hashes = page.map(({ hash }) => hash);
      await this.owners.copyFrom(damaged.database, hashes);
      page = await damaged.list({ after: hashes.at(-1) });
    }
  }

  /** The next use opens it again. */
  close(): void {
    this.database.close();
  }

  /** Looks again whatever the folder had: a download may have brought the chunk meanwhile. */
  async #findOrAdopt<Found>(hash: string, find: () => Promise<Found>): Promise<Found> {
    const found = await find();
    if (found) return found;
    await this.adopt(hash);
    return find();
  }

  #read(hash: string): Promise<Uint8Array | undefined> {
    return this.#transfer((db) => {
      const sql = 'SELECT bytes FROM ChunkContents WHERE hash = ?';
      const row = db.get<{ bytes: Uint8Array }>(sql, [hash]);
      return row && bufferToBytes(row.bytes);
    });
  }

  /** Reads or writes one chunk in each turn: the driver blocks, and a large file would hold up everything. */
  #transfer<Result>(work: (db: ChunkConnection) => Result): Promise<Result> {
    return this.#transfers.run(this, async () => {
      await nextTurn();
      return work(await this.database.open());
    });
  }
}

/** Fails for a disk that so many bytes more would fill. */
export async function assertRoomIn(folder: string, byteCount = 0): Promise<void> {
  const { blocks, bavail, bsize } = await statfs(folder);
  const isUnknown = blocks === 0; // as on some network drives
  if (isUnknown || bavail * bsize >= byteCount + ROOM_LEFT_BYTES) return;
  throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' });
}

const LISTED_AND_OLD = `FROM Chunks WHERE hash ${IN_LIST} AND storedAt < ?`;
