/*
 * Checks when StoreReads takes a store for read, with its two event sources replaced by Listeners
 * that the tests fire by hand. openDevice builds the host and returns the levers: read and resumed
 * for the events, pull for whether changes are still coming, and meet for adding rows to the
 * device list. The tests set these and then ask wasRead or firstCatchUp. The order counts, as a
 * read is stamped with the time of its notification and resumed wipes all stamps.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Devices } from '../../sdk/data/devices/devices';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import type { SyncLink } from '../sync/exchange/sync-link';
import { StoreReads } from './store-reads';

const DAY_MS = 86_400_000;

async function openDevice(t: TestContext) {
  const person = await openPerson('Ann');
  const { userContext, userId, personal } = person;
  const localDevice = { deviceId: newid() };
  const [read, resumed] = [new Listeners<[string, string]>('Failed:'), new Listeners('Failed:')];
  const pull = { isSyncing: false };
  // Every store gets this same object, so setting pull.isSyncing changes the answer for all of
  // them.
  const links = [{ statusOf: () => pull } as Partial<SyncLink> as SyncLink];
  const reads = new StoreReads({
    connections: { userContext, localDevice, onResume: resumed.add.bind(resumed) },
    syncEngine: { links, onStoreRead: read.add.bind(read) },
  });
  t.after(() => reads.dispose());
  const meet = (ownerId: string, { deviceId = newid(), daysAgo = 0 } = {}) => {
    const lastSeen = new Date(Date.now() - daysAgo * DAY_MS);
    const row = { deviceId, userId: ownerId, trustLevel: TrustLevel.Known };
    return Devices(personal).save({ ...row, firstSeen: lastSeen, lastSeen });
  };
  // The device's own row is left out by its id when others are looked up, so it still counts as
  // alone.
  await meet(userId, localDevice);
  return { person, userId, read, resumed, pull, reads, meet };
}

test('a store was read once another device has told all, since the start or a sleep', async (t) => {
  const { userId, read, resumed, pull, reads, meet } = await openDevice(t);
  assert.equal(await reads.wasRead(userId), true, 'an only device waits for nobody');
  await meet(userId);
  assert.equal(await reads.wasRead(userId), false);

  pull.isSyncing = true;
  read.notify(userId, userId); // from one device, while changes of another are still coming
  assert.equal(await reads.wasRead(userId), false);
  pull.isSyncing = false;
  read.notify(userId, userId);
  assert.equal(await reads.wasRead(userId), true);

  resumed.notify();
  assert.equal(await reads.wasRead(userId), false);
});

test('a clock that was set ahead makes no old read a new one, and nobody gone', async (t) => {
  const { userId, read, reads, meet } = await openDevice(t);
  await meet(userId);
  read.notify(userId, userId);
  // The first read is now 100 days old and misses `since`. The other device was last seen as long
  // ago, but stays present, being measured against the newest row, its own.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 100 * DAY_MS });
  const yesterday = Date.now() - DAY_MS;
  assert.equal(await reads.wasRead(userId, yesterday), false);
  read.notify(userId, userId);
  assert.equal(await reads.wasRead(userId, yesterday), true);
});

test('nobody is waited for who was only invited, or has not come for a month in which others have', async (t) => {
  const { person, userId, reads, meet } = await openDevice(t);
  const group = await foundGroup(person);
  const [ben, invited] = [newIdentity('Ben'), newIdentity('Cleo')];
  await meet(userId, { daysAgo: 31 });
  assert.equal(await reads.wasRead(userId), false);
  // Cleo's row is from today, which moves the limit to 30 days ago and drops the one of 31 days.
  await meet(invited.userId);
  assert.equal(await reads.wasRead(group.dataContextId), true);
  await addMember(group, ben, GroupMemberRole.Writer);
  await meet(ben.userId);
  assert.equal(await reads.wasRead(userId), true);
  assert.equal(await reads.wasRead(group.dataContextId), false);
});

test('the first catch-up ends once every store was read, or after ten seconds', async (t) => {
  const { person, userId, read, resumed, reads, meet } = await openDevice(t);
  const { dataContextId: groupId } = await foundGroup(person);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  await reads.firstCatchUp(); // an only device waits for nobody
  await meet(userId);

  let isCaughtUp = false;
  const caughtUp = reads.firstCatchUp().then(() => {
    isCaughtUp = true;
  });
  read.notify(userId, userId);
  // The awaits give the pending check time to finish; without them the flag would be false in any
  // case.
  for (let turn = 0; turn < 5; turn++) assert.equal(await reads.wasRead(groupId), false);
  assert.equal(isCaughtUp, false);
  read.notify(groupId, userId);
  await caughtUp;

  resumed.notify(); // now nothing was read
  const alone = reads.firstCatchUp();
  // Comes after the call, which has to set its timer first.
  t.mock.timers.tick(10_000);
  await alone;
});
