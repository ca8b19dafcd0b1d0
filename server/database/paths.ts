import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { getOrvelAppDir } from '../base/host-paths';

export const BASE_NAMESPACE = 'OrvelDB';
const DB_EXTENSION = '.sqlite';

/** A store's path, without the extension. Without a group id, the personal store's. */
export function getDbPath(userId: string, groupId?: string): string {
  const store = groupId ? `group_${asNamePart(groupId)}` : 'personal';
  return join(dbsFolder(), userFilePrefix(userId) + store);
}

export function storeFilePath(userId: string, groupId?: string): string {
  return getDbPath(userId, groupId) + DB_EXTENSION;
}

export function chunkDbPath(userId: string): string {
  return join(dbsFolder(), `${userFilePrefix(userId)}chunks${DB_EXTENSION}`);
}

/** The lock's name lacks the user's prefix: set aside with the stores, a lock that is held would bar nobody. */
export function storeLockPath(userId: string): string {
  return join(dbsFolder(), `${dbNamespace()}_${asNamePart(userId)}.lock`);
}

/** The folder in which older builds kept the chunks of every account, as files. */
export function legacyFilesDir(): string {
  const { FILES_DIR, DB_NAME } = process.env;
  return resolve(FILES_DIR || join(getOrvelAppDir(), DB_NAME ? `files_${DB_NAME}` : 'files'));
}

/** Says that the account's legacy chunks have been copied into its chunk database and verified. */
export function migrationRecordPath(userId: string): string {
  return join(legacyFilesDir(), 'migrated', `${asNamePart(userId)}.json`);
}

export function dbsFolder(): string {
  const folder = resolve(process.env.NODE_ENV === 'test' ? '.' : getOrvelAppDir(), 'dbs');
  mkdirSync(folder, { recursive: true });
  return folder;
}

export function dbNamespace(): string {
  const { DB_NAME } = process.env;
  return DB_NAME ? `${BASE_NAMESPACE}_${DB_NAME}` : BASE_NAMESPACE;
}

export function userFilePrefix(userId: string): string {
  return `${dbNamespace()}_${asNamePart(userId)}_`;
}

/** Lets only ids into file names: clients and peers send them, and must not lead us out of the folder. */
function asNamePart(id: string): string {
  if (!/^[\w-]+$/.test(id)) throw new Error(`Not an id: ${id}`);
  return id;
}
