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
import type { Accounts } from '../accounts';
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
const datedSchema = z.object({ issuedAt: z.coerce.date() });

/** The users' records, and the two ways to prove a right to one: its key, or an open session. */
export class Registry {
  readonly #accounts: Accounts;
  readonly #select;
  readonly #save;
  readonly #sessionsByToken = new BoundedMap<string, Session>(MAX_REMEMBERED);
  readonly #usedStatements = new BoundedMap<string, true>(MAX_REMEMBERED);

  constructor(database: ServiceDatabase, accounts: Accounts) {
    database.exec(
      'CREATE TABLE IF NOT EXISTS registry (userId TEXT PRIMARY KEY, record TEXT NOT NULL)',
    );
    this.#accounts = accounts;
    this.#select = database
      .prepare<[string], string>('SELECT record FROM registry WHERE userId = ?')
      .pluck();
    const upsert = database.prepare('INSERT OR REPLACE INTO registry VALUES (?, ?)');
    this.#save = database.transaction((record: RegistryRecord) => {
      const { userId, recovery, currentKey } = record;
      // A recovered key gets the mailbox at once, for its new invites; a contest takes it back.
      const publicKey = recovery?.isContested ? recovery.replacedKey : currentKey.publicKey;
      if (accounts.keyOf(userId)) accounts.replaceKey({ userId, publicKey });
      else accounts.register({ userId, publicKey });
      upsert.run(userId, JSON.stringify(record));
    });
  }

  find(userId: string): RegistryRecord | undefined {
    const stored = this.#select.get(userId);
    return stored === undefined ? undefined : JSON.parse(stored);
  }

  /**
   * Binds a user id to its first key, and then to whichever that key has handed over to: a user with
   * anchors of their own rotates without us.
   */
  register(user: UserAddress, handOvers: readonly AnchorKeyEntry[]): void {
    const { userId, publicKey } = user;
    const record = this.find(userId);
    const recordPublicKey = this.#accounts.keyOf(userId);
    const entry = handOvers.find((each) => each.publicKey === publicKey);
    // While a recovery waits, it takes more than a device that connects to undo it.
    const isWaiting = record && keyOnRecord(record) !== recordPublicKey;
    const succession =
      entry && recordPublicKey && recordPublicKey !== publicKey && !isWaiting
        ? findSuccession({ userId, recordPublicKey, entry, handOvers })
        : undefined;
    if (!succession) this.#accounts.register(user);
    else if (record) this.save(succession.reduce(withKey, record));
    else this.#accounts.replaceKey(user);
  }

  /** Nothing may be awaited between reading a record and saving it. */
  save(record: RegistryRecord): void {
    this.#save(record);
  }

  /** The record that this key may manage. A user without one gets a new one, not yet saved. */
  managedBy(userId: string, publicKey: string): RegistryRecord {
    const record =
      this.find(userId) ?? newRecord(userId, this.#accounts.keyOf(userId) ?? publicKey);
    if (keyOnRecord(record) === publicKey) return record;
    throw new Refusal(
      record.currentKey.publicKey === publicKey && record.recovery
        ? 'A recovered key can do this only after the waiting time'
        : 'This user id is registered with the service under another key',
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
    const stored = this.find(userId);
    // Whoever has just recovered the account sees what is bound to it, though they may not change that yet.
    if (isRead && stored?.currentKey.publicKey === signed.publicKey) return stored;
    const record = this.managedBy(userId, signed.publicKey);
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

  /** A change of the email ends every session: it may have been changed because of one. */
  inSession({ userId, token }: { userId: string; token: string }): RegistryRecord {
    const session = this.#sessionsByToken.get(token);
    const record = this.find(userId);
    const isOpen = session?.userId === userId && Date.now() < session.endsAt;
    if (record && isOpen && session.email === record.email) return record;
    throw new Refusal(NO_SESSION_MESSAGE);
  }
}
