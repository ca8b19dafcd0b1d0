import {
  type CredentialRecord,
  legacyDbSecret,
  newDbSecret,
} from '../../sdk/identity/credential-record';
import type { PersonalDbProbeResult } from '../database/probe';
import type { StoredRecord } from './stored-record';

export interface Credentials {
  userId: string;
  secretKey: string;
}

export interface ExistingDatabaseHooks {
  probe(userId: string, candidateDbSecrets: string[]): PersonalDbProbeResult;
  /** Answers the new paths of the user's files. */
  setAside(userId: string): string[];
}

/** Decides the database key of an identity that signs in: kept, found again, or fresh. */
export async function recordForSignIn(
  { userId, secretKey }: Credentials,
  stored: StoredRecord,
  hooks?: ExistingDatabaseHooks,
): Promise<CredentialRecord> {
  const withKey = (dbSecret: string) => ({ userId, secretKey, dbSecret });
  const current = await stored.read();
  if (current?.userId === userId) return withKey(current.dbSecret);
  const legacy = legacyDbSecret(secretKey);
  if (!hooks) return withKey(legacy);

  const allRemembered = await stored.rememberedDbSecrets(userId);
  const remembered = allRemembered.at(-1);
  const found = hooks.probe(userId, [...new Set([...allRemembered, legacy])]);
  // The probe sees the personal store only. Group stores may remain under the remembered key.
  if (found === 'none') return withKey(remembered ?? newDbSecret());
  if (found !== 'stale') return withKey(found.opensWith);

  const moved = hooks.setAside(userId);
  console.warn(
    `Database files for user ${userId} do not open with the key being installed (the key was rotated elsewhere); set aside ${moved.length} file(s) and starting fresh`,
  );
  // Goes on with the remembered key: were it replaced, nobody could ever open the old files again.
  return withKey(remembered ?? newDbSecret());
}
