/*
 * Follows letters from post through the service's database to a handler, and on to their deletion
 * once acknowledged. Each test looks at both ends: the texts a handler received, and the rows that
 * countLetters still finds. openMailbox connects a device but does not register it, so a test
 * calls register itself where the recipient has to be known to the service. Several tests turn the
 * clock forward to reach age limits without waiting.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Device } from '../../sdk/device-links/device';
import {
  ACKNOWLEDGE_MAIL_CALL,
  FETCH_MAIL_CALL,
  MAX_LETTER_LENGTH,
  type MailEnvelope,
  type MailKind,
} from '../../sdk/services/mail';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import {
  connectToService,
  keepToService,
  startTestService,
  type TestService,
} from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { LetterForOtherDevice, Mailbox } from './mailbox';
import { registerOrAuthenticate } from './registration';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** The service never opens a box, so its contents can be the letter's text. */
function envelopeFor(to: Device, contents: string, kind: MailKind = 'invite'): MailEnvelope {
  const box = { contents, nonce: 'n'.repeat(32), fromPublicKey: to.publicBoxKey };
  // Only a notification states its type. For an invite the spread of false adds nothing, and a
  // letter without a type is read as an invite.
  return { v: 1, to: to.userId, box, ...(kind === 'notification' && { type: kind }) };
}

async function openMailbox(t: TestContext, service: TestService, device = new Device()) {
  const cloudServer = await keepToService(t, service, device);
  const mailbox = new Mailbox(cloudServer);
  t.after(() => mailbox.dispose());
  const received: string[] = [];
  return {
    device,
    mailbox,
    received,
    register: () => registerOrAuthenticate(cloudServer),
    // Setting the handler also starts a collection in the background, so received may fill without
    // a call to collect.
    read: (kind: MailKind = 'invite') =>
      mailbox.receive(kind, async ({ box }) => received.push(box.contents)),
    post: (to: Device, text: string, kind?: MailKind) =>
      mailbox.post(envelopeFor(to, text, kind), to),
    /** Answers how many were taken. */
    async postUntilRefused(to: Device, text: string): Promise<number> {
      // Ends at the first false, which post also answers when the connection is gone, so the count
      // means a limit only while the service is up.
      let count = 0;
      while (await mailbox.post(envelopeFor(to, text), to)) count++;
      return count;
    },
  };
}

/**
 * Counts the letters of all users together, straight from the table, so it also sees those that no
 * mailbox has asked for.
 */
function countLetters({ database }: TestService): unknown {
  return database.prepare('SELECT count(*) FROM letters').pluck().get();
}

test('letters outlive a restart, wait for a handler of their kind, and go once handled', async (t) => {
  captureConsole(t);
  t.mock.method(console, 'debug', () => {});
  const first = await startTestService(t);
  const [ann, bob] = [await openMailbox(t, first), await openMailbox(t, first)];
  // Bob has not registered, so the service has no key for him and takes no mail.
  assert.equal(await ann.post(bob.device, 'too early'), false);
  await bob.register();
  assert.ok(await ann.post(bob.device, 'one'));
  assert.ok(await ann.post(bob.device, 'ring', 'notification'));
  assert.ok(await ann.post(bob.device, 'two'));
  await first.dispose();
  assert.equal(await ann.post(bob.device, 'while it is down'), false);

  // There is no connection now, so this only stores the handler. Reading starts when the mailbox
  // hears of the new connection.
  bob.read('invite');
  // The same environment leads the new service to the letters of the first.
  const service = await startTestService(t, first.environment);
  await eventually(() => assert.deepEqual(bob.received, ['one', 'two']));
  // Ann may not be connected again yet, and post answers false until she is, so it is repeated
  // until one is taken.
  await eventually(async () => assert.ok(await ann.post(bob.device, 'three')));
  await eventually(() => assert.deepEqual(bob.received, ['one', 'two', 'three']));
  // The one that remains is the notification, since a fetch asks only for kinds that have a
  // handler.
  await eventually(() => assert.equal(countLetters(service), 1));
  bob.read('notification');
  assert.equal(await bob.mailbox.collect(), 1);
  assert.equal(countLetters(service), 0);
});

test("whoever takes another's id gets none of their mail, and can delete none", async (t) => {
  const service = await startTestService(t);
  const [ann, bob, carol] = [
    await openMailbox(t, service),
    await openMailbox(t, service),
    await openMailbox(t, service),
  ];
  // Bob's id with another key, registered before Bob himself. The first key holds: Bob is turned
  // away, and a letter addressed to his key is refused too.
  const early = await openMailbox(t, service, new Device(bob.device.userId));
  await early.register();
  await assert.rejects(bob.register(), /registered with the service under another key/);
  assert.equal(await ann.post(bob.device, 'for Bob'), false);

  await carol.register();
  await ann.post(carol.device, 'for Carol');
  // Here the rightful owner came first, and the newcomer connects under Carol's id without
  // registering. It is shown no letters, and its guesses at letter ids delete nothing, as Carol's
  // read then proves.
  const late = await connectToService(t, service, new Device(carol.device.userId));
  assert.deepEqual(await late.call(FETCH_MAIL_CALL, { kinds: ['invite'], afterLetterId: 0 }), []);
  await late.call(ACKNOWLEDGE_MAIL_CALL, [0, 1, 2]);
  carol.read();
  await eventually(() => assert.deepEqual(carol.received, ['for Carol']));
});

test('a mailbox is bounded in letters, bytes and age, and each sender in their share of it', async (t) => {
  t.mock.method(console, 'debug', () => {});
  const service = await startTestService(t, { ORVEL_SERVICES_MAX_MAIL_MIB: '5' });
  let address = '';
  t.mock.method(service.web, 'addressOf', () => address);
  // Sets the address before connecting, so the service sees each mailbox as coming from a place of
  // its own unless the caller names a shared one.
  const open = (from = newid()) => {
    address = from;
    return openMailbox(t, service);
  };
  const [bob, carol, dan] = [await open(), await open(), await open()];
  for (const user of [bob, carol, dan]) await user.register();
  // Opens new senders one after another, lets each post until refused, and lists how many letters
  // each got in.
  const fill = async (to: Device, text: string, senderCount: number, from?: string) => {
    const counts: number[] = [];
    while (counts.length < senderCount)
      counts.push(await (await open(from)).postUntilRefused(to, text));
    return counts;
  };
  // It packs to nothing, which must not make a page of such letters look like an attack.
  const largest = 'a'.repeat(MAX_LETTER_LENGTH);
  assert.equal(await dan.post(bob.device, `${largest}a`), false);
  // One sender may leave 100 letters and one address 250, so the third sender gets 50 and the
  // fourth none.
  assert.deepEqual(await fill(bob.device, 'small', 4, 'one address'), [100, 100, 50, 0]);
  // Senders at separate addresses add another 250, and the mailbox is then full at 500.
  assert.deepEqual(await fill(bob.device, 'small', 4), [100, 100, 50, 0]);
  // Large letters reach a limit in bytes first: 15 for each sender, and 4 × 15 + 3 = 63 for the
  // mailbox.
  assert.deepEqual(await fill(carol.device, largest, 6), [15, 15, 15, 15, 3, 0]);
  assert.deepEqual(await fill(dan.device, largest, 2), [15, 0], 'the disk has its limit too');

  for (const user of [bob, carol]) user.read();
  assert.deepEqual([await bob.mailbox.collect(), carol.received.length > 0], [500, true]);
  // Bob's and Carol's letters are gone once read, which leaves Dan's 15. The space this frees lets
  // one more in, hence the 16 below.
  await eventually(() => assert.equal(countLetters(service), 15));
  assert.ok(await bob.post(dan.device, largest));

  await service.dispose();
  const later = Date.now() + 30 * DAY_MS + 1;
  t.mock.method(Date, 'now', () => later);
  // Has to precede the start of the service, whose hourly interval must be created on the mocked
  // timers. Other timers stay real, so connections still work.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const restarted = await startTestService(t, service.environment);
  // Letters past their 30 days survive the start itself and go at the first hourly round.
  assert.equal(countLetters(restarted), 16, 'its clock may yet be set right');
  t.mock.timers.tick(HOUR_MS);
  assert.equal(countLetters(restarted), 0);
});

test('a service with no end of letters is read no further than a mailbox holds', async (t) => {
  const service = await startTestService(t);
  const device = new Device();
  // Numbers each page on from the id asked for, so every letter looks new and no page is empty.
  // Only the mailbox's own bound stops the reading, after 10 pages of 50.
  service.links.answer(FETCH_MAIL_CALL, ({ afterLetterId }) =>
    Array.from({ length: 50 }, (_, index) => ({
      letterId: afterLetterId + index + 1,
      envelope: envelopeFor(device, 'more'),
    })),
  );
  const { mailbox, read } = await openMailbox(t, service, device);
  read();
  assert.equal(await mailbox.collect(), 500);
});

// The last one: a process cannot bear that its clock goes back to where it was.
test('a letter that fails holds no other up, comes again, and is given up in the end, or left to another device', async (t) => {
  t.mock.method(console, 'debug', () => {});
  const service = await startTestService(t);
  const bob = await openMailbox(t, service);
  await bob.register();
  const failing = new Set(['for now', 'for good']);
  let isSenderKnown = false;
  for (const text of [...failing, 'for another', 'sound']) await bob.post(bob.device, text);
  bob.mailbox.receive('invite', async ({ box }) => {
    if (box.contents === 'for another' && !isSenderKnown) throw new LetterForOtherDevice();
    assert.ok(!failing.has(box.contents));
  });
  // Only the sound letter is handled; the other three fail and stay. The count is taken after
  // collect has resolved, by which time the acknowledgement has been answered.
  assert.deepEqual([await bob.mailbox.collect(), countLetters(service)], [1, 3]);
  failing.delete('for now');
  assert.deepEqual([await bob.mailbox.collect(), countLetters(service)], [1, 2]);
  await nextTurn(); // the service's answer has been read, and must not seem to have taken ten minutes
  // Exactly the ten minutes after which the mailbox gives up, counted from now, so every earlier
  // failure is at least that old.
  const later = performance.now() + 600_000;
  t.mock.method(performance, 'now', () => later);
  // The letter that fails for good is acknowledged without having been handled, hence 0. The one
  // for another device stays at the service.
  assert.deepEqual([await bob.mailbox.collect(), countLetters(service)], [0, 1]);
  isSenderKnown = true;
  // Reading otherwise goes on after the last letter seen, and would not come back to the one left
  // behind.
  bob.mailbox.startOver();
  await eventually(() => assert.equal(countLetters(service), 0));
});
