import {
  DELIVER_SIGNAL_CALL,
  MAX_OWN_DEVICES,
  OWN_DEVICES_CALL,
  SEND_SIGNAL_CALL,
} from '../../sdk/services/calls';
import { rateLimit } from '../rate-limit';
import type { Service } from '../service';

/** Tells a user's devices of each other, and passes a box from one device to another, and its answer back. Keeps nothing. */
export function serveSignals({ links, registry }: Service): void {
  // A device hangs up on a service that floods it, so all senders together must stay below that.
  const limitRecipient = rateLimit(200, 'minute');
  // A sender has a limit of its own, and cannot use up what the others need.
  const limitSender = rateLimit(120, 'minute');

  links.answer(OWN_DEVICES_CALL, (_nothing, caller) => {
    // A device that has yet to hear that its key was replaced would hand all it has to a thief of that.
    const { publicKey } = caller;
    if ((registry.keyOf(caller.userId) ?? publicKey) !== publicKey) return [];
    return links
      .devicesOf(caller)
      .map(({ deviceId }) => deviceId)
      .filter((deviceId) => deviceId !== caller.deviceId)
      .slice(0, MAX_OWN_DEVICES);
  });
  links.answer(SEND_SIGNAL_CALL, async ({ to, box }, caller) => {
    const recipient = links.find(to);
    if (!recipient) return undefined;
    const recipientKey = `${to.publicKey}:${to.deviceId}`;
    await limitSender(`${caller.address}:${recipientKey}`);
    await limitRecipient(recipientKey);
    return recipient.call(DELIVER_SIGNAL_CALL, box).catch(() => undefined);
  });
}
