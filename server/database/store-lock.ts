import { sleep } from '../../sdk/util/timers';
import { type FileLock, tryLockFile } from './file-lock';
import { storeLockPath } from './paths';

const RETRY_MS = 100;

/** Waits until no other process has the user's stores open: the two would share one device id. */
export async function lockUserStores(userId: string): Promise<FileLock> {
  const path = storeLockPath(userId);
  let lock = tryLockFile(path);
  if (!lock) console.warn("Waiting for another Orvel process to close this user's databases");
  while (!lock) {
    await sleep(RETRY_MS);
    lock = tryLockFile(path);
  }
  return lock;
}
