/*
 * Tests the store of letters on a scratch database, without any network. Most tests post many
 * letters at once, because letters that share a commit must still count against each other's
 * quotas. The others check what follows a user to a new key, and which letters give way when a
 * sender has too many.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Device } from '../sdk/device-links/device';
import { scratchFolder } from '../test/support/scratch';
import { openDatabase } from './database';
import { Letters } from './letters';

function openLetters(t: TestContext, maxBytes: number) {
  const database = openDatabase(scratchFolder());
  t.after(() => database.close());
  const letters = new Letters(database, maxBytes);
  const [sender, recipient] = [new Device(), new Device()];
  const mail = {
    v: 1,
    to: recipient.userId,
    box: sender.boxDataForDevice('hi', recipient),
  } as const;
  const post = () => letters.add(recipient, { senderKey: 'key', senderNetwork: 'network' }, mail);
  return { database, letters, recipient, post, letterBytes: JSON.stringify(mail).length };
}

test('letters that arrive together wait for the disk only once', async (t) => {
  const { database, letters, recipient, post } = openLetters(t, 1_000_000);
  // The log column is the number of pages in the write-ahead log. A commit for each letter would
  // add at least one page every time.
  const countWrittenPages = () => Object(database.pragma('wal_checkpoint'))[0].log;

  const before = countWrittenPages();
  const answers = await Promise.all(Array.from({ length: 101 }, post));
  assert.deepEqual(answers, [...Array(100).fill(true), false], 'each quota counts the ones before');
  assert.equal(letters.page(recipient, ['invite'], 0).length, 50);
  const pageCount = countWrittenPages() - before;
  assert.ok(pageCount < 100, `${pageCount} pages were written for 100 letters`);
});

test('letters that arrive together share the room that is left', async (t) => {
  // The first store only measures a letter. In the second, three letters fit into the room of 3.5,
  // and a fourth would need 4.
  const { letterBytes } = openLetters(t, 0);
  const { post } = openLetters(t, 3.5 * letterBytes);
  const answers = await Promise.all(Array.from({ length: 5 }, post));
  assert.deepEqual(answers, [true, true, true, false, false]);
});

test('letters follow their user to a new key only from one that has handed over', async (t) => {
  const { letters, recipient, post } = openLetters(t, 1_000_000);
  await post();
  const next = new Device(recipient.userId);
  const countFor = (device: Device) => letters.page(device, ['invite'], 0).length;
  // The refusal has to come first, since the round with consent moves the letter away from the old
  // key.
  for (const hasConsented of [false, true]) {
    const { publicKey } = recipient;
    const formerKeys = [{ publicKey, status: 'retired', hasConsented } as const];
    assert.equal(await letters.forward(next, formerKeys), hasConsented);
    assert.deepEqual([countFor(recipient), countFor(next)], hasConsented ? [0, 1] : [1, 0]);
  }
});

test('whoever has written to many people who are away can still write to others', async (t) => {
  const { letters } = openLetters(t, 1_000_000_000);
  const sender = new Device();
  const { publicKey: senderKey } = sender;
  const parties = { senderKey, senderNetwork: 'home' };
  const box = sender.boxDataForDevice('hi', sender);
  const invite = (to: Device) => letters.add(to, parties, { v: 1, to: to.userId, box });
  const notify = (to: Device) =>
    letters.add(to, parties, { v: 1, type: 'notification', to: to.userId, box });
  const countFor = (to: Device) => letters.page(to, ['invite', 'notification'], 0).length;

  const away = Array.from({ length: 50 }, () => new Device());
  const [invited, ...others] = away as [Device, ...Device[]];
  // Posted before the notifications, the invite is the oldest letter of all, and still has to
  // outlast them.
  assert.ok(await invite(invited));
  await Promise.all(Array.from({ length: 99 }, () => notify(invited)));
  // This makes 49 times 100 letters, which with the 100 before them come to 5000, the most that a
  // sender may have waiting.
  for (const member of others) await Promise.all(Array.from({ length: 100 }, () => notify(member)));
  const active = Array.from({ length: 60 }, () => new Device());
  // From here on, each letter pushes out the sender's oldest notification.
  for (const member of active) assert.ok(await notify(member));
  assert.ok(await invite(new Device()));
  // The 60 notifications and the last invite have pushed out 61 of the first 99, which leaves 38
  // and the invite. The other mailbox still holds its 100, of which a page shows 50.
  assert.deepEqual([countFor(invited), countFor(others[0]!)], [39, 50], 'the oldest have gone');
  assert.equal(letters.page(invited, ['invite'], 0).length, 1);
});
