import { statSync } from 'node:fs';
import { assertWritable, openForReading } from './encrypted-file';
import { isDamageError, isWrongKeyError } from './known-damage';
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
  // The key is tried on every file: one that has lost its first page looks as if the key were wrong.
  for (const path of [storeFilePath(userId), ...databasePathsOf(userId)]) {
    const opensWith = candidateKeys.find((key) => opensWithKey(path, key));
    if (opensWith !== undefined) return { opensWith };
  }
  return 'stale';
}

function personalDbExists(userId: string): boolean {
  return statSync(storeFilePath(userId), { throwIfNoEntry: false })?.isFile() ?? false;
}

/** Fails when the file is locked or unreadable. Taken for a wrong key, that would set the stores aside for good. */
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
