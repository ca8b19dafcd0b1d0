/*
 * Tests the hourly visits twice: among four devices opened by the test network, and with Visits
 * alone on a hand-made host. setInterval is mocked in both, so a minute passes only when a test
 * ticks it. The first test checks what arrives in the group's tables, waiting with eventually
 * since the exchange goes on after the tick. The second records whose link is open after each
 * hour's first minute, and reads the order of the turns from that.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { getUserRole } from '../../sdk/data/authority/authority';
import { GroupMembers } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { testFileService } from '../../test/support/files';
import { openDevice, type TestDevice } from '../../test/support/network';
import { type Note, notesMetaData } from '../../test/support/notes-table';
import { foundGroup, joinGroup } from '../../test/support/people';
import { publishReachability } from '../net/reachability';
import { groupAccessRules } from '../sync/group-access';
import { Mesh } from './mesh';
import { Visits } from './visits';

const { None, Writer } = GroupMemberRole;

function synchronise(t: TestContext, device: TestDevice): void {
  const mesh = new Mesh(
    device,
    testFileService(device),
    groupAccessRules(() => device.keys),
  );
  t.after(() => mesh.dispose());
}

const notesOf = (group: DataContext) => group.tableContainer.getTable<Note>(notesMetaData());

test('members get what others write, and hear of a removal, though all that they have links to pass nothing on', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  const [ann, ben] = [await openDevice(t, 'Ann'), await openDevice(t, 'Ben')];
  const silent = [await openDevice(t, 'Mo'), await openDevice(t, 'Zed')];
  const atAnn = await foundGroup(ann);
  for (const device of silent) await joinGroup(atAnn, device, Writer);
  const atBen = await joinGroup(atAnn, ben, Writer);
  for (const device of [ben, ...silent]) {
    const reach = { addresses: [device.address], protocols: ['ws'] };
    await publishReachability(atAnn, device.localDevice, reach);
  }
  // Only Ann and Ben run a mesh, so neither silent device forwards anything between them.
  for (const device of [ann, ben]) {
    synchronise(t, device);
    for (const other of silent) await device.connectTo(other);
  }
  const passMinutes = (count: number) => t.mock.timers.tick(count * 60_000);

  await notesOf(atBen).save({ noteId: ben.userId, title: 'by Ben' });
  await notesOf(atAnn).save({ noteId: ann.userId, title: 'by Ann' });
  // One minute is enough, as the very first tick of Visits counts as the end of an hour.
  passMinutes(1);
  await eventually(async () => {
    assert.ok(await notesOf(atAnn).get(ben.userId));
    assert.ok(await notesOf(atBen).get(ann.userId));
  });
  await ann.connectionManager.disconnectDevice(ben.deviceId);

  const [mo] = silent;
  const roleAtBen = () => getUserRole(atBen.dataContextId, mo!.userId, ben.userContext);
  assert.equal(await roleAtBen(), Writer);
  // A removal made here rather than received queues the group, so the next minute brings a visit
  // though the hour is not over.
  await GroupMembers(atAnn).delete(deterministicGroupMemberId(atAnn.dataContextId, mo!.userId));
  passMinutes(1);
  await eventually(async () => assert.equal(await roleAtBen(), None));

  assert.ok(await ann.networkManager.connectToDevice(ben.deviceId));
  // Sixty ticks include the end of an hour, when #leave removes any link still marked as a visit.
  passMinutes(60);
  assert.ok(ann.linkTo(ben), 'the link stays once somebody has asked for the device');
});

test('each hour one device is read, of somebody else each time, and its link goes again', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const devices = ['Mo', 'Mo', 'Mo', 'Mo', 'Ben', 'Cat', 'Dan'].map((userId, at) => ({
    deviceId: `${userId} ${at}`,
    userId,
  }));
  const isOff = ({ userId }: { userId: string }) => userId === 'Dan';
  const links = new Map<string, { connection: string; visit?: string; isTo(): boolean }>();
  const open = (deviceId: string) =>
    links.set(deviceId, { connection: deviceId, isTo: () => true });
  let isSyncing = false;
  let isAskedFor = false;
  // Object() returns `any`, which lets this partial host pass the type check.
  const visits = new Visits(
    Object({
      connections: {
        userContext: { subscribeToDataChangedAcrossAllGroups: () => ({ unsubscribe() {} }) },
        localDevice: { userId: 'Ann' },
        directory: { listStores: async () => [{ storeId: 'Group', devices }] },
        getLinks: () => [...links.values()],
        getLinkTo: ({ deviceId }: { deviceId: string }) => links.get(deviceId),
        removeConnection: async (connection: string) => links.delete(connection),
      },
      syncEngine: {
        links: [
          {
            sharedStoreIds: ['Group'],
            // With lastSyncedAt fixed, isSyncing alone decides whether a visit is done.
            statusOf: () => ({ isSyncing, lastSyncedAt: 1 }),
            isReading: () => false,
          },
        ],
      },
      connectToDevice: async (deviceId: string, userId: string) => {
        if (!isOff({ userId })) open(deviceId);
        else if (isAskedFor) for (const other of devices) if (!isOff(other)) open(other.deviceId);
      },
    }),
  );
  t.after(() => visits.dispose());
  const passMinutes = async (count: number) => {
    for (let minute = 0; minute < count; minute++) {
      t.mock.timers.tick(60_000);
      // Lets the dialling that the tick began finish before the next tick.
      await nextTurn();
    }
    return [...links.keys()].map((deviceId) => deviceId.split(' ')[0]);
  };

  const visited: (string | undefined)[] = [];
  for (let hour = 0; hour < 6; hour++) {
    isSyncing = hour === 3;
    visited.push(...(await passMinutes(1)));
    // A visited link is marked read at the second tick and removed at the third. While isSyncing
    // holds it stays, until the next hour's first tick removes it.
    assert.equal((await passMinutes(59)).length, isSyncing ? 1 : 0);
  }
  // Turns drawn as Mo, Dan, Ben, Cat give Mo, Ben, Cat: dialling Dan uses up his turn, and Ben
  // follows in the same hour. The next round repeats that.
  assert.deepEqual(visited.slice(0, 3).sort(), ['Ben', 'Cat', 'Mo']);
  assert.deepEqual(visited.slice(3), visited.slice(0, 3));

  // While it dials one that is off, somebody asks for all others: these links are not for a visit, and stay.
  isAskedFor = true;
  // Dan's turn comes within four hours; until then each visit's link is gone by the hour's end, so
  // links is empty.
  for (let hour = 0; hour < 4 && links.size === 0; hour++) await passMinutes(60);
  assert.equal((await passMinutes(60)).length, devices.length - 1);
});
