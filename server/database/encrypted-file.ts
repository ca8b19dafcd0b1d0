import { createHash } from 'node:crypto';
import { accessSync, closeSync, constants, fdatasyncSync, openSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { JOURNAL_SIZE_LIMIT_BYTES } from '../../orvel-device/store/journal';
import { MachineFault } from '../base/machine-faults';
import { noticingDamage } from './known-damage';

export type SqliteConnection = Database.Database;

/** 32 random bytes in base64url, as the credential store makes them. */
const GENERATED_KEY = /^[\w-]{43}$/;

/** The size of a page. Each is sealed by itself, so fewer and larger ones make a catch-up faster. */
const PAGE_BYTES = 16 * 1024;
/** The length at which a commit copies the write-ahead log into the file, which takes some 15 ms. */
const LONGEST_LOG_PAGES = 500;

/** Creates the file when it is missing. */
export function openForWriting(path: string, key: string): SqliteConnection {
  assertWritable(path);
  return openWithKey(path, key, {}, (connection) => {
    connection.pragma(`page_size = ${PAGE_BYTES}`); // a file that exists keeps its own
    connection.pragma('journal_mode = WAL');
    connection.pragma(`wal_autocheckpoint = ${LONGEST_LOG_PAGES}`);
    connection.pragma(`journal_size_limit = ${JOURNAL_SIZE_LIMIT_BYTES}`);
    // The driver's default for a write-ahead log may lose the last commits when the power fails.
    connection.pragma('synchronous = FULL');
  });
}

/** Fails with advice where a file may not be written. SQLite would open it all the same, and each write fail. */
export function assertWritable(path: string): void {
  for (const each of [dirname(path), path, `${path}-wal`, `${path}-shm`]) {
    try {
      accessSync(each, constants.W_OK);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') continue;
      const advice = `Check that ${dirname(path)} and all in it belong to you and can be written, and try again.`;
      throw new MachineFault(`Orvel may not write to ${each}. ${advice}`);
    }
  }
}

/** Fails unless the key opens the file. The journal mode is kept in the file, by its writer. */
export function openForReading(path: string, key: string): SqliteConnection {
  return openWithKey(path, key, { readonly: true });
}

/** Opens what is left of a file. SQLite refuses one that is shorter than it was, unless its schema may be written. */
export function openDamaged(path: string, key: string): SqliteConnection {
  return openWithKey(path, key, {}, (connection) => {
    connection.unsafeMode(); // without this, the next has no effect
    connection.pragma('writable_schema = ON');
  });
}

/** Brings the commits in the write-ahead log to the disk. */
export function flushLog(path: string): void {
  const log = openSync(`${path}-wal`, 'r+');
  try {
    fdatasyncSync(log);
  } finally {
    closeSync(log);
  }
}

/** The path of the SQLite driver, for another thread or process, which loads it by itself. */
export function findDriver(): string {
  return createRequire(import.meta.url).resolve('better-sqlite3-multiple-ciphers');
}

/** The statements that every connection to a store runs first. */
export function unlockingPragmas(key: string): string[] {
  // SQLite takes an empty key as the wish to store everything in the clear.
  if (!key) throw new Error('The database key is empty');
  // `temp_store`: a large sort would otherwise spill its rows into a temporary file, in the clear.
  return ["cipher = 'aegis'", `key = '${keyToLiteral(key)}'`, 'temp_store = MEMORY'];
}

function openWithKey(
  path: string,
  key: string,
  options: Database.Options,
  setUp?: (connection: SqliteConnection) => void,
): SqliteConnection {
  const pragmas = unlockingPragmas(key);
  const connection = new Database(path, options);
  try {
    noticingDamage(path, () => {
      for (const pragma of pragmas) connection.pragma(pragma);
      setUp?.(connection);
      // Reads something: only that proves the key, and only a writer that has read clears the log away on closing.
      connection.prepare('SELECT count(*) FROM sqlite_master').get();
    });
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

/** Writes a key as SQL. Stretching it costs some 50 ms, and only a typed one gains by that. */
function keyToLiteral(key: string): string {
  if (!GENERATED_KEY.test(key)) return key.replaceAll("'", "''");
  return `raw:${createHash('sha256').update(key).digest('hex')}`;
}
