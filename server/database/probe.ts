import { statSync } from 'node:fs';
import { errorMessage } from '../../sdk/util/errors';
import { readApart } from './apart-statement';
import { assertWritable, isDamageError, isWrongKeyError, openForReading } from './encrypted-file';
import { storeFilePath } from './paths';
import { databasePathsOf } from './user-files';

/** "stale": the store is there, and none of the keys opens it or any other database of the user. */
export type PersonalDbProbeResult = 'none' | 'stale' | { opensWith: string };

export function probePersonalDb(
  userId: string,
  candidateKeys: readonly string[],
): PersonalDbProbeResult {
  assertWritable(storeFilePath(userId));
  if (!personalDbExists(userId)) return 'none';
  // Without its first page a file looks as if the key were wrong, but the others know the key too.
  for (const path of [storeFilePath(userId), ...databasePathsOf(userId)]) {
    const opensWith = candidateKeys.find((key) => opensWithKey(path, key));
    if (opensWith !== undefined) return { opensWith };
  }
  return 'stale';
}

/**
 * Reads all of the personal store, in a process of its own: the key opens one that has lost only later pages.
 * When that cannot be told, the store counts as whole.
 */
export async function isPersonalDbDamaged(userId: string, key: string): Promise<boolean> {
  if (!personalDbExists(userId)) return false;
  const order = { path: storeFilePath(userId), key, sql: 'PRAGMA quick_check' };
  let isDamaged = false;
  try {
    await readApart(order, ([finding]) => {
      // Only these are about pages. Others tell of a value that its column should not have.
      isDamaged = String(finding).startsWith('***');
      return !isDamaged;
    });
  } catch (error) {
    return /malformed|not a database/.test(errorMessage(error));
  }
  return isDamaged;
}

export function personalDbExists(userId: string): boolean {
  return statSync(storeFilePath(userId), { throwIfNoEntry: false })?.isFile() ?? false;
}

/**
 * Fails when the file is locked or unreadable. Taking that for a wrong key would have the user's
 * stores set aside and their key replaced, for good.
 */
function opensWithKey(path: string, dbSecret: string): boolean {
  if (!dbSecret) return false;
  try {
    openForReading(path, dbSecret).close();
    return true;
  } catch (error) {
    if (isWrongKeyError(error)) return false;
    if (isDamageError(error)) return true;
    throw error;
  }
}
