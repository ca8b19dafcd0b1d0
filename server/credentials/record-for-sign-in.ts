import {
  type CredentialRecord,
  legacyDbSecret,
  newDbSecret,
} from '../../sdk/identity/credential-record';
import type { DatabaseProbeResult } from '../database/probe';
import type { StoredRecord } from './stored-record';

export interface Credentials {
  userId: string;
  secretKey: string;
}

export interface ExistingDatabaseHooks {
  probe(userId: string, candidateDbSecrets: string[]): DatabaseProbeResult;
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

  const remembered = await stored.rememberedDbSecrets(userId);
  const found = hooks.probe(userId, [...new Set([...remembered, legacy])]);
  if (typeof found === 'object') return withKey(found.opensWith);
  if (found === 'stale') {
    const moved = hooks.setAside(userId);
    console.warn(
      `Database files for user ${userId} do not open with the key being installed (the key was rotated elsewhere); set aside ${moved.length} file(s) and starting fresh`,
    );
  }
  // Never a remembered one: whoever signs in may not be its owner, and could put the files back that it opens.
  return withKey(newDbSecret());
}
