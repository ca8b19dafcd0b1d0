/*
 * An invite is a row in the personal store of each of its two sides, so all of a user's devices show it, and any of them
 * can carry it on. The two users exchange sealed messages: a row holds the one that it has to deliver, and `Outbox` and
 * `Courier` take it there. There are two roads into a group, and one to a contact:
 *
 * By a link:   `links` makes it, `accepting` uses it, `requests` takes that, `approving` lets in, and `offers` joins.
 * Directly:    `direct-invite` lets in, `offers` shows that, `accepting` joins, and `receiving` takes the yes.
 * A contact:   `links` makes it, `accepting` uses it, `requests` takes that and says yes, and `receiving` takes the yes.
 *
 * `revoking` ends an invite and what it gave.
 */
import type { InviteResult } from '../../sdk/contracts/system/invites-shape';
import type { Invite } from '../../sdk/data/invites';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';
import { unrefTimer } from '../../sdk/util/timers';
import { LetterForOtherDevice, type Mailbox } from '../cloud-client/mailbox';
import { answerInTurn } from '../mesh/answer-in-turn';
import type { DeviceLink } from '../net/device-link';
import type { Network } from '../net/managers';
import { assertKeyOnRecord } from './contacts';
import { Courier, INVITE_CALL } from './courier';
import type { InviteContext } from './invite-context';
import { InviteRows } from './invite-rows';
import { Outbox } from './outbox';
import { applyMessage, openMessage } from './receiving';
import { renewInvites } from './renewing';
import { tidyInvites } from './upkeep';

const UPKEEP_INTERVAL_MS = 60_000;

export class InvitesService {
  readonly context: InviteContext;
  readonly #mailbox: Mailbox;
  readonly #courier: Courier;
  readonly #outbox: Outbox;
  readonly #stops: (() => void)[] = [];
  #isDisposed = false;

  constructor({ connectionManager, networkManager }: Network, mailbox: Mailbox) {
    const { userContext, localDevice } = connectionManager;
    const network = { connectionManager, networkManager };
    const rows = new InviteRows(userContext);
    this.context = { userContext, localDevice, network, rows };
    this.#mailbox = mailbox;
    this.#courier = new Courier(network, mailbox);
    this.#outbox = new Outbox(rows, this.#courier);
  }

  /** Call it before the first link opens. */
  start(): void {
    const { network, rows } = this.context;
    const upkeep = unrefTimer(setInterval(() => this.#keepUp(), UPKEEP_INTERVAL_MS));
    const changes = rows.table.dataChanged.subscribe(({ op, dataObject: row }) => {
      if (op !== 'delete') this.#inBackground(this.#outbox.send(row));
    });
    this.#stops.push(
      () => clearInterval(upkeep),
      () => changes.unsubscribe(),
      network.connectionManager.onLinkOpened((link) => this.#serve(link)),
      network.connectionManager.cloudServer.onConnected(() => {
        this.#inBackground(this.#outbox.sendAll({ mayScan: false }));
      }),
    );
    this.#mailbox.receive('invite', async (envelope) => {
      if (await this.#receive(envelope)) return;
      throw new LetterForOtherDevice('The invite cannot be judged yet');
    });
    this.#keepUp();
  }

  /** Runs a step that reads and changes rows. */
  inTurn<Result>(step: (context: InviteContext) => Promise<Result>): Promise<Result> {
    return this.context.rows.inTurn(() => step(this.context));
  }

  /** Runs a step, tries to deliver its row's message, and tells how the invite stands then. */
  async act(step: (context: InviteContext) => Promise<Invite>): Promise<InviteResult> {
    const written = await this.inTurn(step);
    await this.#outbox.send(written);
    const row = (await this.context.rows.table.get(written.inviteId)) ?? written;
    const { inviteId, status, deliveryState, groupId } = row;
    return { inviteId, status, deliveryState, groupId };
  }

  async syncMailbox(): Promise<{ received: number; sent: number }> {
    const received = await this.#mailbox.collect();
    return { received, sent: await this.#outbox.sendAll({ mayScan: true }) };
  }

  /** Completes when no step writes any more. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    for (const stop of this.#stops.splice(0)) stop();
    this.#outbox.dispose();
    await this.inTurn(async () => {});
  }

  #serve({ connection, device }: DeviceLink): void {
    answerInTurn(connection, INVITE_CALL, (envelope) => this.#receive(envelope));
    this.#inBackground(this.#outbox.sendTo(device.userId));
  }

  /** Answers whether the message is dealt with. If not, this device may judge it later, or another of the user's. */
  async #receive(envelope: unknown): Promise<boolean> {
    if (this.#isDisposed) return false;
    const received = await openMessage(this.context, envelope).catch(logRefusal);
    if (!received) return false; // perhaps sealed for a key that only another device has
    const { sender } = received;
    try {
      // Under an unknown key the message waits: anchors may yet confirm it, or the user may delete a false record.
      await assertKeyOnRecord(this.context.userContext.userDataContext, sender);
    } catch {
      return false;
    }
    if (this.#isDisposed) return false;
    const { isDeferred, reply } = await this.inTurn((context) => applyMessage(context, received));
    if (reply) this.#inBackground(this.#courier.deliver(reply, sender));
    return !isDeferred;
  }

  #keepUp(): void {
    const keepUp = async () => {
      await this.inTurn(({ rows }) => tidyInvites(rows));
      await renewInvites(this.context);
      if (!this.#isDisposed) await this.#outbox.sendAll({ mayScan: false });
    };
    this.#inBackground(keepUp());
  }

  #inBackground(work: Promise<unknown>): void {
    work.catch((error) => {
      if (!this.#isDisposed) console.error('[invites] background work failed', error);
    });
  }
}

function logRefusal(error: unknown): undefined {
  console.debug(`[invites] refused a message: ${cutOutsideText(errorMessage(error))}`);
}
