import Database from 'better-sqlite3-multiple-ciphers';
import { Emitter } from '../../sdk/events/events';

/** Whether the key does not open the file. SQLite says the same of a file that is no database, but not of a busy one. */
export function isWrongKeyError(error: unknown): boolean {
  return error instanceof Database.SqliteError && error.code === 'SQLITE_NOTADB';
}

/** Whether the key has opened the file, but a page that was read since is not as it was written. */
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

/** Advice on a damaged file, for the end of the error text. Of a personal store, the boot tells. */
function adviceOnDamage(path: string): string {
  const [, groupId] = /_group_([\w-]+)\.sqlite$/.exec(path) ?? [];
  if (groupId) {
    return `. The database of the group ${groupId} is damaged. Connect another device that has the group, open the group in the window, and choose Delete Local Database, which is under Settings → Advanced if the group still opens. It is fetched again then.`;
  }
  return path.endsWith('_chunks.sqlite')
    ? '. The database with the contents of your files is damaged. Choose Delete Local Database under Settings → Advanced. What can still be read is kept, and the rest is fetched again from other devices that have it.'
    : '';
}

export function isKnownAsDamaged(path: string): boolean {
  return damagedPaths.has(path);
}

/** Called once another file has taken the damaged one's place, or another key has opened it. */
export function forgetDamage(path: string): void {
  damagedPaths.delete(path);
}
