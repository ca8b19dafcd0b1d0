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

  /** Offers each letter to one of the user's devices after the other, and keeps what none can judge yet. */
  async bring(
    recipientsOf: (userId: string) => readonly Device[],
    hand: (device: Device, open: () => Promise<ReceivedMessage | undefined>) => Promise<void>,
  ): Promise<void> {
    for (const letter of this.#letters.splice(0)) {
      let isTaken = false;
      for (const device of recipientsOf(letter.to)) {
        if (isTaken) break;
        await hand(device, async () => {
          const { isDeferred, received } = await device.run(() => this.#deliver(letter, device));
          isTaken = !isDeferred && !device.isCut;
          return received;
        });
      }
      if (!isTaken) this.#letters.push(letter);
    }
  }

  /** As a host does with what it receives. Answers the message, if it was one for this device. */
  async #deliver(
    letter: InviteEnvelope,
    device: Device,
  ): Promise<{ isDeferred?: boolean; received?: ReceivedMessage }> {
    const context = device.inviteContext;
    const received = await openMessage(context, letter).catch(() => undefined);
    if (!received) return { isDeferred: true }; // another device may have the key for it
    const { sender } = received;
    const isKnown = await assertKeyOnRecord(context.userContext.userDataContext, sender).then(
      () => true,
      () => false,
    );
    if (!isKnown) return { isDeferred: true };
    const { isDeferred, reply } = await applyMessage(context, received);
    if (isDeferred) return { isDeferred };
    if (reply) this.#add(reply, sender);
    return { received };
  }

  #add(box: DataBox, { userId }: { userId: string }): void {
    this.#letters.push({ v: ORVEL_INVITE_VERSION, to: userId, box });
  }
}
