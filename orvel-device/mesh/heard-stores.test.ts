/*
 * Checks when a store counts as heard, which means that what other devices hold of it has been
 * read, or that they have been waited for long enough. The tests share one setup with a real
 * personal store but hand-driven listeners and sync status: they save devices, announce reads and
 * resumes, and start new instances over the same store to play restarts. Mocked timers and clocks
 * stand in for days of running.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Devices } from '../../sdk/data/devices/devices';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import type { SyncLink } from '../sync/exchange/sync-link';
import { HeardStores } from './heard-stores';

async function openDevice(t: TestContext) {
  const person = await openPerson('Ann');
  const { userContext, userId, personal } = person;
  const localDevice = { deviceId: newid() };
  const [read, resumed] = [new Listeners<[string, string]>('Failed:'), new Listeners('Failed:')];
  // Every status query answers this same object, so a test that changes the flag is seen at the
  // next look.
  const pull = { isSyncing: false };
  const links = [{ statusOf: () => pull } as Partial<SyncLink> as SyncLink];
  const start = () => {
    const heard = new HeardStores({
      connections: { userContext, localDevice, onResume: resumed.add.bind(resumed) },
      syncEngine: { links, onStoreRead: read.add.bind(read) },
    });
    // Some tests dispose of an instance themselves, so disposing twice has to be harmless.
    t.after(() => heard.dispose());
    return heard;
  };
  const now = new Date();
  // Each call without a device id adds one more device for the owner.
  const meet = (ownerId: string, deviceId = newid()) =>
    Devices(personal).save({
      deviceId,
      userId: ownerId,
      firstSeen: now,
      lastSeen: now,
      trustLevel: TrustLevel.Known,
    });
  // The device itself is on record too, and must not be taken for another one to wait for.
  await meet(userId, localDevice.deviceId);
  return { person, userId, read, resumed, pull, start, meet };
}

test('a store is heard once another device has been read, to the end, since the start or a sleep', async (t) => {
  const { userId, read, resumed, pull, start, meet } = await openDevice(t);
  const heard = start();
  const told: string[] = [];
  heard.onHeard((storeId) => told.push(storeId));
  assert.equal(await heard.has([userId]), true, 'an only device waits for nobody');
  await meet(userId);
  assert.equal(await heard.has([userId]), false);

  pull.isSyncing = true;
  read.notify(userId, userId); // from one device, while the log of another is still being read
  assert.deepEqual([await heard.has([userId]), told], [false, []]);
  pull.isSyncing = false;
  read.notify(userId, userId);
  assert.deepEqual([await heard.has([userId]), told], [true, [userId]]);
  // The second argument limits how long ago the read may have been, and even a read of this moment
  // is too old for -1.
  assert.equal(await heard.has([userId], -1), false, 'not so recently');

  resumed.notify();
  assert.equal(await heard.has([userId]), false);
});

test('of a group that was put away, nothing is heard until it is read again', async (t) => {
  const { person, userId, read, start, meet } = await openDevice(t);
  const { dataContextId: groupId } = await foundGroup(person);
  const heard = start();
  await meet(userId);
  // The first argument is the store and the second a user. For a personal store the two are the
  // same id.
  read.notify(groupId, userId);
  assert.equal(await heard.has([groupId]), true);
  await removeGroup(person.userContext, groupId);
  await restoreGroup(person.userContext, groupId);
  assert.equal(await heard.has([groupId]), false);
});

test('what a clock that was set ahead takes for over waits until the clock of another device agrees', async (t) => {
  const { userId, read, start, meet } = await openDevice(t);
  const day = 86_400_000;
  const heard = start();
  await meet(userId);
  read.notify(userId, userId);
  // Only the date jumps, by 30 days, so the read from just now looks older than the 23 days
  // allowed. The next read is dated by the new clock and counts again.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 30 * day });
  assert.equal(await heard.has([userId], 23 * day), false);
  read.notify(userId, userId);
  assert.equal(await heard.has([userId], 23 * day), true);
});

test('a member whose log never ends keeps nothing waiting for ever', async (t) => {
  const { userId, read, pull, start, meet } = await openDevice(t);
  await meet(userId);
  pull.isSyncing = true;
  // The mock has to be in place before the start, or the interval set up there would run on real
  // time.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const alone = start();
  assert.equal(await alone.has([userId]), false);
  t.mock.timers.tick(7 * 86_400_000);
  t.mock.timers.reset();
  await alone.dispose();
  // This is a new instance, so the week that was waited is kept in the store and not just in
  // memory.
  assert.equal(await start().has([userId]), true, 'nobody else has come in a week');

  const heard = start();
  read.notify(userId, userId);
  await heard.dispose();
  // The new read ends the leave that the week had given, and the log is still being read, so the
  // store is unheard again.
  assert.equal(await heard.has([userId]), false);
  // Eleven minutes on the steady clock are enough for that read to count, although the sync status
  // has not changed.
  const later = performance.now() + 11 * 60_000;
  t.mock.method(performance, 'now', () => later);
  assert.equal(await heard.has([userId]), true, 'another was read long ago');
});

test('a group waits for its members, but not for somebody who was only invited', async (t) => {
  const { person, userId, start, meet } = await openDevice(t);
  const group = await foundGroup(person);
  const [ben, invited] = [newIdentity('Ben'), newIdentity('Cleo')];
  const heard = start();
  // Cleo's device is known but she is no member of the group, so it holds up neither store.
  await meet(invited.userId);
  assert.equal(await heard.has([userId, group.dataContextId]), true);
  await addMember(group, ben, GroupMemberRole.Writer);
  await meet(ben.userId);
  // Ben's device matters to the group only. Asked for together, the stores are heard only if both
  // are.
  assert.equal(await heard.has([userId]), true);
  assert.equal(await heard.has([userId, group.dataContextId]), false);
});

test('a device that is never seen again is waited for a week of running, over all restarts', async (t) => {
  const { userId, read, start, meet } = await openDevice(t);
  await meet(userId);
  // Plays one run of the program. The answer is taken at its start, before its minutes pass, so it
  // reflects the earlier runs only. A run that does not ask answers false and just adds its time.
  async function runFor(minutes: number, isAsked = true) {
    t.mock.timers.enable({ apis: ['setInterval'] });
    const heard = start();
    const wasHeard = isAsked && (await heard.has([userId]));
    t.mock.timers.tick(minutes * 60_000);
    t.mock.timers.reset();
    await heard.dispose();
    return wasHeard;
  }
  // Whoever asked once, such as a guest with an open link, may not ask again at each start.
  for (let day = 0; day < 7; day++) assert.equal(await runFor(24 * 60, day === 0), false);
  // Seven runs of 24 * 60 minutes make 10,080, a full week, so the eighth starts with nobody left
  // to wait for.
  assert.equal(await runFor(1), true);

  const heard = start();
  // A read starts the wait afresh, and the week already spent no longer counts.
  read.notify(userId, userId);
  await heard.dispose();
  assert.equal(await runFor(1), false, 'it has been seen again');
});
