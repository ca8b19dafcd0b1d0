import { FILE_COLLECTION_GRACE_MS } from '../../sdk/data/files/limits';
import type { SqlParams } from '../../sdk/orm/types';

/** An open, encrypted SQLite file. Only the host knows the driver. */
export interface ChunkConnection {
  get<Result>(sql: string, params: SqlParams): Result | undefined;
  all<Result>(sql: string, params: SqlParams): Result[];
  run(sql: string, params: SqlParams): { changes: number };
  runInTransaction<Result>(work: () => Result): Result;
  close(): void;
}

export interface ChunkDatabaseOptions {
  dbPath: string;
  getDbSecret(): string | Promise<string>;
  /** Creates the file when it is missing. */
  openDatabase(path: string, key: string): ChunkConnection;
  /** Opens a file only to read it, also one that was cut short. */
  openDamaged(path: string, key: string): ChunkConnection;
}

/** Takes a list as one JSON parameter, so that one kept statement serves every length. */
export const IN_LIST = 'IN (SELECT value FROM json_each(?))';

const SCHEMA = [
  // Apart from the bytes: SQLite would rewrite a whole megabyte to change the time beside it.
  `CREATE TABLE Chunks (hash TEXT PRIMARY KEY, size INTEGER NOT NULL, storedAt REAL NOT NULL)
    WITHOUT ROWID`,
  'CREATE TABLE ChunkContents (hash TEXT NOT NULL UNIQUE, bytes BLOB NOT NULL)',
  'CREATE TABLE ChunkTotals AS SELECT 0 AS count, 0 AS bytes',
  `CREATE TRIGGER ChunkAdded AFTER INSERT ON Chunks BEGIN
    UPDATE ChunkTotals SET count = count + 1, bytes = bytes + new.size;
  END`,
  `CREATE TRIGGER ChunkDeleted AFTER DELETE ON Chunks BEGIN
    UPDATE ChunkTotals SET count = count - 1, bytes = bytes - old.size;
    DELETE FROM ChunkContents WHERE hash = old.hash;
    DELETE FROM LeftoverChunks WHERE hash = old.hash;
    DELETE FROM ChunkOwners WHERE hash = old.hash AND sourceId = '';
  END`,
  `CREATE TABLE UnusedFiles (storeId TEXT, fileId TEXT, since REAL NOT NULL,
    PRIMARY KEY (storeId, fileId)) WITHOUT ROWID`,
  'CREATE TABLE LeftoverChunks (hash TEXT PRIMARY KEY, dueAt REAL NOT NULL) WITHOUT ROWID',
  `CREATE TABLE ChunkOwners (hash TEXT, storeId TEXT, sourceId TEXT,
    PRIMARY KEY (hash, storeId, sourceId)) WITHOUT ROWID`,
];

/** Earlier versions noted since when a chunk had been free, not when it may go. The trigger follows by itself. */
const RENAMING = [
  'ALTER TABLE ReleasedChunks RENAME TO LeftoverChunks',
  'ALTER TABLE LeftoverChunks RENAME COLUMN since TO dueAt',
  `UPDATE LeftoverChunks SET dueAt = dueAt + ${FILE_COLLECTION_GRACE_MS}`,
];

/** The file that holds an account's chunks, and what the collector remembers. Opened on first use. */
export class ChunkDatabase {
  readonly #options: ChunkDatabaseOptions;
  #connection: ChunkConnection | undefined;
  #closeCount = 0;

  constructor(options: ChunkDatabaseOptions) {
    this.#options = options;
  }

  async open(): Promise<ChunkConnection> {
    if (this.#connection) return this.#connection;
    const closeCount = this.#closeCount;
    const key = await this.#options.getDbSecret();
    // Closed meanwhile: going on would bring back a file that has just been set aside.
    if (closeCount !== this.#closeCount) throw new Error('Chunk database not open');
    this.#connection ??= this.#connect(key);
    return this.#connection;
  }

  /** The open connection, at once. Fails when there is none. */
  opened(): ChunkConnection {
    if (!this.#connection) throw new Error('Chunk database not open');
    return this.#connection;
  }

  /** Brings what a crash has left in the log into the file itself. Renamed, that would find its log no more. */
  async takeInLog(): Promise<void> {
    (await this.open()).get('PRAGMA wal_checkpoint(TRUNCATE)', []);
  }

  /** The next use opens it again. */
  close(): void {
    this.#closeCount++;
    this.#connection?.close();
    this.#connection = undefined;
  }

  #connect(key: string): ChunkConnection {
    const connection = this.#options.openDatabase(this.#options.dbPath, key);
    try {
      const has = (table: string) =>
        connection.get('SELECT 1 FROM sqlite_master WHERE name = ?', [table]);
      if (!has('Chunks')) build(connection);
      if (has('ReleasedChunks')) takeOver(connection);
      return connection;
    } catch (error) {
      connection.close();
      throw error;
    }
  }
}

function build(connection: ChunkConnection): void {
  // Freed chunks go back to the disk at once: a later VACUUM would have to copy every other one.
  connection.run('PRAGMA auto_vacuum = FULL', []);
  connection.run('VACUUM', []);
  runAll(connection, SCHEMA);
}

/** On a full disk, or in a damaged file, this fails: what is there can be read all the same. */
function takeOver(connection: ChunkConnection): void {
  try {
    runAll(connection, RENAMING);
  } catch (error) {
    console.warn('Could not take over the file store of an earlier version:', error);
  }
}

function runAll(connection: ChunkConnection, statements: readonly string[]): void {
  connection.runInTransaction(() => {
    for (const sql of statements) connection.run(sql, []);
  });
}
