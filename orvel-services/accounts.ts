import type { UserAddress } from '../sdk/services/addresses';
import { Refusal } from '../sdk/util/errors';
import type { ServiceDatabase } from './database';

/** The registered users, each with the key that their id is bound to. */
export class Accounts {
  readonly #maxCount: number;
  readonly #select;
  readonly #insert;
  readonly #update;
  #count: number;

  constructor(database: ServiceDatabase, maxCount: number) {
    database.exec(`CREATE TABLE IF NOT EXISTS accounts (
      userId TEXT PRIMARY KEY,
      publicKey TEXT NOT NULL,
      registeredAt INTEGER NOT NULL
    ) WITHOUT ROWID`);
    this.#maxCount = maxCount;
    this.#count = database.prepare<[], number>('SELECT count(*) FROM accounts').pluck().get()!;
    this.#select = database
      .prepare<[string], string>('SELECT publicKey FROM accounts WHERE userId = ?')
      .pluck();
    this.#insert = database.prepare('INSERT INTO accounts VALUES (?, ?, ?)');
    this.#update = database.prepare('UPDATE accounts SET publicKey = ? WHERE userId = ?');
  }

  keyOf(userId: string): string | undefined {
    return this.#select.get(userId);
  }

  isRegistered({ userId, publicKey }: UserAddress): boolean {
    return this.keyOf(userId) === publicKey;
  }

  /** The first key of a user id binds it. */
  register({ userId, publicKey }: UserAddress): void {
    const boundKey = this.keyOf(userId);
    if (boundKey === publicKey) return;
    if (boundKey)
      throw new Refusal('This user id is registered with the service under another key');
    if (this.#count >= this.#maxCount) throw new Refusal('The service takes no more accounts');
    this.#insert.run(userId, publicKey, Date.now());
    this.#count++;
  }

  /** Takes the key of a rotation or a recovery, which the caller has checked. */
  replaceKey({ userId, publicKey }: UserAddress): void {
    this.#update.run(publicKey, userId);
  }
}
