import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Devices } from '../../sdk/data/devices/devices';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { eventually } from '../../test/support/eventually';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../test/support/people';
import { holdSteadyClock } from '../../test/support/process-clock';
import type { SyncLink } from '../sync/exchange/sync-link';
import { HeardStores } from './heard-stores';

async function openDevice(t: TestContext) {
  const person = await openPerson('Ann');
  const { userContext, userId, personal } = person;
  const localDevice = { deviceId: newid() };
  const [read, resumed] = [new Listeners<[string, string]>('Failed:'), new Listeners('Failed:')];
  const pull = { isSyncing: false };
  const links = [{ statusOf: () => pull } as Partial<SyncLink> as SyncLink];
  const dialled: string[] = [];
  const dialSharers = async (_storeId: string, userIds: readonly string[] = []) => {
    dialled.push(...userIds);
    return [];
  };
  const start = () => {
    const heard = new HeardStores({
      dialSharers,
      connections: { userContext, localDevice, onResume: resumed.add.bind(resumed) },
      syncEngine: { links, onStoreRead: read.add.bind(read) },
    });
    t.after(() => heard.dispose());
    return heard;
  };
  const now = new Date();
  const meet = (ownerId: string, deviceId = newid()) =>
    Devices(personal).save({
      deviceId,
      userId: ownerId,
      firstSeen: now,
      lastSeen: now,
      trustLevel: TrustLevel.Known,
    });
  await meet(userId, localDevice.deviceId);
  return { dialled, person, userId, read, resumed, pull, start, meet };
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
  assert.equal(await heard.has([userId], -1), false, 'not so recently');

  const clock = holdSteadyClock(t);
  clock.pass(5);
  assert.ok(heard.awakeMs >= 5);
  resumed.notify();
  assert.equal(await heard.has([userId]), false);
  assert.equal(heard.awakeMs, 0);
});

test('of a group that was put away, nothing is heard until it is read again', async (t) => {
  const { person, userId, read, start, meet } = await openDevice(t);
  const { dataContextId: groupId } = await foundGroup(person);
  const heard = start();
  await meet(userId);
  read.notify(groupId, userId);
  assert.equal(await heard.has([groupId]), true);
  await removeGroup(person.userContext, groupId);
  const awayMs = heard.awakeMs;
  await restoreGroup(person.userContext, groupId);
  assert.equal(await heard.has([groupId]), false);
  const openMs = heard.openMs(groupId);
  assert.ok(openMs <= heard.awakeMs - awayMs, 'only since it is back');
});

test('what a clock that was set ahead takes for over waits until the clock of another device agrees', async (t) => {
  const { userId, read, start, meet } = await openDevice(t);
  const day = 86_400_000;
  const heard = start();
  await meet(userId);
  read.notify(userId, userId);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 30 * day });
  assert.equal(await heard.has([userId], 23 * day), false);
  read.notify(userId, userId);
  assert.equal(await heard.has([userId], 23 * day), true);
});

test('a member whose log never ends keeps nothing waiting for ever', async (t) => {
  const { userId, read, pull, start, meet } = await openDevice(t);
  await meet(userId);
  pull.isSyncing = true;
  t.mock.timers.enable({ apis: ['setInterval'] });
  const alone = start();
  assert.equal(await alone.has([userId]), false);
  t.mock.timers.tick(7 * 86_400_000);
  t.mock.timers.reset();
  await alone.dispose();
  assert.equal(await start().has([userId]), true, 'nobody else has come in a week');

  const heard = start();
  read.notify(userId, userId);
  await heard.dispose();
  assert.equal(await heard.has([userId]), false);
  const later = performance.now() + 11 * 60_000;
  t.mock.method(performance, 'now', () => later);
  assert.equal(await heard.has([userId]), true, 'another was read long ago');
});

test('a group waits for its members, but not for somebody who was only invited', async (t) => {
  const { person, userId, start, meet } = await openDevice(t);
  const group = await foundGroup(person);
  const [ben, invited] = [newIdentity('Ben'), newIdentity('Cleo')];
  const heard = start();
  await meet(invited.userId);
  assert.equal(await heard.has([userId, group.dataContextId]), true);
  await addMember(group, ben, GroupMemberRole.Writer);
  await meet(ben.userId);
  assert.equal(await heard.has([userId]), true);
  assert.equal(await heard.has([userId, group.dataContextId]), false);
});

test('a device that is never seen again is waited for a week of running, over all restarts', async (t) => {
  const { userId, read, start, meet } = await openDevice(t);
  await meet(userId);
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
  assert.equal(await runFor(1), true);

  const heard = start();
  read.notify(userId, userId);
  await heard.dispose();
  assert.equal(await runFor(1), false, 'it has been seen again');
});

test('only the device of an Admin tells who is in a group, and none for a week of running is enough too', async (t) => {
  const { person, userId, read, start } = await openDevice(t);
  const group = await foundGroup(person);
  const groupId = group.dataContextId;
  const [ben, wim] = [newIdentity('Ben'), newIdentity('Wim')];
  await addMember(group, ben, GroupMemberRole.Admin);
  await addMember(group, wim, GroupMemberRole.Writer);
  async function runFor(minutes: number, source = wim) {
    t.mock.timers.enable({ apis: ['setInterval'] });
    const heard = start();
    for (const id of [userId, source.userId]) read.notify(groupId, id);
    const hasHeard = await heard.hasFromAdmin(groupId);
    t.mock.timers.tick(minutes * 60_000);
    t.mock.timers.reset();
    await heard.dispose();
    return hasHeard;
  }
  assert.equal(await runFor(6 * 24 * 60), false);
  assert.equal(await runFor(1, ben), true);
  assert.equal(await runFor(6 * 24 * 60), false);
  assert.equal(await runFor(24 * 60), false, 'an Admin has been met since the first six days');
  assert.equal(await runFor(1), true);
});

test('whoever asks for the Admins in vain has their devices dialled, and is told once one was read', async (t) => {
  const { dialled, person, userId, read, start } = await openDevice(t);
  const group = await foundGroup(person);
  const groupId = group.dataContextId;
  const [ben, wim] = [newIdentity('Ben'), newIdentity('Wim')];
  await addMember(group, ben, GroupMemberRole.Admin);
  await addMember(group, wim, GroupMemberRole.Writer);
  const heard = start();
  const told: string[] = [];
  heard.onHeard((storeId) => told.push(storeId));
  read.notify(groupId, wim.userId);
  assert.equal(await heard.hasFromAdmin(groupId), false);
  await eventually(() => assert.deepEqual(new Set(dialled), new Set([userId, ben.userId])));
  assert.deepEqual(told, []);
  read.notify(groupId, ben.userId);
  await eventually(() => assert.deepEqual(told, [groupId]));
});

test("the user's other device may have slept as long, and tells of no removal by another Admin", async (t) => {
  const { person, userId, read, start } = await openDevice(t);
  const group = await foundGroup(person);
  const groupId = group.dataContextId;
  const heard = start();
  read.notify(groupId, userId);
  assert.equal(await heard.hasFromAdmin(groupId), true, 'there is no other');
  const ben = newIdentity('Ben');
  await addMember(group, ben, GroupMemberRole.Admin);
  assert.equal(await heard.hasFromAdmin(groupId), false);
  read.notify(groupId, ben.userId);
  assert.equal(await heard.hasFromAdmin(groupId), true);
});

test('a removed Admin is no witness of who is in a group, nor is one whom others may have removed unheard', async (t) => {
  const { person, read, start } = await openDevice(t);
  const [fay, ben, cleo] = [await openPerson('Fay'), newIdentity('Ben'), newIdentity('Cleo')];
  const founded = await foundGroup(fay);
  const group = await joinGroup(founded, person, GroupMemberRole.Admin);
  const groupId = group.dataContextId;
  const heard = start();
  for (const admin of [ben, cleo]) {
    await GroupMembers(group).save(await addMember(founded, admin, GroupMemberRole.Admin));
  }
  const hasHeard = () => heard.hasFromAdmin(groupId);
  read.notify(groupId, ben.userId);
  assert.equal(await hasHeard(), false, 'Cleo may have removed him');
  await GroupMembers(group).delete((await GroupMembers(group).findOne({ userId: ben.userId }))!);
  assert.equal(await hasHeard(), false);
  read.notify(groupId, cleo.userId);
  assert.equal(await hasHeard(), false);
  read.notify(groupId, fay.userId);
  assert.equal(await hasHeard(), true);
});

test('an Admin who is never seen again is waited for a week of running, though others come every day', async (t) => {
  const { person, userId, read, start } = await openDevice(t);
  const group = await foundGroup(person);
  const groupId = group.dataContextId;
  const [ben, cleo] = [newIdentity('Ben'), newIdentity('Cleo')];
  for (const admin of [ben, cleo]) await addMember(group, admin, GroupMemberRole.Admin);
  async function runForDay(...userIds: string[]) {
    t.mock.timers.enable({ apis: ['setInterval'] });
    const heard = start();
    for (const source of userIds) read.notify(groupId, source);
    const hasHeard = await heard.hasFromAdmin(groupId);
    t.mock.timers.tick(24 * 3_600_000);
    t.mock.timers.reset();
    await heard.dispose();
    return hasHeard;
  }
  for (let day = 0; day < 7; day++) assert.equal(await runForDay(userId, ben.userId), false);
  assert.equal(await runForDay(userId, ben.userId), true);
  assert.equal(await runForDay(userId), false, 'nobody has come');
  assert.equal(await runForDay(ben.userId, cleo.userId), true);
  assert.equal(await runForDay(ben.userId), false, 'she has been seen again');
});

test('the founder alone may not know whom another Admin has removed', async (t) => {
  const { person, read, start } = await openDevice(t);
  const [fay, ben] = [await openPerson('Fay'), newIdentity('Ben')];
  const founded = await foundGroup(fay);
  const group = await joinGroup(founded, person, GroupMemberRole.Admin);
  const heard = start();
  read.notify(group.dataContextId, fay.userId);
  assert.equal(await heard.hasFromAdmin(group.dataContextId), true, 'there is no other');
  await GroupMembers(group).save(await addMember(founded, ben, GroupMemberRole.Admin));
  assert.equal(await heard.hasFromAdmin(group.dataContextId), false);
  read.notify(group.dataContextId, ben.userId);
  assert.equal(await heard.hasFromAdmin(group.dataContextId), true);
});

test('a removed Admin is no witness either beside one whom he has made up, or once he has removed who knows better', async (t) => {
  const { person, read, start } = await openDevice(t);
  const group = await foundGroup(person);
  const groupId = group.dataContextId;
  const [ben, mo, zed, kim] = ['Ben', 'Mo', 'Zed', 'Kim'].map((name) => newIdentity(name));
  assert.ok(ben && mo && zed && kim);
  for (const admin of [ben, mo]) await addMember(group, admin, GroupMemberRole.Admin);
  const members = GroupMembers(group);
  const say = async (
    signer: Identity,
    member: Identity,
    role: GroupMemberRole,
    deleted = false,
  ) => {
    const signedAt = Date.now() + 1;
    const dated = { signedAt, ...(deleted && { deleted }) };
    await Users(group).save({ ...member.user });
    await members.save(signedMembership(groupId, signer, member, role, dated));
  };
  await say(mo, zed, GroupMemberRole.Admin);
  await say(ben, kim, GroupMemberRole.Admin);
  const hasHeardFrom = async (...admins: Identity[]) => {
    const heard = start();
    for (const admin of admins) read.notify(groupId, admin.userId);
    return heard.hasFromAdmin(groupId);
  };
  assert.equal(await hasHeardFrom(mo), false);
  assert.equal(await hasHeardFrom(mo, zed), false);
  assert.equal(await hasHeardFrom(zed, kim), true, 'not both can have been removed');
  assert.equal(await hasHeardFrom(mo, zed, ben, kim), true);
  for (const other of [kim, ben]) await say(mo, other, GroupMemberRole.None, true);
  assert.equal(await hasHeardFrom(mo, zed), false);
});
