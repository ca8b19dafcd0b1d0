// The anchor registry's rules, as functions on one user's record. They mirror what devices do: a
// rotation takes effect at once, while the key that a recovery replaces stays the key on record
// until the waiting time has passed uncontested. So a thief who reads the mailbox cannot lock the
// owner out, and the owner takes the account back by rotating.
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import type { AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { type SignedKeyContest, verifyKeyContest } from '../../sdk/identity/key-contest';
import { lineageOf, verifySuccession } from '../../sdk/identity/key-succession';
import { recoveryDelayMs } from '../../sdk/key-resolution/recovery-wait';
import type { RegistryView } from '../../sdk/services/registry';
import { Refusal } from '../../sdk/util/errors';

export interface RegistryRecord {
  readonly userId: string;
  readonly currentKey: AnchorKeyEntry;
  /** Oldest first. */
  readonly formerKeys: readonly FormerKey[];
  /** The hand-overs that led to the current key and to the key on record. */
  readonly handOvers: readonly AnchorKeyEntry[];
  readonly anchors: AnchorRef[];
  readonly updatedAt: string;
  /** Present while the current key stands without a hand-over from the key on record. */
  readonly recovery?: { replacedKey: string; at: number; isContested: boolean };
  readonly contests: SignedKeyContest[];
  readonly email?: string;
  readonly passkeys: readonly Passkey[];
}

export interface Passkey {
  id: string;
  /** COSE, in base64url. */
  publicKey: string;
  counter: number;
  site: string;
}

export interface FormerKey {
  publicKey: string;
  status: 'retired' | 'revoked';
  /** Whether the key has handed over, and so has no objection left to make. */
  hasConsented: boolean;
}

const MAX_FORMER_KEYS = 16;
/** How many contests of one key are kept. Each key has a count of its own: a thief cannot push out the owner's. */
const MAX_CONTESTS_PER_KEY = 8;
const MAX_STATEMENT_LENGTH = 512;

export function newRecord(userId: string, publicKey: string): RegistryRecord {
  const now = new Date().toISOString();
  const currentKey = { publicKey, issuedAt: now };
  return {
    userId,
    currentKey,
    formerKeys: [],
    handOvers: [],
    anchors: [],
    updatedAt: now,
    contests: [],
    passkeys: [],
  };
}

/** Whether the user has done more than register. Of others, the registry tells nobody. */
export function isInUse({ anchors, contests, email, passkeys }: RegistryRecord): boolean {
  return email !== undefined || [anchors, contests, passkeys].some(({ length }) => length > 0);
}

/** The key that may change the email and the passkeys. */
export function keyOnRecord({ currentKey, recovery }: RegistryRecord): string {
  const isHeldBack =
    recovery?.isContested || Date.now() < (recovery?.at ?? -Infinity) + recoveryDelayMs();
  return recovery && isHeldBack ? recovery.replacedKey : currentKey.publicKey;
}

export function withKey(record: RegistryRecord, entry: AnchorKeyEntry): RegistryRecord {
  const { userId, currentKey, formerKeys } = record;
  if (entry.publicKey === currentKey.publicKey) return record;
  if (!derivePublicBoxKey(entry.publicKey) || isTooLong(entry)) {
    throw new Refusal('That is not a signing key');
  }
  if (formerKeys.some(({ publicKey }) => publicKey === entry.publicKey)) {
    throw new Refusal('That key has been replaced before');
  }
  const recordKey = keyOnRecord(record);
  const signer = [recordKey, currentKey.publicKey].find((recordPublicKey) =>
    verifySuccession({ userId, recordPublicKey, entry }),
  );
  if (entry.authorizedBy && !signer) {
    throw new Refusal("The hand-over is not signed by this account's key");
  }

  const isRoutine = signer === currentKey.publicKey && (entry.reason ?? 'rotation') === 'rotation';
  const replaced: FormerKey = {
    publicKey: currentKey.publicKey,
    status: isRoutine ? 'retired' : 'revoked',
    hasConsented: false,
  };
  const kept = [...formerKeys, replaced]
    .map((key) => (key.publicKey === signer ? { ...key, hasConsented: true } : key))
    .filter(
      ({ publicKey }, at, all) => publicKey === recordKey || all.length - at <= MAX_FORMER_KEYS,
    );
  const isContested = record.recovery?.isContested ?? false;
  const handOvers = [...record.handOvers, currentKey];
  const onRecord = signer !== recordKey && handOvers.find((each) => each.publicKey === recordKey);
  const lineages = [entry, onRecord || entry].map((each) => lineageOf(each, handOvers));
  return {
    ...record,
    currentKey: entry,
    formerKeys: kept,
    handOvers: [...new Set(lineages.flat())].filter((each) => each !== entry && each.authorizedBy),
    updatedAt: new Date().toISOString(),
    recovery:
      signer === recordKey ? undefined : { replacedKey: recordKey, at: Date.now(), isContested },
    contests: record.contests.filter((contest) =>
      kept.some((key) => key.publicKey === contest.publicKey),
    ),
  };
}

export function withContest(record: RegistryRecord, signed: SignedKeyContest): RegistryRecord {
  const { userId, currentKey, formerKeys, recovery, contests } = record;
  const { publicKey: signer } = signed;
  const { pendingKey } = signed.contents;
  const mayObject =
    signer === currentKey.publicKey ||
    formerKeys.some(({ publicKey, hasConsented }) => publicKey === signer && !hasConsented);
  if (
    !mayObject ||
    isTooLong(signed) ||
    !verifyKeyContest({ signed, userId, recordPublicKey: signer, pendingKey })
  ) {
    throw new Refusal("The contest is not signed by this account's key");
  }
  const ofSigner = contests.filter(
    ({ publicKey, contents }) => publicKey === signer && contents.pendingKey !== pendingKey,
  );
  // A later one is passed on, since devices count from their own first sight. It wins nothing back
  // here: whoever finds a lost key a year later must not get the account with it.
  const isInTime = recovery?.replacedKey === signer && keyOnRecord(record) === signer;
  return {
    ...record,
    recovery: isInTime ? { ...recovery, isContested: true } : recovery,
    contests: [
      ...contests.filter(({ publicKey }) => publicKey !== signer),
      ...[...ofSigner, signed].slice(-MAX_CONTESTS_PER_KEY),
    ],
  };
}

/** The document lists the current key alone: readers count every listed key as confirmed. */
export function recordToView(record: RegistryRecord): RegistryView {
  const { userId, currentKey, formerKeys, anchors, updatedAt, contests } = record;
  const handOvers = lineageOf(currentKey, record.handOvers).slice(0, -1);
  const shown = handOvers.length > 0 && { handOvers };
  return {
    document: { version: 1, userId, keys: [currentKey], anchors, updatedAt, ...shown },
    keys: [
      ...formerKeys.map(({ publicKey, status }) => ({ publicKey, status })),
      { publicKey: currentKey.publicKey, status: 'active' },
    ],
    contests,
  };
}

function isTooLong(statement: object): boolean {
  return JSON.stringify(statement).length > MAX_STATEMENT_LENGTH;
}
