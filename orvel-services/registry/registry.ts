import { z } from 'zod';
import { newToken } from '../../sdk/crypto/keys';
import type { SignedObject } from '../../sdk/crypto/signatures';
import type { AccountStatementCheck } from '../../sdk/identity/account-statements';
import type { AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import { findSuccession } from '../../sdk/identity/key-succession';
import type { UserAddress } from '../../sdk/services/addresses';
import { type AnchorSession, NO_SESSION_MESSAGE } from '../../sdk/services/registry';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { Refusal } from '../../sdk/util/errors';
import type { ServiceDatabase } from '../database';
import { keyOnRecord, newRecord, type RegistryRecord, withKey } from './record';

export interface SignedRequest {
  userId: string;
  signed: SignedObject;
}

interface Session {
  userId: string;
  email: string | undefined;
  endsAt: number;
}

const SESSION_SECONDS = 600;
const STATEMENT_LIFETIME_MS = 5 * 60_000;
const MAX_REMEMBERED = 100_000;
const OTHER_KEY = 'This user id is registered with the service under another key';
const datedSchema = z.object({ issuedAt: z.coerce.date() });

/** The registered users' records, and the two ways to prove a right to one: its key, or an open session. */
export class Registry {
  readonly #maxCount: number;
  readonly #selectKey;
  readonly #select;
  readonly #save;
  readonly #sessionsByToken = new BoundedMap<string, Session>(MAX_REMEMBERED);
  readonly #usedStatements = new BoundedMap<string, true>(MAX_REMEMBERED);
  #count: number;

  constructor(database: ServiceDatabase, maxCount: number) {
    database.exec(`CREATE TABLE IF NOT EXISTS registry (
      userId TEXT PRIMARY KEY,
      publicKey TEXT NOT NULL,
      record TEXT NOT NULL
    )`);
    this.#maxCount = maxCount;
    this.#count = database.prepare<[], number>('SELECT count(*) FROM registry').pluck().get()!;
    const select = (column: string) =>
      database.prepare<[string], string>(`SELECT ${column} FROM registry WHERE userId = ?`).pluck();
    this.#selectKey = select('publicKey');
    this.#select = select('record');
    this.#save = database.prepare('INSERT OR REPLACE INTO registry VALUES (?, ?, ?)');
  }

  /** The key that has the user's mailbox. */
  keyOf(userId: string): string | undefined {
    return this.#selectKey.get(userId);
  }

  isRegistered({ userId, publicKey }: UserAddress): boolean {
    return this.keyOf(userId) === publicKey;
  }

  find(userId: string): RegistryRecord | undefined {
    const stored = this.#select.get(userId);
    return stored === undefined ? undefined : JSON.parse(stored);
  }

  /**
   * Binds a user id to its first key, and then to whichever that key has handed over to: a user with
   * anchors of their own rotates without us.
   */
  register(user: UserAddress, handOvers: readonly AnchorKeyEntry[]): RegistryRecord {
    const { userId, publicKey } = user;
    const record = this.find(userId);
    if (!record) return this.save(newRecord(userId, publicKey));
    if (this.isRegistered(user)) return record;
    const recordPublicKey = keyOnRecord(record);
    const entry = handOvers.find((each) => each.publicKey === publicKey);
    // A device that connects cannot undo a recovery that waits.
    const isWaiting = this.keyOf(userId) !== recordPublicKey;
    const succession =
      entry && !isWaiting && findSuccession({ userId, recordPublicKey, entry, handOvers });
    if (!succession) throw new Refusal(OTHER_KEY);
    return this.save(succession.reduce(withKey, record));
  }

  /** Saves a record. Its caller must have awaited nothing since reading it. */
  save(record: RegistryRecord): RegistryRecord {
    const { userId, recovery, currentKey } = record;
    const isNew = this.keyOf(userId) === undefined;
    if (isNew && this.#count >= this.#maxCount) {
      throw new Refusal('The service takes no more accounts');
    }
    // A recovered key gets the mailbox at once, for its new invites; a contest takes it back.
    const publicKey = recovery?.isContested ? recovery.replacedKey : currentKey.publicKey;
    this.#save.run(userId, publicKey, JSON.stringify(record));
    if (isNew) this.#count++;
    return record;
  }

  /** The record that this key may manage. A user without one gets a new one, not yet saved. */
  managedBy(userId: string, publicKey: string): RegistryRecord {
    const record = this.find(userId) ?? newRecord(userId, publicKey);
    if (keyOnRecord(record) === publicKey) return record;
    throw new Refusal(
      record.currentKey.publicKey === publicKey && record.recovery
        ? 'A recovered key can do this only after the waiting time'
        : OTHER_KEY,
    );
  }

  /** The record whose key has just signed this request. A request that changes it counts once. */
  signedFor(
    { userId, signed }: SignedRequest,
    verify: (check: AccountStatementCheck) => boolean,
    { isRead = false } = {},
  ): RegistryRecord {
    if (!verify({ signed, userId, recordPublicKey: signed.publicKey })) {
      throw new Refusal('The request is not signed for this purpose');
    }
    const issuedAt = datedSchema.safeParse(signed.contents).data?.issuedAt.getTime() ?? 0;
    if (Math.abs(Date.now() - issuedAt) > STATEMENT_LIFETIME_MS) {
      throw new Refusal("The request is out of date; check this device's clock");
    }
    const { publicKey } = signed;
    // A user who has just recovered the account sees what is bound to it, though they may not change that yet.
    const stored = isRead && this.isRegistered({ userId, publicKey }) && this.find(userId);
    const record = stored || this.managedBy(userId, publicKey);
    if (isRead) return record;
    const use = `${userId} ${issuedAt}`; // not the signature's text, which has several spellings
    if (this.#usedStatements.has(use)) throw new Refusal('The request has been made before');
    this.#usedStatements.set(use, true);
    return record;
  }

  openSession({ userId, email }: RegistryRecord): AnchorSession {
    const token = newToken();
    this.#sessionsByToken.set(token, {
      userId,
      email,
      endsAt: Date.now() + SESSION_SECONDS * 1000,
    });
    return { token, expiresIn: SESSION_SECONDS };
  }

  /** The user's record, if the session is open. A new email ends all sessions: it may have been set in one. */
  inSession({ userId, token }: { userId: string; token: string }): RegistryRecord {
    const session = this.#sessionsByToken.get(token);
    const record = this.find(userId);
    const isOpen = session?.userId === userId && Date.now() < session.endsAt;
    if (record && isOpen && session.email === record.email) return record;
    throw new Refusal(NO_SESSION_MESSAGE);
  }
}
