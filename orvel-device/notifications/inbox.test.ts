/*
 * Checks how the inbox decides by the times that senders give, when deliveries and retractions
 * come late, twice or from a clock that is ahead. Each test sets createdAt by hand and then counts
 * what was retracted or is still active. The last one runs two stores of the same person, which
 * learn of each other's changes only through converge.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newid } from '../../sdk/util/ids';
import { openPerson } from '../../test/support/people';
import { converge, SyncedStore } from '../../test/support/synced-stores';
import { Inbox } from './inbox';
import { makeDelivery } from './records';

test('a retraction takes back what its sender had sent until then, and nothing much later when it comes again', async () => {
  const { userContext, userId } = await openPerson('Ann');
  const inbox = new Inbox(userContext);
  const sender = { groupId: newid(), fromUserId: newid() };
  const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
  const add = (title: string, createdAt: number) => {
    const delivery = makeDelivery({ level: 'loud', title, key: 'door' }, sender, userId);
    return inbox.add({ ...delivery, createdAt }, {});
  };
  const retraction = { ...sender, retract: true, recipientUserId: userId, key: 'door' } as const;
  const retract = (createdAt: number) => inbox.retract({ ...retraction, createdAt });

  await add('Sent by a device whose clock is ahead', minutesAgo(60));
  // By these clocks the row is two minutes younger than its retraction, which the skew tolerance
  // still allows.
  assert.equal(await retract(minutesAgo(62)), 1);
  await add('First', minutesAgo(10));
  const retractedAt = minutesAgo(9);
  assert.equal(await retract(retractedAt), 1);
  await add('Second', minutesAgo(1));
  // The first two rows are handled already and so filtered out, and "Second" is eight minutes
  // younger than this retraction, beyond the tolerance.
  assert.equal(await retract(retractedAt), 0);
  assert.equal(await retract(minutesAgo(0)), 1);
});

test('what a member sends once comes again after it was over, but not when a delivery is repeated', async () => {
  const { userContext, userId } = await openPerson('Ann');
  const inbox = new Inbox(userContext);
  const sender = { groupId: newid(), fromUserId: newid() };
  const flood = { level: 'loud', title: 'Flood', key: 'flood', once: true } as const;
  const over = { ...sender, retract: true, recipientUserId: userId, key: 'flood' } as const;
  const begunAt = Date.now() + 4 * 60_000; // by the sender's clock, which is ahead
  const addedAt = async (createdAt: number) => {
    await inbox.add({ ...makeDelivery(flood, sender, userId), createdAt }, {});
    return (await inbox.list({ activeOnly: true })).length;
  };

  assert.equal(await addedAt(begunAt), 1);
  await inbox.retract({ ...over, createdAt: begunAt + 1000 });
  // The row was handled at begunAt + 1000, which is not before begunAt, so this counts as a repeat
  // and the row stays retracted.
  assert.equal(await addedAt(begunAt), 0);
  // Now handledAt is a second before createdAt, so the same row is saved afresh, without its
  // handled fields.
  assert.equal(await addedAt(begunAt + 2000), 1);
});

test('an alarm that came again and was dealt with stays so when another device gets it only now', async () => {
  const ann = await openPerson('Ann');
  const openDevice = async (user: typeof ann) => {
    const store = await SyncedStore.open({ user, groupId: null });
    return { store, inbox: new Inbox(user.userContext) };
  };
  const desktop = await openDevice(ann);
  const laptop = await openDevice(await openPerson(ann, { storeId: newid() }));
  const sender = { groupId: newid(), fromUserId: newid() };
  // The laptop either has the row as already retracted, or still has it open and must retract it
  // itself.
  for (const hasHeardOfEnd of [true, false]) {
    const key = `flood, ${hasHeardOfEnd}`;
    const flood = { level: 'loud', title: 'Flood', key, once: true } as const;
    const first = makeDelivery(flood, sender, ann.userId);
    const end = { ...sender, retract: true, recipientUserId: ann.userId, key } as const;
    // Steps of one millisecond are enough: the end at +1 is before the return at +2, so add
    // revives the row.
    const over = { ...end, createdAt: first.createdAt + 1 };
    await desktop.inbox.add(first, {});
    if (!hasHeardOfEnd) await converge(desktop.store, laptop.store);
    await desktop.inbox.retract(over);
    if (hasHeardOfEnd) await converge(desktop.store, laptop.store);

    const again = { ...first, createdAt: first.createdAt + 2 };
    await desktop.inbox.add(again, {});
    assert.equal(await desktop.inbox.act({ action: 'acknowledge', all: true }), 1);
    await laptop.inbox.retract(over);
    await laptop.inbox.add(again, {});
    // The laptop has just revived the row, but dated when it was sent. The desktop's
    // acknowledgement is dated later and wins; a revival dated at its arrival would bring the
    // alarm back on both.
    await converge(desktop.store, laptop.store);
    for (const { inbox } of [desktop, laptop])
      assert.deepEqual(await inbox.list({ activeOnly: true }), []);
  }
});
