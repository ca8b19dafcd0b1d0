import { createHmac } from 'node:crypto';
import {
  ACKNOWLEDGE_MAIL_CALL,
  FETCH_MAIL_CALL,
  MAIL_ARRIVED_CALL,
  POST_MAIL_CALL,
} from '../../sdk/services/mail';
import { coalesce } from '../../sdk/util/coalesce';
import { sleep } from '../../sdk/util/timers';
import type { Caller } from '../device-links';
import type { Sender } from '../letters';
import { rateLimit } from '../rate-limit';
import type { Service } from '../service';

// A device hangs up on a service that floods it, and a stream of letters must not make us do that.
const NOTICE_GAP_MS = 250;
// The bytes that a letter costs beside its contents.
const LETTER_OVERHEAD_BYTES = 1024;

/** Keeps invites and notifications, sealed, until their recipient has dealt with them. */
export function serveMailbox(service: Service): void {
  const { links, registry, letters, everyHour } = service;
  const limitPostedBytes = rateLimit(16 * 1024 * 1024, 'hour');
  const limitFetches = rateLimit(2000, 'minute');
  const noticesByDevice = new WeakMap<Caller, () => Promise<void>>();
  everyHour(() => letters.deleteExpired());

  links.answer(POST_MAIL_CALL, async ({ envelope, publicKey }, caller) => {
    const recipient = { userId: envelope.to, publicKey };
    if (!registry.isRegistered(recipient)) return 'unregistered';
    await limitPostedBytes(caller.address, envelope.box.contents.length + LETTER_OVERHEAD_BYTES);
    if (!(await letters.add(recipient, toSender(caller), envelope))) return 'full';
    for (const device of links.devicesOf(recipient)) notify(device);
    return 'taken';
  });
  links.answer(FETCH_MAIL_CALL, async ({ kinds, afterLetterId }, caller) => {
    await limitFetches(caller.address);
    return letters.page(caller, kinds, afterLetterId);
  });
  links.answer(ACKNOWLEDGE_MAIL_CALL, (letterIds, caller) => letters.delete(caller, letterIds));

  /** A keyed hash, so that the database tells nobody's address. */
  function toSender({ publicKey, address }: Caller): Sender {
    const hash = createHmac('sha256', service.device.keys.secretKey).update(`network ${address}`);
    return { senderKey: publicKey, senderNetwork: hash.digest('base64url') };
  }

  function notify(device: Caller): void {
    const notice = noticesByDevice.get(device) ?? coalesce(() => sendNotice(device));
    noticesByDevice.set(device, notice);
    void notice();
  }
}

/** A device that misses it finds the letter when it connects again. */
async function sendNotice(device: Caller): Promise<void> {
  await device.call(MAIL_ARRIVED_CALL, undefined).catch(() => {});
  await sleep(NOTICE_GAP_MS);
}
