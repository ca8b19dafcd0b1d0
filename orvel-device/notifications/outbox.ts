// biome-ignore-all lint/plugin: these rows never leave the device
import { z } from 'zod';
import type { UserContext } from '../../sdk/context/user-context';
import { isNotificationRetraction } from '../../sdk/data/notifications/envelope';
import { defineSystemTable } from '../../sdk/data/system-table';
import { Users } from '../../sdk/data/users/users';
import { escapeFilterText } from '../../sdk/orm/query/filter-operands';
import { zodPeerId } from '../../sdk/orm/schema/field-schemas';
import type { Table } from '../../sdk/orm/table/table';
import type { DataFilter } from '../../sdk/orm/types';
import { MAX_LETTERS_OF_SENDER } from '../../sdk/services/mail';
import { coalesce } from '../../sdk/util/coalesce';
import { newid } from '../../sdk/util/ids';
import { nextTurn, unrefTimer } from '../../sdk/util/timers';
import { getTimestamp } from '../../sdk/util/timestamp';
import { Backoff } from '../net/backoff';
import type { Courier } from './courier';
import { findMember, type Member } from './members';
import { type NotificationRecord, parseRecord } from './records';

const KEPT_MS = 30 * 86_400_000; // people are away for weeks

const outboxEntrySchema = z.object({
  outboxId: zodPeerId,
  recipientUserId: zodPeerId,
  groupId: zodPeerId,
  record: z.string().describe('The delivery or retraction, as JSON'),
  topic: z.string().optional().describe('Of a delivery: what a retraction of it would name'),
  queuedAt: z.number(),
  giveUpAt: z.number(),
  postedTo: z.string().optional().describe('The key for which the mailbox has taken it'),
});
type OutboxEntry = z.infer<typeof outboxEntrySchema>;

export const NotificationOutbox = defineSystemTable({
  name: 'NotificationOutbox',
  description: 'Notifications and retractions that this device has yet to deliver',
  schema: outboxEntrySchema,
  primaryKeyName: 'outboxId',
  localOnly: true,
  indexes: [{ fields: ['recipientUserId', 'groupId', 'postedTo', 'queuedAt'] }],
});

/** The entries for one recipient in one group. They go in order: a retraction must not overtake. */
interface Queue {
  readonly recipientUserId: string;
  readonly groupId: string;
  readonly backoff: Backoff;
  readonly flush: () => Promise<void>;
  timer?: NodeJS.Timeout;
}

/**
 * Keeps what is on its way to other members, over restarts, and tries until it has arrived. What a mailbox has taken is
 * kept too, since it may get lost there, and handed over once they are connected.
 */
export class Outbox {
  readonly #userContext: UserContext;
  readonly #courier: Pick<Courier, 'deliver' | 'handOver' | 'dial'>;
  readonly #table: Table<OutboxEntry>;
  /** One queue for each membership that has been sent to in this run. */
  readonly #queuesByAddress = new Map<string, Queue>();
  #isDisposed = false;

  constructor(userContext: UserContext, courier: Pick<Courier, 'deliver' | 'handOver' | 'dial'>) {
    this.#userContext = userContext;
    this.#courier = courier;
    this.#table = NotificationOutbox(userContext.userDataContext);
  }

  async resume(): Promise<void> {
    for await (const entry of this.#table.cursor()) this.#queueFor(entry);
    this.retry();
  }

  /** Completes when the records would survive a crash. */
  async send(records: readonly NotificationRecord[]): Promise<void> {
    for (const record of records.filter(isNotificationRetraction))
      await this.#dropRetracted(record);
    const entries = records.map(recordToEntry);
    await this.#table.bulkSave(entries, { insertOnly: true });
    for (const entry of entries) this.#flush(this.#queueFor(entry));
  }

  /** Tries again, since a way to that recipient, or to any, may have opened. */
  retry(recipientUserId?: string): void {
    for (const queue of this.#queuesByAddress.values()) {
      if (!recipientUserId || queue.recipientUserId === recipientUserId) this.#flush(queue);
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const { timer } of this.#queuesByAddress.values()) clearTimeout(timer);
  }

  /** Deletes what a retraction takes back, or it would ring for a moment. The retraction still goes: others may have sent too. */
  async #dropRetracted(retraction: NotificationRecord): Promise<void> {
    const { recipientUserId, groupId } = retraction;
    await this.#deleteAll({ recipientUserId, groupId, topic: topicOf(retraction) });
  }

  #queueFor({ recipientUserId, groupId }: OutboxEntry): Queue {
    const address = `${recipientUserId}:${groupId}`;
    const queue: Queue = this.#queuesByAddress.get(address) ?? {
      recipientUserId,
      groupId,
      backoff: new Backoff(),
      flush: coalesce(() => this.#deliverAll(queue)),
    };
    this.#queuesByAddress.set(address, queue);
    return queue;
  }

  #flush(queue: Queue): void {
    queue.flush().catch((error) => {
      if (this.#isDisposed) return;
      console.error('[notifications] delivering failed', error);
      this.#tryLater(queue);
    });
  }

  async #deliverAll(queue: Queue): Promise<void> {
    const { recipientUserId, groupId } = queue;
    await this.#deleteAll({ recipientUserId, groupId, giveUpAt: { $lte: Date.now() } });
    for (; !this.#isDisposed; await nextTurn()) {
      const recipient = await findMember(this.#userContext, groupId, recipientUserId);
      // A member who has lost their key is out until somebody lets them in again, which brings on the next try.
      if (!recipient) return;
      const [entry] = await this.#table.list(
        { recipientUserId, groupId, postedTo: { $exists: false } },
        { sortBy: ['queuedAt'], pageSize: 1 },
      );
      if (!entry) return this.#handOverPosted(groupId, recipient);
      const delivery = await this.#courier.deliver(entryToRecord(entry), recipient);
      // A write after the end would open the store again.
      if (this.#isDisposed) return;
      if (!delivery) return this.#tryLater(queue, recipient);
      if (delivery === 'posted') await this.#keepPosted(entry, recipient);
      else await this.#table.delete(entry);
      queue.backoff.reset();
    }
  }

  async #keepPosted(entry: OutboxEntry, { publicKey }: Member): Promise<void> {
    const wasRetracted = !(await this.#table.get(entry.outboxId));
    if (wasRetracted) return;
    await this.#table.save({ ...entry, postedTo: publicKey });
    const { recipientUserId, groupId } = entry;
    const posted = { recipientUserId, groupId, postedTo: { $exists: true } };
    // The mailbox holds no more of ours, so the recipient has had what came before.
    if ((await this.#table.count(posted)) <= MAX_LETTERS_OF_SENDER) return;
    const [oldest] = await this.#table.list(posted, { sortBy: ['queuedAt'], pageSize: 1 });
    if (oldest) await this.#table.delete(oldest);
  }

  /** Hands over what a mailbox may have lost to a connected recipient. Retractions could take back what came since. */
  async #handOverPosted(groupId: string, recipient: Member): Promise<void> {
    const { userId: recipientUserId, publicKey = '' } = recipient;
    // An Admin can let in anybody under a member's id, and must not get what was sealed for that member.
    const known = await Users(this.#userContext.userDataContext).get(recipientUserId);
    const isTheirs = known?.publicKey === publicKey;
    const postedTo = isTheirs ? { $exists: true } : escapeFilterText(publicKey);
    const deliveries = { recipientUserId, groupId, postedTo, topic: { $exists: true } };
    for (const entry of await this.#table.list(deliveries, { sortBy: ['queuedAt'] })) {
      const isReceived = await this.#courier.handOver(entryToRecord(entry), recipient);
      if (!isReceived || this.#isDisposed) return;
      await this.#table.delete(entry);
    }
  }

  async #deleteAll(filter: DataFilter): Promise<void> {
    for (const entry of await this.#table.list(filter)) await this.#table.delete(entry);
  }

  /** A dial that succeeds opens a link, and that brings on the next try at once. */
  #tryLater(queue: Queue, recipient?: Member): void {
    if (queue.timer) return; // the wait goes on, however many entries join it
    queue.backoff.fail();
    const tryAgain = () => {
      queue.timer = undefined;
      this.#flush(queue);
    };
    queue.timer = unrefTimer(setTimeout(tryAgain, queue.backoff.remainingMs));
    if (!recipient) return;
    this.#courier.dial(recipient).catch((error) => {
      if (!this.#isDisposed) console.error('[notifications] dialling failed', error);
    });
  }
}

function recordToEntry(record: NotificationRecord): OutboxEntry {
  const queuedAt = getTimestamp();
  const delivery = isNotificationRetraction(record) ? undefined : record;
  return {
    // A notification that is sent `once` waits here once.
    outboxId: delivery?.notificationId ?? newid(),
    recipientUserId: record.recipientUserId,
    groupId: record.groupId,
    record: JSON.stringify(record),
    topic: delivery && topicOf(delivery),
    queuedAt,
    giveUpAt: Math.min(queuedAt + KEPT_MS, delivery?.expiresAt ?? Number.POSITIVE_INFINITY),
  };
}

function topicOf({ sourcePackageId, key }: NotificationRecord): string {
  return JSON.stringify([sourcePackageId, key]);
}

function entryToRecord({ record }: OutboxEntry): NotificationRecord {
  return parseRecord(JSON.parse(record));
}
