import { assertWritable, openForReading } from './encrypted-file';
import { forgetDamage, isDamageError, isWrongKeyError } from './known-damage';
import { storeFilePath } from './paths';
import { databasePathsOf } from './user-files';

/** "none": the user has no databases here. "stale": they have, and none of the keys opens any. */
export type DatabaseProbeResult = 'none' | 'stale' | { opensWith: string };

export function probeUserDatabases(
  userId: string,
  candidateKeys: readonly string[],
): DatabaseProbeResult {
  assertWritable(storeFilePath(userId));
  // The key is tried on every file: one that has lost its first page looks as if the key were wrong.
  const paths = databasePathsOf(userId);
  for (const path of paths) {
    const opensWith = candidateKeys.find((key) => opensWithKey(path, key));
    if (opensWith !== undefined) return { opensWith };
  }
  return paths.length > 0 ? 'stale' : 'none';
}

/** Fails when the file is locked or unreadable. Taken for a wrong key, that would set the stores aside for good. */
function opensWithKey(path: string, dbSecret: string): boolean {
  if (!dbSecret) return false;
  try {
    openForReading(path, dbSecret).close();
    forgetDamage(path); // an earlier key, tried before, made it look damaged
    return true;
  } catch (error) {
    if (isWrongKeyError(error)) return false;
    if (isDamageError(error)) return true;
    throw error;
  }
}
