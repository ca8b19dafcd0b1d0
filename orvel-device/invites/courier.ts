import type { DataBox } from '../../sdk/crypto/boxes';
import { Devices } from '../../sdk/data/devices/devices';
import {
  type InviteEnvelope,
  type InviteIdentity,
  ORVEL_INVITE_VERSION,
} from '../../sdk/invites/shapes';
import { learnPresentKeyInTurn } from '../../sdk/key-resolution/present-key';
import { withTimeout } from '../../sdk/util/timers';
import type { Mailbox } from '../cloud-client/mailbox';
import type { DeviceLink } from '../net/device-link';
import type { Network } from '../net/managers';

/** Takes an envelope, and answers whether the sender may forget it. */
export const INVITE_CALL = 'invites.deliver';

const ANSWER_TIMEOUT_MS = 15_000;
// How long a dial is waited for. A neighbour answers well within that. A slower dial goes on, and its link brings the
// next try.
const DIAL_PATIENCE_MS = 2000;
const MAX_DIALLED_DEVICES = 8;

/** Takes a sealed message to a person: to their connected devices, else to their mailbox. */
export class Courier {
  readonly #network: Network;
  readonly #mailbox: Mailbox;

  constructor(network: Network, mailbox: Mailbox) {
    this.#mailbox = mailbox;
    this.#network = network;
  }

  /**
   * Answers whether the message has left our care. Nobody answers under a key that was replaced, so the
   * recipient comes with the present one. They still open what is sealed for the earlier.
   */
  async deliver(box: DataBox, recipient: InviteIdentity): Promise<boolean> {
    if (await this.handOver(box, recipient)) return true;
    if (await this.#mailbox.post(envelopeOf(box, recipient), recipient)) return true;
    // Looks in the background for a new key of the recipient, to which the next try would go.
    const { userDataContext } = this.#network.connectionManager.userContext;
    void learnPresentKeyInTurn(userDataContext, recipient.userId);
    return false;
  }

  /** Sends the message to all connected devices of the recipient, which may be out of touch with one another. */
  async handOver(box: DataBox, recipient: InviteIdentity): Promise<boolean> {
    const envelope = envelopeOf(box, recipient);
    const deliveries = this.#linksTo(recipient).map(async ({ connection }) => {
      const answer = connection.emit(INVITE_CALL, envelope);
      if ((await withTimeout(answer, ANSWER_TIMEOUT_MS, 'No answer')) !== true) {
        throw new Error('Not taken');
      }
      return true;
    });
    return Promise.any(deliveries).catch(() => false);
  }

  /** Looks for a way to one of the recipient's devices, and completes when there is one or patience ends. */
  async reach(recipient: InviteIdentity, { mayScan }: { mayScan: boolean }): Promise<void> {
    if (this.#linksTo(recipient).length > 0) return;
    const search = this.#search(recipient, mayScan);
    await withTimeout(search, DIAL_PATIENCE_MS, 'Still looking').catch(() => {});
  }

  /** An invite names a user, not a device: we try those that we have met, and then the neighbours. */
  async #search({ userId }: InviteIdentity, mayScan: boolean): Promise<void> {
    const { connectionManager, networkManager } = this.#network;
    const met = await Devices(connectionManager.userContext.userDataContext).list(
      { userId },
      { sortBy: ['-lastSeen'], pageSize: MAX_DIALLED_DEVICES },
    );
    const dials = met.map(async ({ deviceId }) => {
      if (!(await networkManager.connectToDevice(deviceId))) throw new Error('Not reached');
    });
    await Promise.any(dials).catch(() => (mayScan ? networkManager.scanNeighbours() : undefined));
  }

  /** The links to a person's devices, by user id and key: anybody can shake hands under an unknown user id. */
  #linksTo({ userId, publicKey }: InviteIdentity): DeviceLink[] {
    return this.#network.connectionManager
      .getLinks()
      .filter(({ device }) => device.userId === userId && device.publicKey === publicKey);
  }
}

function envelopeOf(box: DataBox, { userId }: InviteIdentity): InviteEnvelope {
  return { v: ORVEL_INVITE_VERSION, to: userId, box };
}
