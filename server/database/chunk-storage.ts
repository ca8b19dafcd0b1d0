/*
 * Joins the general chunk storage to this host's encrypted SQLite files, paths and accounts. The
 * storage gets functions for opening a database, so it decides itself when to open one and whether
 * to open it as damaged.
 */
import {
  type HostChunkStorage,
  hostChunkStorage,
} from '../../orvel-device/files/host-chunk-storage';
import { Connection } from './connection';
import type { DbSecretProvider } from './db-server';
import { openDamaged, openForWriting } from './encrypted-file';
import { trackOpenFile } from './open-files';
import { chunkDbPath, legacyFilesDir, migrationRecordPath } from './paths';
import { localAccountIds } from './user-files';

/** The account's chunks: keyed like its stores, beside them, and set aside with them. */
export function buildChunkStorage(userId: string, getDbSecret: DbSecretProvider): HostChunkStorage {
  const dbPath = chunkDbPath(userId);
  const storage = hostChunkStorage({
    userId,
    dbPath,
    getDbSecret,
    openDatabase: (path, key) => new Connection(openForWriting(path, key)),
    openDamaged: (path, key) => new Connection(openDamaged(path, key)),
    legacyFilesDir: legacyFilesDir(),
    localAccountIds,
    migrationRecordPath,
  });
  // The file may be open when the account's databases are set aside, so the storage is registered
  // under its path.
  trackOpenFile(storage, dbPath);
  return storage;
}
