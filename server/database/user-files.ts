import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseFiles, StoreFile } from '../../orvel-device/runtime/types';
import { hasIdForm } from '../../sdk/util/ids';
import { isDatabaseDamaged } from './damage-check';
import type { DbSecretProvider } from './db-server';
import { forgetDamage, isKnownAsDamaged } from './known-damage';
import { closeFile, removeDatabaseFile } from './open-files';
import {
  BASE_NAMESPACE,
  chunkDbPath,
  dbNamespace,
  dbsFolder,
  migrationRecordPath,
  storeFilePath,
  userFilePrefix,
} from './paths';
import { lockUserStores } from './store-lock';

const STALE_MARK = '.stale-';
const STORE_NAME = /^(?:personal|group_(?<groupId>.+))\.sqlite$/;
const PERSONAL_STORE_FILE_NAME = /^(?<namespace>.+)_(?<userId>.{25})_personal\.sqlite$/;

/** The files of a user's stores, for the runtime and the storage screens. */
export function userDatabaseFiles(userId: string, getDbSecret: DbSecretProvider): DatabaseFiles {
  return {
    async lock() {
      const lock = await lockUserStores(userId);
      settleNewChunks(userId);
      return lock;
    },
    list: () => listStores(userId),
    delete(groupId) {
      if (!hasIdForm(groupId)) throw new Error(`Not a group id: ${groupId}`);
      removeDatabaseFile(storeFilePath(userId, groupId));
    },
    async isDamaged(file) {
      const path = pathOf(userId, file);
      return isKnownAsDamaged(path) || isDatabaseDamaged(path, await getDbSecret());
    },
    setAside(file) {
      if (file === 'chunks') forgetMigration(userId);
      return setAsideFile(pathOf(userId, file)).at(-1)!;
    },
    clearNewChunks() {
      removeDatabaseFile(newChunksPath(userId));
      return newChunksPath(userId);
    },
    replaceChunks() {
      const stalePath = this.setAside('chunks');
      settleNewChunks(userId);
      return stalePath;
    },
  };
}

const newChunksPath = (userId: string) => `${chunkDbPath(userId)}.new`;

/** Puts a new chunk database in its place. While the old one is still there, the new one is half a copy. */
function settleNewChunks(userId: string): void {
  const [path, newPath] = [chunkDbPath(userId), newChunksPath(userId)];
  if (!existsSync(newPath)) return;
  if (existsSync(path)) removeDatabaseFile(newPath);
  else renameSync(newPath, path);
}

function pathOf(userId: string, file: { groupId?: string } | 'chunks'): string {
  return file === 'chunks' ? chunkDbPath(userId) : storeFilePath(userId, file.groupId);
}

function listStores(userId: string): StoreFile[] {
  return filesOfUser(userId).flatMap(({ path, nameAfterPrefix }) => {
    const match = STORE_NAME.exec(nameAfterPrefix);
    const groupId = match?.groups?.groupId;
    if (!match || (groupId && !hasIdForm(groupId))) return [];
    const journal = statSync(`${path}-wal`, { throwIfNoEntry: false });
    return {
      ...(groupId && { groupId }),
      bytes: statSync(path).size,
      ...(journal && { journalBytes: journal.size }),
    };
  });
}

function setAsideFile(path: string): string[] {
  closeFile(path);
  return setAside(['-wal', '-shm', ''].map((suffix) => path + suffix).filter(existsSync));
}

/** Renames every file of a user whose key is lost, deleting none, and answers the new paths. */
export function setAsideUserDatabases(userId: string): string[] {
  for (const { path } of filesOfUser(userId)) closeFile(path);
  forgetMigration(userId);
  // The personal store goes last, so that a move broken off half-way is found stale again.
  const personalPath = storeFilePath(userId);
  return setAside(
    filesOfUser(userId)
      .filter(({ nameAfterPrefix }) => !nameAfterPrefix.includes(STALE_MARK))
      .map(({ path }) => path)
      .sort((a, b) => Number(a === personalPath) - Number(b === personalPath)),
  );
}

/** Deletes the record that older chunks were copied into the database: the next database will not hold that copy. */
function forgetMigration(userId: string): void {
  rmSync(migrationRecordPath(userId), { force: true });
}

function setAside(paths: string[]): string[] {
  const suffix = STALE_MARK + new Date().toISOString().replace(/[:.]/g, '-');
  for (const path of paths) {
    renameSync(path, path + suffix);
    forgetDamage(path);
  }
  return paths.map((path) => path + suffix);
}

/** The accounts that share our legacy chunk folder. */
export function localAccountIds(): string[] {
  const userIds = readdirSync(dbsFolder()).flatMap((name) => {
    const { namespace, userId } = PERSONAL_STORE_FILE_NAME.exec(name)?.groups ?? {};
    if (!namespace?.startsWith(BASE_NAMESPACE) || !userId || !hasIdForm(userId)) return [];
    return process.env.FILES_DIR || namespace === dbNamespace() ? userId : [];
  });
  return [...new Set(userIds)];
}

/** The paths of the user's databases, the personal store first, but for empty ones, which any key opens. */
export function databasePathsOf(userId: string): string[] {
  const personalPath = storeFilePath(userId);
  return filesOfUser(userId)
    .flatMap(({ path }) => (path.endsWith('.sqlite') && statSync(path).size > 0 ? path : []))
    .sort((a, b) => Number(b === personalPath) - Number(a === personalPath));
}

/** Whether the personal store is missing or empty, although the user has had others here. */
export function hasLostPersonalStore(userId: string): boolean {
  const path = storeFilePath(userId);
  if (statSync(path, { throwIfNoEntry: false })?.size) return false;
  return filesOfUser(userId).some((file) => file.path !== path && statSync(file.path).size > 0);
}

function filesOfUser(userId: string): { path: string; nameAfterPrefix: string }[] {
  const folder = dbsFolder();
  const prefix = userFilePrefix(userId);
  return readdirSync(folder)
    .filter((name) => name.startsWith(prefix))
    .map((name) => ({ path: join(folder, name), nameAfterPrefix: name.slice(prefix.length) }));
}
