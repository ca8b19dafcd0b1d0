import type { Invite } from '../../sdk/data/invites';
import { UNASKED } from '../../sdk/orm/unasked';
import { groupBy } from '../../sdk/util/group-by';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import type { Courier } from './courier';
import type { InviteRows } from './invite-rows';

/** Delivers the messages that rows carry. They are synchronised, so any of the user's devices may. */
export class Outbox {
  readonly #rows: InviteRows;
  readonly #courier: Courier;
  readonly #sendsByInviteId = new KeyedQueue();
  readonly #sendsByNonce = new Map<string, Promise<boolean>>();
  #isDisposed = false;

  constructor(rows: InviteRows, courier: Courier) {
    this.#rows = rows;
    this.#courier = courier;
  }

  /**
   * Tries a row's message, if it waits. Answers whether it went. Whoever asks for it meanwhile gets the same
   * answer: a link that has died silently takes long to fail, and would do so for each of them in turn.
   */
  async send(row: Invite): Promise<boolean> {
    const { payload } = row;
    if (row.deliveryState !== 'queued' || !payload) return false;
    const sending =
      this.#sendsByNonce.get(payload.nonce) ??
      this.#try(row, { mayScan: true }).finally(() => this.#sendsByNonce.delete(payload.nonce));
    this.#sendsByNonce.set(payload.nonce, sending);
    return sending;
  }

  /** Answers how many messages went. One who cannot be reached holds up nobody else. */
  async sendAll(search: { mayScan: boolean }): Promise<number> {
    const queued = await this.#rows.table.list({ deliveryState: 'queued' });
    const byRecipient = groupBy(queued, ({ counterpart }) => counterpart?.userId);
    let sentCount = 0;
    await Promise.all(
      [...byRecipient.values()].map(async (rows) => {
        for (const row of rows) if (await this.#try(row, search)) sentCount++;
      }),
    );
    return sentCount;
  }

  /** Sends all that waits for a user who has just connected, and again what is unanswered: a mailbox may lose it. */
  async sendTo(userId: string): Promise<void> {
    const { table } = this.#rows;
    const queued = await table.list({ deliveryState: 'queued' });
    const unanswered = await table.list({ status: 'pending', deliveryState: 'sent' });
    for (const row of [...queued, ...unanswered]) {
      if (row.counterpart?.userId !== userId) continue;
      if (row.deliveryState === 'queued') await this.#deliver(row);
      else await this.#handOverAgain(row);
    }
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  async #try(row: Invite, search: { mayScan: boolean }): Promise<boolean> {
    const { counterpart } = (await this.#read(row.inviteId)) ?? {};
    if (!counterpart) return false;
    await this.#courier.reach(counterpart, search);
    return this.#deliver(row);
  }

  #deliver({ inviteId }: Invite): Promise<boolean> {
    return this.#sendsByInviteId.run(inviteId, async () => {
      const { deliveryState, payload, counterpart } = (await this.#read(inviteId)) ?? {};
      if (deliveryState !== 'queued' || !payload || !counterpart) return false;
      if (!(await this.#courier.deliver(payload, counterpart))) return false;
      await this.#rows.inTurn(async () => {
        // The answer may have come meanwhile, and with it another message or none.
        const row = await this.#read(inviteId);
        if (row?.payload?.nonce === payload.nonce) {
          await this.#rows.change(row, { deliveryState: 'sent' }, UNASKED);
        }
      });
      return true;
    });
  }

  async #handOverAgain({ inviteId }: Invite): Promise<void> {
    const { payload, counterpart } = (await this.#read(inviteId)) ?? {};
    if (payload && counterpart) await this.#courier.handOver(payload, counterpart);
  }

  /** A read after the end would open the store again. */
  async #read(inviteId: string): Promise<Invite | undefined> {
    return this.#isDisposed ? undefined : this.#rows.get(inviteId);
  }
}
