import { statSync } from 'node:fs';
import { isDamageError, isWrongKeyError, openForReading } from './encrypted-file';
import { storeFilePath } from './paths';

/** "stale": the store is there, and none of the keys opens it. */
export type PersonalDbProbeResult = 'none' | 'stale' | { opensWith: string };

export function probePersonalDb(
  userId: string,
  candidateKeys: readonly string[],
): PersonalDbProbeResult {
  if (!personalDbExists(userId)) return 'none';
  const opensWith = candidateKeys.find((key) => personalDbOpensWith(userId, key));
  return opensWith === undefined ? 'stale' : { opensWith };
}

export function personalDbExists(userId: string): boolean {
  return statSync(storeFilePath(userId), { throwIfNoEntry: false }) !== undefined;
}

/**
 * Fails when the file is locked or unreadable. Taking that for a wrong key would have the user's
 * stores set aside and their key replaced, for good.
 */
export function personalDbOpensWith(userId: string, dbSecret: string): boolean {
  if (!dbSecret || !personalDbExists(userId)) return false;
  try {
    openForReading(storeFilePath(userId), dbSecret).close();
    return true;
  } catch (error) {
    if (isWrongKeyError(error)) return false;
    if (isDamageError(error)) return true;
    throw error;
  }
}
