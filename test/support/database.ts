import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { newid } from '../../sdk/util/ids';
import { DBServer } from '../../server/database/db-server';
import { homeEnvironment, scratchFolder } from './scratch';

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

/** Keeps a scratch home that the test, or the test that started this process, has chosen. */
export function ensureScratchHome(): void {
  if (homedir().startsWith(join(tmpdir(), 'orvel-'))) return;
  Object.assign(process.env, homeEnvironment(scratchFolder()));
}
