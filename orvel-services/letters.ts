/*
 * Stores sealed envelopes in SQLite until they are fetched and acknowledged, or 30 days have
 * passed. A new letter has to pass the limit of the whole store and four quotas, and may then push
 * out its sender's oldest notifications. Adding, forwarding and deleting go through a shared
 * commit, so that letters arriving together need not each wait for the disk. The size of the store
 * is a running total in memory, which has to follow every change to the rows.
 */
import type { UserAddress } from '../sdk/services/addresses';
import {
  LETTERS_PER_PAGE,
  type Letter,
  MAX_LETTERS,
  MAX_LETTERS_OF_SENDER,
  type MailEnvelope,
  type MailKind,
  mailKindOf,
} from '../sdk/services/mail';
import type { ServiceDatabase } from './database';
import type { FormerKey } from './registry/record';
import { shareCommits } from './shared-commits';

/**
 * Serves both for what is used and for what is allowed.
 */
interface Usage {
  count: number;
  bytes: number;
}

export interface Sender {
  readonly senderKey: string;
  /** Stands for the address that the letter came from. */
  readonly senderNetwork: string;
}

const MIB = 1024 * 1024;
const KEPT_MS = 30 * 86_400_000;
const RECIPIENT_QUOTA: Usage = { count: MAX_LETTERS, bytes: 4 * MIB };
/**
 * What one sender may have waiting with one recipient. By bytes, four such shares fill a mailbox.
 */
const SHARE_QUOTA: Usage = { count: MAX_LETTERS_OF_SENDER, bytes: MIB };
/**
 * Unlike the other quotas, this one is met by deleting the sender's older notifications, and
 * refuses a letter only when none are left.
 */
const SENDER_QUOTA: Usage = { count: 5000, bytes: 16 * MIB };
// Keys cost nothing, so the two quotas above would hold no stranger back.
const NETWORK_SHARE_QUOTA: Usage = { count: MAX_LETTERS / 2, bytes: 2 * MIB };
/**
 * Counts all that comes from one network, whoever the recipients are.
 */
const NETWORK_QUOTA: Usage = { count: 10_000, bytes: 32 * MIB };
const PAGE_BYTES = 256 * 1024;

/** Selects by the key too: what a lost one has left unread must not keep letters from the next. */
const OF_RECIPIENT = 'userId = @userId AND publicKey = @publicKey';

/** The sealed envelopes that wait for their recipients. */
export class Letters {
  readonly #maxBytes: number;
  readonly #commit;
  readonly #statements;
  /**
   * The sum of the bytes column over all rows. It is read once at the start, so code that inserts
   * or deletes rows has to adjust it.
   */
  #bytes: number;

  constructor(database: ServiceDatabase, maxBytes: number) {
    // Ids are never used twice: a second device may acknowledge a letter that is gone already.
    database.exec(`
      CREATE TABLE IF NOT EXISTS letters (
        letterId INTEGER PRIMARY KEY AUTOINCREMENT,
        userId TEXT NOT NULL,
        publicKey TEXT NOT NULL,
        senderKey TEXT NOT NULL,
        senderNetwork TEXT NOT NULL,
        kind TEXT NOT NULL,
        postedAt INTEGER NOT NULL,
        bytes INTEGER NOT NULL,
        envelope TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS lettersByRecipient ON letters (userId, publicKey);
      CREATE INDEX IF NOT EXISTS lettersBySender ON letters (senderKey, userId, publicKey, bytes);
      CREATE INDEX IF NOT EXISTS notificationsBySender ON letters (senderKey)
        WHERE kind = 'notification';
      CREATE INDEX IF NOT EXISTS lettersByNetwork ON letters (senderNetwork, userId, publicKey, bytes);
      CREATE INDEX IF NOT EXISTS lettersByAge ON letters (postedAt);`);
    // Over no rows, total gives 0 where sum would give null, so an empty mailbox needs no special
    // case.
    const usage = (where: string) =>
      database.prepare<object, Usage>(
        `SELECT count(*) AS count, total(bytes) AS bytes FROM letters WHERE ${where}`,
      );
    // Returns the size of each deleted row, which #noteFreed needs to correct the running total.
    const remove = (where: string) =>
      database
        .prepare<object, number>(`DELETE FROM letters WHERE ${where} RETURNING bytes`)
        .pluck();
    this.#statements = {
      quotas: [
        { usage: usage(OF_RECIPIENT), quota: RECIPIENT_QUOTA },
        { usage: usage(`senderKey = @senderKey AND ${OF_RECIPIENT}`), quota: SHARE_QUOTA },
        {
          usage: usage(`senderNetwork = @senderNetwork AND ${OF_RECIPIENT}`),
          quota: NETWORK_SHARE_QUOTA,
        },
        { usage: usage('senderNetwork = @senderNetwork'), quota: NETWORK_QUOTA },
      ],
      usageOfSender: usage('senderKey = @senderKey'),
      dropOldest: remove(`letterId = (SELECT min(letterId) FROM letters
        WHERE senderKey = @senderKey AND kind = 'notification')`),
      insert: database.prepare(`INSERT INTO letters VALUES
        (NULL, @userId, @publicKey, @senderKey, @senderNetwork, @kind, @postedAt, @bytes, @envelope)`),
      page: database.prepare<object, { letterId: number; envelope: string }>(`
        SELECT letterId, envelope FROM letters
        WHERE ${OF_RECIPIENT} AND letterId > @afterLetterId AND postedAt > @expiredAt
          AND kind IN (SELECT value FROM json_each(@kinds))
        ORDER BY letterId LIMIT ${LETTERS_PER_PAGE}`),
      // Forwarded letters get new ids: a device reads on from the last one that it has seen.
      forward: database.prepare(`INSERT INTO letters
        SELECT NULL, userId, @publicKey, senderKey, senderNetwork, kind, postedAt, bytes, envelope
        FROM letters WHERE userId = @userId AND publicKey = @formerKey ORDER BY letterId`),
      clear: database.prepare(
        'DELETE FROM letters WHERE userId = @userId AND publicKey = @formerKey',
      ),
      delete: remove(`${OF_RECIPIENT} AND letterId IN (SELECT value FROM json_each(@letterIds))`),
      expire: remove('postedAt <= @expiredAt'),
    };
    this.#commit = shareCommits(database);
    this.#maxBytes = maxBytes;
    this.#bytes = usage('true').get({})!.bytes;
  }

  /** Answers whether every quota had room for it. */
  async add(
    { userId, publicKey }: UserAddress,
    sender: Sender,
    mail: MailEnvelope,
  ): Promise<boolean> {
    const envelope = JSON.stringify(mail);
    // Counted in UTF-8 bytes, as the string's length would be too small for text beyond ASCII.
    const bytes = Buffer.byteLength(envelope);
    const parties = { userId, publicKey, ...sender };
    const letter = { ...parties, kind: mailKindOf(mail), postedAt: Date.now(), bytes, envelope };
    let isTaken = false;
    // The net change, which is negative if more was pushed out than came in. A letter of 1000
    // bytes that displaces one of 400 adds 600, and a failed commit takes those 600 back.
    let addedBytes = 0;
    try {
      await this.#commit(() => {
        const bytesBefore = this.#bytes;
        // The order matters: a letter that a quota refuses must not cost the sender any
        // notifications.
        isTaken = this.#hasRoom(parties, bytes) && this.#makeRoomOfSender(parties, bytes);
        if (isTaken) {
          this.#statements.insert.run(letter);
          this.#bytes += bytes; // counted at once: the next letter of the same commit needs it
        }
        addedBytes = this.#bytes - bytesBefore;
      });
    } catch (error) {
      this.#bytes -= addedBytes;
      throw error;
    }
    return isTaken;
  }

  page({ userId, publicKey }: UserAddress, kinds: MailKind[], afterLetterId: number): Letter[] {
    // The query leaves out expired letters itself, since deleteExpired may not have run yet.
    const expiredAt = Date.now() - KEPT_MS;
    const query = { userId, publicKey, kinds: JSON.stringify(kinds), afterLetterId, expiredAt };
    const letters: Letter[] = [];
    let bytes = 0;
    for (const { letterId, envelope } of this.#statements.page.iterate(query)) {
      letters.push({ letterId, envelope: JSON.parse(envelope) });
      bytes += Buffer.byteLength(envelope);
      // Checked after the letter is added, so that one larger than the limit still gets through.
      // With letters of 100 KiB, the third brings the sum to 300 and ends the page.
      if (bytes > PAGE_BYTES) break;
    }
    return letters;
  }

  /** Brings what waits under keys that have handed over to the present one. Answers whether there was any. */
  forward({ userId, publicKey }: UserAddress, formerKeys: readonly FormerKey[]): Promise<boolean> {
    return this.#commit(() => {
      let count = 0;
      for (const { publicKey: formerKey, hasConsented } of formerKeys) {
        // Without consent the letters stay where they are, under the old key.
        if (!hasConsented) continue;
        // Copy and removal share a commit, so a letter is neither lost nor doubled. The sum of the
        // bytes stays the same, and the running total needs no change. No quota is checked, and
        // postedAt is kept, so moving does not prolong a letter's life.
        this.#statements.forward.run({ userId, publicKey, formerKey });
        count += this.#statements.clear.run({ userId, formerKey }).changes;
      }
      return count > 0;
    });
  }

  async delete({ userId, publicKey }: UserAddress, letterIds: number[]): Promise<void> {
    // A JSON array lets one prepared statement take a list of any length. Ids that are gone, or
    // belong to another recipient, match nothing.
    const query = { userId, publicKey, letterIds: JSON.stringify(letterIds) };
    // The total shrinks only after the commit, so a failure leaves it as it was.
    this.#noteFreed(await this.#commit(() => this.#statements.delete.all(query)));
  }

  deleteExpired(): void {
    // A letter exactly 30 days old goes, just as page no longer shows it at that age.
    this.#noteFreed(this.#statements.expire.all({ expiredAt: Date.now() - KEPT_MS }));
  }

  #hasRoom(parties: object, bytes: number): boolean {
    if (this.#bytes + bytes > this.#maxBytes) return false;
    return this.#statements.quotas.every(({ usage, quota }) =>
      hasRoom(usage.get(parties)!, quota, bytes),
    );
  }

  /** Deletes a sender's oldest notifications where their letters take too much room. Invites and approvals stay. */
  #makeRoomOfSender(parties: object, bytes: number): boolean {
    const { usageOfSender, dropOldest } = this.#statements;
    // Usage is read anew in each round, as one round frees a single letter. At 5000 letters, one
    // deletion makes 4999, and the new letter fits.
    while (!hasRoom(usageOfSender.get(parties)!, SENDER_QUOTA, bytes)) {
      const freed = dropOldest.all(parties);
      // No notification is left to delete, and the letter is refused. What earlier rounds have
      // deleted stays deleted.
      if (freed.length === 0) return false;
      this.#noteFreed(freed);
    }
    return true;
  }

  #noteFreed(sizes: number[]): void {
    for (const bytes of sizes) this.#bytes -= bytes;
  }
}

/**
 * The count must be below its limit because the new letter adds one, whereas the bytes already
 * include it and may reach theirs exactly.
 */
function hasRoom(used: Usage, quota: Usage, bytes: number): boolean {
  return used.count < quota.count && used.bytes + bytes <= quota.bytes;
}
