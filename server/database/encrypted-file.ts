import { createHash } from 'node:crypto';
import { accessSync, closeSync, constants, fdatasyncSync, openSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { JOURNAL_SIZE_LIMIT_BYTES } from '../../orvel-device/store/journal';
import { Emitter } from '../../sdk/events/events';
import { MachineFault } from '../base/machine-faults';

export type SqliteConnection = Database.Database;

/** 32 random bytes in base64url, as the credential store makes them. */
const GENERATED_KEY = /^[\w-]{43}$/;

/** The size of a page. Each is sealed by itself, so fewer and larger ones make a catch-up faster. */
const PAGE_BYTES = 16 * 1024;
/** The length at which a commit copies the write-ahead log into the file, which takes some 50 ms. */
const LONGEST_LOG_PAGES = 2000;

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

/** A wrong key cannot be told from a file that is no database, but both can from a busy one. */
export function isWrongKeyError(error: unknown): boolean {
  return error instanceof Database.SqliteError && error.code === 'SQLITE_NOTADB';
}

/** The key has opened the file, and a page that was read since is not as it was written. */
export function isDamageError(error: unknown): boolean {
  return error instanceof Database.SqliteError && error.code.startsWith('SQLITE_CORRUPT');
}

const damagedPaths = new Set<string>();

/** The path of a file that turns out to be damaged. It is told once. */
export const fileDamaged = new Emitter<string>('fileDamaged');

/** Runs one access to a file. When it turns out that it cannot be read, the file is remembered. */
export function noticingDamage<Result>(path: string, access: () => Result): Result {
  try {
    return access();
  } catch (error) {
    if (isDamageError(error) || isWrongKeyError(error)) {
      if (!damagedPaths.has(path)) void fileDamaged.emit(path);
      damagedPaths.add(path);
      if (error instanceof Error) error.message += adviceOnDamage(path);
    }
    throw error;
  }
}

const personalAdviceByPath = new Map<string, string>();

/** Sets the advice on a damaged personal store. Only the boot knows it: it depends on the sign-in. */
export function setAdviceOnPersonalStore(path: string, advice: string): void {
  personalAdviceByPath.set(path, `. ${advice}`);
}

/** Advice on a damaged file. It ends the error text, in the window or a terminal. */
function adviceOnDamage(path: string): string {
  const [, groupId] = /_group_([\w-]+)\.sqlite$/.exec(path) ?? [];
  if (groupId) {
    return `. The database of the group ${groupId} is damaged. Connect another device that has the group, open the group in the window, and choose Delete Local Database, which is under Settings → Advanced if the group still opens. It is fetched again then.`;
  }
  return path.endsWith('_chunks.sqlite')
    ? '. The database with the contents of your files is damaged. Choose Delete Local Database under Settings → Advanced. What can still be read is kept, and the rest is fetched again from other devices that have it.'
    : (personalAdviceByPath.get(path) ?? '');
}

export function isKnownAsDamaged(path: string): boolean {
  return damagedPaths.has(path);
}

/** Called once another file has taken the damaged one's place. */
export function forgetDamage(path: string): void {
  damagedPaths.delete(path);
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
