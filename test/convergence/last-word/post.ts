import { assertKeyOnRecord } from '../../../orvel-device/invites/contacts';
import type { Courier } from '../../../orvel-device/invites/courier';
import { Outbox } from '../../../orvel-device/invites/outbox';
import {
  applyMessage,
  openMessage,
  type ReceivedMessage,
} from '../../../orvel-device/invites/receiving';
import type { DataBox } from '../../../sdk/crypto/boxes';
import { type InviteEnvelope, ORVEL_INVITE_VERSION } from '../../../sdk/invites/shapes';
import type { Device } from './device';

/** Keeps people's sealed letters until somebody brings them, which may be late. */
export class Post {
  #letters: InviteEnvelope[] = [];

  get isEmpty(): boolean {
    return this.#letters.length === 0;
  }

  /** Takes along whatever waits on the device. */
  async collect(device: Device): Promise<void> {
    const take = async (box: DataBox, recipient: { userId: string }) => {
      this.#add(box, recipient);
      return true;
    };
    const courier = { deliver: take, handOver: take, reach: async () => {} };
    const { rows } = device.inviteContext;
    const outbox = new Outbox(rows, courier as unknown as Courier);
    await device.run(() => outbox.sendAll({ mayScan: false }));
  }

  /** Brings each letter to the device that `recipientOf` names, and keeps what that cannot judge yet. */
  async bring(
    recipientOf: (userId: string) => Device,
    hand: (device: Device, open: () => Promise<ReceivedMessage | undefined>) => Promise<void>,
  ): Promise<void> {
    for (const letter of this.#letters.splice(0)) {
      const device = recipientOf(letter.to);
      await hand(device, () => device.run(() => this.#deliver(letter, device)));
    }
  }

  /** As a host does with what it receives. Answers the message, if it was one for this device. */
  async #deliver(letter: InviteEnvelope, device: Device): Promise<ReceivedMessage | undefined> {
    const context = device.inviteContext;
    const received = await openMessage(context, letter).catch(() => undefined);
    if (!received) return undefined;
    const { sender } = received;
    const isKnown = await assertKeyOnRecord(context.userContext.userDataContext, sender).then(
      () => true,
      () => false,
    );
    const outcome = isKnown ? await applyMessage(context, received) : { isDeferred: true };
    if (outcome.isDeferred) this.#letters.push(letter);
    else if (outcome.reply) this.#add(outcome.reply, sender);
    return outcome.isDeferred ? undefined : received;
  }

  #add(box: DataBox, { userId }: { userId: string }): void {
    this.#letters.push({ v: ORVEL_INVITE_VERSION, to: userId, box });
  }
}
