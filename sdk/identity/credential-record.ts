import { z } from 'zod';
import { hashValue } from '../crypto/hashes';
import { newToken } from '../crypto/keys';
import { hasIdForm } from '../util/ids';

export const KEY_ROTATION_REASONS = ['rotation', 'compromised', 'lost'] as const;
export type KeyRotationReason = (typeof KEY_ROTATION_REASONS)[number];

/** The identity that is signed in on a host, as its keychain holds it. */
export interface CredentialRecord {
  userId: string;
  secretKey: string;
  /** The key of this host's databases. It outlives every rotation of `secretKey`. */
  dbSecret: string;
  /** Oldest first. */
  previousPublicKeys?: PreviousPublicKey[];
  /** The retired pair, kept until every secret has been wrapped anew under `secretKey`. */
  rewrapFrom?: { publicKey: string; secretKey: string };
}

export interface PreviousPublicKey {
  publicKey: string;
  replacedAt: string;
  reason?: string;
}

/** A record as a sign-in, a pairing or an earlier version hands it over. */
export interface CredentialRecordInput extends Omit<CredentialRecord, 'dbSecret' | 'rewrapFrom'> {
  dbSecret?: string;
  rewrapFrom?: Partial<CredentialRecord['rewrapFrom']>;
}

export interface KeyRotation {
  secretKey: string;
  oldPublicKey: string;
  at?: Date;
  reason?: string;
}

const LEGACY_SEPARATOR = '::';

// A damaged optional member must not sign the user out, so each one falls away by itself.
const storedRecordSchema = z.object({
  userId: z.string().min(1),
  secretKey: z.string().min(1),
  dbSecret: z.string().catch(''),
  previousPublicKeys: z.array(z.unknown()).catch([]),
  rewrapFrom: z
    .object({ publicKey: z.string(), secretKey: z.string() })
    .optional()
    .catch(undefined),
});
const previousKeySchema = z.object({ publicKey: z.string(), replacedAt: z.string() });

/** Null for a text that holds no identity, which counts as signed out. */
export function parseCredentialRecord(stored: string | null | undefined): CredentialRecord | null {
  const text = stored?.trim() ?? '';
  const record = text.startsWith('{') ? readJSONForm(text) : readLegacyForm(text);
  return record && normalizeCredentialRecord(record);
}

export function serializeCredentialRecord(record: CredentialRecordInput): string {
  return JSON.stringify(normalizeCredentialRecord(record));
}

export function normalizeCredentialRecord(
  { userId, secretKey, dbSecret, previousPublicKeys, rewrapFrom }: CredentialRecordInput,
  { freshDbSecret = false }: { freshDbSecret?: boolean } = {},
): CredentialRecord {
  const record: CredentialRecord = {
    userId,
    secretKey,
    dbSecret: dbSecret || (freshDbSecret ? newDbSecret() : legacyDbSecret(secretKey)),
  };
  if (previousPublicKeys?.length) record.previousPublicKeys = previousPublicKeys;
  if (rewrapFrom?.publicKey && rewrapFrom.secretKey) {
    record.rewrapFrom = { publicKey: rewrapFrom.publicKey, secretKey: rewrapFrom.secretKey };
  }
  return record;
}

export function rotateCredentialRecord(
  current: CredentialRecordInput,
  { secretKey, oldPublicKey, at = new Date(), reason }: KeyRotation,
): CredentialRecord {
  if (!hasIdForm(current.userId)) {
    throw new Error(`Credential record has an invalid userId: ${current.userId}`);
  }
  const retired: PreviousPublicKey = { publicKey: oldPublicKey, replacedAt: at.toISOString() };
  if (reason) retired.reason = reason;
  return normalizeCredentialRecord({
    // Normalised first: a legacy database key derives from the old secret key, not the new one.
    ...normalizeCredentialRecord(current),
    secretKey,
    previousPublicKeys: [...(current.previousPublicKeys ?? []), retired],
    rewrapFrom: { publicKey: oldPublicKey, secretKey: current.secretKey },
  });
}

export function completeCredentialRewrap(record: CredentialRecordInput): CredentialRecord {
  return normalizeCredentialRecord({ ...record, rewrapFrom: undefined });
}

export function newDbSecret(): string {
  return newToken(32);
}

/** The key under which hosts opened their databases before records carried one. */
export function legacyDbSecret(secretKey: string): string {
  return hashValue(secretKey);
}

function readJSONForm(text: string): CredentialRecordInput | null {
  try {
    const record = storedRecordSchema.parse(JSON.parse(text));
    return { ...record, previousPublicKeys: record.previousPublicKeys.filter(isPreviousKey) };
  } catch {
    return null;
  }
}

function isPreviousKey(entry: unknown): entry is PreviousPublicKey {
  return previousKeySchema.safeParse(entry).success;
}

function readLegacyForm(text: string): CredentialRecordInput | null {
  const position = text.indexOf(LEGACY_SEPARATOR);
  const secretKey = text.slice(position + LEGACY_SEPARATOR.length);
  return position > 0 && secretKey ? { userId: text.slice(0, position), secretKey } : null;
}
