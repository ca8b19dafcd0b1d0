import { writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { newid } from '../../sdk/util/ids';
import { DBServer } from '../../server/database/db-server';
import { storeFilePath } from '../../server/database/paths';
import { homeEnvironment, scratchFolder } from './scratch';
import type { TestUser } from './user-context';

export interface TestStore {
  /** A new user unless given. The same ids name the same file again. */
  userId?: string;
  groupId?: string;
  dbSecret?: string;
}

/** Of the generated kind, and the same in every process, so that a restart can open the files. */
export const TEST_DB_SECRET = 'test-database-secret'.padEnd(43, '0');

/** A real encrypted store in a scratch home. It opens on its first asynchronous call. */
export function testDatabase({
  userId = newid(),
  groupId,
  dbSecret = TEST_DB_SECRET,
}: TestStore = {}): DBServer {
  ensureScratchHome();
  return new DBServer(() => dbSecret, userId, groupId);
}

/** The same, ready for synchronous calls. */
export async function openTestDatabase(store?: TestStore): Promise<DBServer> {
  const db = testDatabase(store);
  await db.openDb();
  return db;
}

/** As a failing disk would: the store's next use finds it damaged. */
export function damageStore(
  { userId, databaseOf }: Pick<TestUser, 'userId' | 'databaseOf'>,
  groupId: string,
): void {
  databaseOf(groupId).close();
  writeFileSync(storeFilePath(userId, groupId), 'x'.repeat(8192));
}

/** Keeps a scratch home that the test, or the test that started this process, has chosen. */
export function ensureScratchHome(): void {
  if (homedir().startsWith(join(tmpdir(), 'orvel-'))) return;
  Object.assign(process.env, homeEnvironment(scratchFolder()));
}
