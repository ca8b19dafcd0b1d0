/*
 * Plays notification scenarios between peers that run as programs of their own, so that a test can
 * kill one and start it again. Tests act through a peer's contract tools and judge the outcome
 * from its list, its summary and, on the sending side, its outbox table. Delivery goes on after a
 * call has returned, so an effect on another peer is polled for, and an absence is asserted only
 * once something else shows that the work is over. Peers are started anew in each test, with the
 * group scenarios building on the same trio.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { RECORDS_PER_MINUTE } from '../../orvel-device/notifications/notifications-service';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type {
  NotificationsContract,
  NotifyInput,
} from '../../sdk/contracts/system/notifications-shape';
import { sealNotificationEnvelope } from '../../sdk/data/notifications/envelope';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { admit, contractOn, converged, newUser, type Peer, startPeer } from '../support/peers';
import type { Caller } from '../support/service-commands';

const { Reader, Writer } = GroupMemberRole;
const packageId = newid();

/**
 * The caller decides how the call is seen: storeId and packageId say which group and package it
 * comes from, and a deviceId sends it to that other device instead of the peer's own.
 */
const on = (peer: Peer, caller?: Caller) =>
  contractOn<NotificationsContract>(peer, getNotificationsContractDefinition(), caller);
/**
 * Rows that have been dealt with stay in this list, which is why tests can read handledAs from it.
 * Without a query it returns one page, not the whole history.
 */
const rowsOf = async (peer: Peer) => (await on(peer).tools.listNotifications()).notifications;
/**
 * An empty result means the sender has nothing left to hand over. Tests wait for that before they
 * assert that something did not arrive.
 */
const waiting = (peer: Peer) =>
  peer.call('sql', 'SELECT record FROM NotificationOutbox WHERE postedTo IS NULL');

/**
 * Only the received titles are sorted, so callers must pass theirs in sorted order. The match is
 * exact: a duplicate or an unexpected row keeps it waiting until it fails.
 */
function untilTitles(peer: Peer, titles: string[]): Promise<void> {
  return eventually(async () => {
    assert.deepEqual((await rowsOf(peer)).map(({ title }) => title).sort(), titles);
  });
}

/** A founder's group with a Writer and a Reader, all connected and in step. */
async function startGroup(t: TestContext) {
  const start = () => startPeer(t, newUser());
  const [founder, writer, reader] = await Promise.all([start(), start(), start()]);
  // The name is set before the group exists, so that 'Rita' can later be told apart from a name
  // claimed in a delivery.
  await reader.call('rename', 'Rita');
  const storeId = await founder.call('createGroup', 'Team');
  await admit(founder, storeId, writer, Writer);
  await admit(founder, storeId, reader, Reader);
  await writer.call('connect', founder.address);
  await reader.call('connect', founder.address);
  // notify refuses recipients who are not members, so the sender has to hold the membership before
  // a test sends anything.
  await converged([founder, writer, reader], 0, storeId);
  return { founder, writer, reader, storeId };
}

test("a Reader's notification rings on a Writer's devices, and stops on both when one deals with it", async (t) => {
  const { founder, writer, reader, storeId } = await startGroup(t);
  // The same user and keys make this a second device of the writer. It dials the writer alone.
  const laptop = await startPeer(t, { userId: writer.userId, keys: writer.keys });
  await laptop.call('connect', writer.address);
  // The link starts with the package's own prefix, as links from a package must, and then carries
  // a quote and a trailing space to show that odd characters get through.
  const alarm = { level: 'priority', key: '$alarm', link: `package-nav/${packageId}/a' ` } as const;
  const send = (title: string, ...recipientUserIds: string[]) =>
    on(reader, { storeId, packageId }).tools.notify({ ...alarm, title, recipientUserIds });

  // Priority rings only where the recipient allows it for this sender. The founder gets no such
  // rule, hence the empty ringing list expected there.
  await writer.call('setNotificationSettings', {
    rules: [{ fromUserId: reader.userId, allowPriority: true }],
  });
  await converged([writer, laptop], 0);
  // Of the four ids, the writer's second mention and the unknown id do not count, which leaves 2
  // queued.
  assert.deepEqual(await send('Fire', writer.userId, founder.userId, writer.userId, newid()), {
    queued: 2,
  });
  await untilTitles(laptop, ['Fire']);
  await untilTitles(founder, ['Fire']);
  const [row] = await rowsOf(laptop);
  assert.deepEqual(
    [row?.level, row?.fromName, row?.sourcePackageId, row?.groupId],
    ['priority', 'Rita', packageId, storeId],
  );
  const ringsOn = (peer: Peer, count: number, ringing: unknown[]) =>
    eventually(async () => {
      const summary = await on(peer).read('summary');
      assert.deepEqual([summary.count, summary.ringing], [count, ringing]);
    });
  // The id was read on the laptop and is expected on the writer too: both devices hold one
  // notification under one id, so acting on either can settle it for both.
  await ringsOn(writer, 1, [row?.notificationId]);
  await ringsOn(laptop, 1, [row?.notificationId]);
  await ringsOn(founder, 1, []); // who has not allowed priority

  const acted = await on(laptop).tools.actOnNotifications({ action: 'acknowledge', all: true });
  assert.deepEqual(acted, { updated: 1 });
  await ringsOn(writer, 0, []);

  // The writer takes back what the reader sent. Group, package and key have to match, but not the
  // sender.
  const retract = (caller: Caller) =>
    on(writer, { storeId, ...caller }).tools.retractNotifications({
      key: alarm.key,
      recipientUserIds: [founder.userId],
    });
  await retract({ packageId: newid() });
  // Once the outbox is empty the foreign retraction has gone out, so an untouched row on the
  // founder means it was ignored, not that it is still on its way.
  await eventually(async () => assert.deepEqual(await waiting(writer), []));
  assert.equal((await rowsOf(founder))[0]?.handledAs, undefined, "another package's retraction");
  // The count leaves out the founder's row, which still turns to 'retracted' a little later.
  assert.deepEqual(await retract({ packageId }), { retracted: 0 });
  await ringsOn(founder, 0, []);
  assert.equal((await rowsOf(founder))[0]?.handledAs, 'retracted');
  // The retraction named only the founder, so the writer's copy keeps its earlier outcome.
  assert.equal((await rowsOf(writer))[0]?.handledAs, 'acknowledged');
});

test('what waits for an absent member outlives a crash of the sender, unless it is over by then', async (t) => {
  const { founder, writer, reader, storeId } = await startGroup(t);
  // The reader goes down before the first send, so everything below has to wait in the writer's
  // outbox.
  await reader.program.stop('SIGKILL');
  const { tools } = on(writer, { storeId });
  const recipientUserIds = [reader.userId];
  const send = (title: string, more?: Partial<NotifyInput>) =>
    tools.notify({ level: 'loud', title, recipientUserIds, ...more });
  await send('Kept');
  // Both sends use the key 'daily' with once, so the second is dropped and only 'Once' may arrive.
  await send('Once', { key: 'daily', once: true });
  await send('Twice', { key: 'daily', once: true });
  // These 50 ms are over long before the reader has started again, so this one must not be
  // delivered late.
  await send('Expired', { expiresAt: Date.now() + 50 });
  await send('Retracted', { key: 'over' });
  await tools.retractNotifications({ key: 'over', recipientUserIds });
  await writer.program.stop('SIGKILL');

  const [writerAgain, readerAgain] = [await startPeer(t, writer), await startPeer(t, reader)];
  await eventually(async () => assert.deepEqual(await waiting(writerAgain), []));
  await untilTitles(readerAgain, ['Kept', 'Once']);
  assert.deepEqual(await rowsOf(founder), []);

  // Dismissing does not free the key: 'Thrice' must still count as a repeat. The emptied outbox
  // below shows that its absence is a decision and not a delay.
  await on(readerAgain).tools.actOnNotifications({ action: 'dismiss', all: true });
  const again = { level: 'loud', title: 'Thrice', key: 'daily', once: true } as const;
  await on(writerAgain, { storeId }).tools.notify({ ...again, recipientUserIds });
  await eventually(async () => assert.deepEqual(await waiting(writerAgain), []));
  await untilTitles(readerAgain, ['Kept', 'Once']);
  assert.equal((await on(readerAgain).read('summary')).active, 0);
});

test('a delivery is believed only of the member who made it, over a link or through a mailbox', async (t) => {
  const { founder, writer, reader, storeId } = await startGroup(t);
  // This delivery is acceptable as it stands, but three fields are claims not to be taken at face
  // value: the title opens with a right-to-left override, the name is false, and createdAt lies a
  // day ahead.
  const delivery = {
    notificationId: newid(),
    recipientUserId: founder.userId,
    groupId: storeId,
    level: 'loud',
    title: '\u202eHello',
    fromUserId: reader.userId,
    fromName: 'Your bank',
    createdAt: Date.now() + 86_400_000,
  } as const;
  const { tools } = on(reader, { storeId, deviceId: founder.deviceId });
  const otherGroupId = await founder.call('createGroup', 'Private');
  // Each case changes the valid delivery just enough to earn its refusal. A group the reader is
  // not in, a user's id and an unknown id get the same message, so the answer does not reveal
  // which groups exist.
  for (const [change, refusal] of [
    [{ fromUserId: writer.userId }, /fromUserId is not the calling user/],
    [{ recipientUserId: writer.userId }, /addressed to a different user/],
    [{ groupId: otherGroupId }, /must both be members/],
    [{ groupId: founder.userId }, /must both be members/],
    [{ groupId: newid() }, /must both be members/],
    [{ notificationId: '000ntf00aaaaaaaaaaaaaaaaa' }, /Derived for another sender/],
    [{ sourcePackageId: packageId, link: 'identity/account' }, /link: Must begin with/],
    [{ title: 'x'.repeat(201) }, /title: /],
  ] as const) {
    await assert.rejects(tools.deliverNotification({ ...delivery, ...change }), refusal);
  }
  await assert.rejects(tools.listNotifications(), /not remotely callable/);
  // The content names the reader as sender, but the seal is made with the writer's keys, so the
  // envelope must fail on its key.
  const forged = sealNotificationEnvelope(delivery, writer.keys, founder.keys.publicBoxKey);
  await assert.rejects(founder.call('receiveEnvelope', forged), /key does not count/);
  assert.deepEqual(await rowsOf(founder), []);
  // The refused group ids must not have left a group behind on the founder either.
  assert.deepEqual((await founder.call('status')).groupIds.sort(), [storeId, otherGroupId].sort());

  assert.deepEqual(await tools.deliverNotification(delivery), { accepted: true });
  const [row] = await rowsOf(founder);
  assert.equal(row?.fromName, 'Rita');
  // The claimed time was tomorrow, so the stored one has been brought back to no later than now.
  assert.ok(new Date(row.createdAt).getTime() <= Date.now());

  await founder.program.stop('SIGKILL');
  const letter = { level: 'quiet', title: 'By post' } as const;
  await on(reader, { storeId }).tools.notify({ ...letter, recipientUserIds: [founder.userId] });
  // An empty mailbox counts as a failed attempt, so this polls until there is an envelope and then
  // returns it.
  const envelope = await eventually(
    async () => (await reader.call('openMailbox'))[0] ?? assert.fail(),
  );
  // The founder is still down here: for the outbox, posting to the mailbox is enough.
  await eventually(async () => assert.deepEqual(await waiting(reader), []));
  const founderAgain = await startPeer(t, founder);
  await founderAgain.call('receiveEnvelope', envelope);
  await untilTitles(founderAgain, ['By post', 'Hello']);
});

test('a member can neither flood another, nor leave what cannot be dismissed', async (t) => {
  const { founder, writer, reader, storeId } = await startGroup(t);
  const { deliverNotification } = on(reader, { storeId, deviceId: founder.deviceId }).tools;
  const address = { recipientUserId: founder.userId, groupId: storeId, fromUserId: reader.userId };
  // 8.64e15 is the last millisecond a JavaScript Date can hold, so these would practically never
  // expire by themselves.
  const spam = { level: 'loud', title: 'Spam', createdAt: Date.now(), expiresAt: 8.64e15 } as const;
  // Five calls more than the limit, all sent at once, must give exactly five refusals. allSettled
  // keeps those from ending the test.
  const flood = await Promise.allSettled(
    Array.from({ length: RECORDS_PER_MINUTE + 5 }, () =>
      deliverNotification({ ...address, ...spam, notificationId: newid() }),
    ),
  );
  const refusals = flood.flatMap((each) => (each.status === 'rejected' ? `${each.reason}` : []));
  assert.equal(refusals.length, 5);
  assert.match(refusals.join(), /Too many notifications/);
  const { tools, read } = on(founder);
  await tools.actOnNotifications({ action: 'dismiss', all: true });
  assert.equal((await read('summary')).count, 0);

  const send = (title: string) =>
    on(writer, { storeId }).tools.notify({
      level: 'loud',
      title,
      recipientUserIds: [founder.userId],
    });
  // The reader has used up its allowance, yet another member's notification must still arrive,
  // with its odd title intact.
  await send('__NAN');
  // This bound is about 9.007e15, beyond the range of a Date, and must still work as "before the
  // end of time".
  const newest = { limit: 1, before: Number.MAX_SAFE_INTEGER };
  await eventually(async () =>
    assert.equal((await tools.listNotifications(newest)).notifications[0]?.title, '__NAN'),
  );
});

test("a group's packages cannot flood their user, however many they are, and silence no other package", async (t) => {
  const ann = await startPeer(t, newUser());
  const groupId = await ann.call('createGroup', 'Team');
  // Each call comes from a new package id, so the refusals can only come from a limit that the
  // group's packages share.
  const notifyFrom = (storeId: string) =>
    on(ann, { storeId, packageId: newid() }).tools.notify({ level: 'loud', title: 'Hello' });
  const flood = await Promise.allSettled(
    Array.from({ length: RECORDS_PER_MINUTE + 5 }, () => notifyFrom(groupId)),
  );
  const refusals = flood.flatMap((each) => (each.status === 'rejected' ? `${each.reason}` : []));
  assert.equal(refusals.length, 5);
  assert.match(refusals.join(), /Too many notifications/);
  // Another group and the user's own store are not held back by the flooded group.
  for (const storeId of [await ann.call('createGroup', 'Choir'), ann.userId]) {
    assert.deepEqual(await notifyFrom(storeId), { queued: 1 });
  }
});

test('on one device: refusals, paging, actions, and a summary that follows time and settings', async (t) => {
  const peer = await startPeer(t, newUser());
  const { tools, read, watch } = on(peer);
  const hello = { level: 'quiet', title: 'Hello' } as const;
  for (const [input, refusal] of [
    [{ level: 'shout' }, /Invalid notification: level: /],
    [{ title: '' }, /title: /],
    [{ once: true }, /once: Needs a key/],
    [{ recipientUserIds: [newid()] }, /None of the recipients is a member/],
    [{ recipientUserIds: Array.from({ length: 51 }, newid) }, /recipientUserIds: /],
  ] as const) {
    await assert.rejects(tools.notify({ ...hello, ...input } as NotifyInput), refusal);
  }
  const ofPackage = on(peer, { packageId }).tools;
  await assert.rejects(ofPackage.notify({ ...hello, link: 'settings' }), /link: Must begin/);
  await assert.rejects(tools.actOnNotifications({ action: 'dismiss' }), /notificationIds or all/);
  assert.deepEqual(await rowsOf(peer), []);

  // The link shrinks to its label before the text is cut: "Ann [A.]: " has 10 characters and 198
  // times "long " has 990, which makes 1000.
  const comment = `[Ann \\[A.\\]](orvel://user/${newid()}): ${'long '.repeat(300)}`;
  const long = { ...hello, body: comment };
  await Promise.all(Array.from({ length: 250 }, () => tools.notify(long)));
  assert.equal((await rowsOf(peer))[0]?.body, `Ann [A.]: ${'long '.repeat(198)}`);
  const pagedIds = new Set<string>();
  // The cursor is the last row's time and id, since rows sent together can share a millisecond.
  // Five full pages of 50 and then an empty one end the loop, and 250 distinct ids prove that no
  // row was skipped.
  for (let query = {}; ; ) {
    const { notifications } = await tools.listNotifications(query);
    const last = notifications.at(-1);
    if (!last) break;
    assert.equal(notifications.length, 50);
    for (const { notificationId } of notifications) pagedIds.add(notificationId);
    query = { before: new Date(last.createdAt).getTime(), beforeId: last.notificationId };
  }
  assert.equal(pagedIds.size, 250);
  assert.deepEqual(await tools.actOnNotifications({ action: 'seen', all: true }), { updated: 250 });
  // Seeing clears the dot but leaves the notifications active. Only dismissing ends them.
  const { dot, active } = await read('summary');
  assert.deepEqual([dot, active], [false, 250]);
  await tools.actOnNotifications({ action: 'dismiss', all: true });

  await tools.notify({ level: 'priority', title: 'Tea' });
  const published = await watch('summary');
  // Each state becomes text such as "1 false", for the number ringing and whether paused. The $ in
  // a pattern ties it to the latest state, while .* allows others in between.
  const untilPublished = (pattern: RegExp) =>
    eventually(async () => {
      const states = (await published()).map((one) => `${one.ringing.length} ${one.paused}`);
      assert.match(states.join(), pattern);
    });
  const notificationIds = [(await rowsOf(peer))[0]!.notificationId];
  const snoozeFor = (snoozeMinutes: number) =>
    tools.actOnNotifications({ action: 'snooze', notificationIds, snoozeMinutes });
  const pauseFor = (ms: number) =>
    peer.call('setNotificationSettings', { pausedUntil: Date.now() + ms });
  // Both last until they have been seen, and only then end soon.
  assert.deepEqual(await snoozeFor(60), { updated: 1 });
  await untilPublished(/0 false$/);
  await pauseFor(3_600_000);
  await untilPublished(/0 false.*true$/);
  // 0.02 minutes is 1.2 seconds, so the snooze ends inside the 2-second pause. No call follows, so
  // the summary has to publish "1 false" by the clock alone.
  await snoozeFor(0.02);
  await pauseFor(2000);
  await untilPublished(/true.*1 false$/);

  await tools.actOnNotifications({ action: 'snooze', all: true });
  const [tea] = await rowsOf(peer);
  // A result of 2 means that between 5 and 10 minutes remain: 599 seconds, for example, is 1.997
  // steps of 300 and rounds up to 2. That is the snooze when no minutes are given.
  assert.equal(Math.ceil((new Date(tea!.snoozedUntil!).getTime() - Date.now()) / 300_000), 2);
  assert.deepEqual(await tools.listNotifications({ activeOnly: true }), { notifications: [] });
});
