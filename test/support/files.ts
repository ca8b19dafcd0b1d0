import { randomBytes } from 'node:crypto';
import { FileService, type FileServiceOptions } from '../../orvel-device/files/file-service';
import {
  type HostChunkStorage,
  hostChunkStorage,
} from '../../orvel-device/files/host-chunk-storage';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { newid } from '../../sdk/util/ids';
import { Connection } from '../../server/database/connection';
import { openDamaged, openForWriting } from '../../server/database/encrypted-file';
import { chunkDbPath, legacyFilesDir, migrationRecordPath } from '../../server/database/paths';
import { userDatabaseFiles } from '../../server/database/user-files';
import { ensureScratchHome, TEST_DB_SECRET } from './database';
import type { TestUser } from './user-context';

/** Random bytes that fill that many chunks; a fraction leaves the last one short. */
export function contentOf(chunkCount: number): Uint8Array {
  return new Uint8Array(randomBytes(Math.round(chunkCount * FILE_CHUNK_SIZE)));
}

/** The host's chunk store, with a clock of the test's choosing. */
export function testChunkStorage(now?: () => number, userId = newid()): HostChunkStorage {
  ensureScratchHome();
  return hostChunkStorage({
    userId,
    now,
    dbPath: chunkDbPath(userId),
    getDbSecret: () => TEST_DB_SECRET,
    openDatabase: (path, key) => new Connection(openForWriting(path, key)),
    openDamaged: (path, key) => new Connection(openDamaged(path, key)),
    legacyFilesDir: legacyFilesDir(),
    localAccountIds: () => [userId],
    migrationRecordPath,
  });
}

/** A process has one chunk store in use: `install` says whose turn it is. By default nobody may read. */
export function testFileService(
  { userId, userContext, databaseOf }: Pick<TestUser, 'userId' | 'userContext' | 'databaseOf'>,
  options: Partial<FileServiceOptions> = {},
): FileService {
  return new FileService({
    userContext,
    databaseOf,
    storedGroupIds: () =>
      userDatabaseFiles(userId, () => TEST_DB_SECRET)
        .list()
        .flatMap(({ groupId }) => groupId ?? []),
    wasRead: async () => true,
    storeIdsReadableBy: async () => [],
    storage: options.storage ?? testChunkStorage(),
    ...options,
  });
}
