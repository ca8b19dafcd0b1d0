/*
 * Runs several devices in one process and checks, by their stores, links and dial attempts, whom
 * they dial, when, and what they publish. Addresses often get into a store through `learnOf`,
 * after which a started manager or an explicit `review()` acts on them. A review starts its dials
 * without waiting for them, so their results are awaited with `eventually`. Where waiting would
 * take minutes, the clock or an interval is mocked through the test's own `t`, which restores it
 * when the test ends.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { DataContext } from '../../sdk/context/data-context';
import {
  Devices,
  isDeviceOwnerSigned,
  isDeviceReachabilitySigned,
} from '../../sdk/data/devices/devices';
import { GroupMembers } from '../../sdk/data/groups/members';
import { noteUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { CLOCKS_APART } from '../../sdk/device-links/connection';
import { ICE_SERVERS_CALL } from '../../sdk/services/calls';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { freePort } from '../../test/support/free-port';
import { connectionPair } from '../../test/support/links';
import { openDevice, type TestDevice } from '../../test/support/network';
import { foundGroup, joinGroup, newIdentity } from '../../test/support/people';
import { Backoff } from './backoff';
import { LanDiscovery } from './lan-discovery';
import { publishReachability } from './reachability';
import { openWebSocket } from './web-socket';

/** Leaves in the store what synchronisation would have brought from the device. */
function learnOf(store: DataContext, device: TestDevice, addresses = [device.address]) {
  // The row is written by the function that the manager itself publishes with, and for the
  // device's own `localDevice`, so it carries the owner's signature. With an empty list it is a
  // signed row that offers nothing to dial.
  return publishReachability(store, device.localDevice, { addresses, protocols: ['ws'] });
}

test('a device publishes its signed addresses in every store, and again only when they change', async (t) => {
  captureConsole(t);
  const device = await openDevice(t, 'Ann');
  const stores = [device.personal, await foundGroup(device)];
  const published = async () => {
    // Right after `start()` this returns the review already queued there, so awaiting it also
    // waits for the first publishing.
    await device.networkManager.review();
    return Promise.all(stores.map((store) => Devices(store).get(device.deviceId)));
  };
  device.networkManager.start();
  const rows = await published();
  for (const row of rows) {
    assert.ok(row && isDeviceOwnerSigned(row, device.keys.publicKey));
    assert.ok(isDeviceReachabilitySigned(row, device.keys.publicKey));
    assert.deepEqual(
      [row.reachability?.addresses, row.reachability?.protocols],
      [[device.address], ['ws']],
    );
  }
  // Publishes the same address once more, past the manager's own memory of what it has published.
  // The rows must stay equal in full, so even a renewed `updatedAt` would show.
  await learnOf(device.personal, device);
  assert.deepEqual(await published(), rows);
  // The next review finds a reach that differs from the last one and forgets which stores it has
  // served. Without that, both would be skipped as already published.
  device.advertised[0] = 'http://127.0.0.9:1';
  for (const row of await published())
    assert.deepEqual(row?.reachability?.addresses, device.advertised);
});

test("a group reads the name that a user gives their device, and never the computer's own", async (t) => {
  const device = await openDevice(t, 'Ann');
  const stores = [device.personal, await foundGroup(device)];
  // The expected names are those in the personal store and in the group, in this order. Without a
  // chosen name the group gets undefined, while the user's own store has the host name both times.
  for (const [deviceName, expected] of [
    ['', [hostname(), undefined]],
    ['Red box', [hostname(), 'Red box']],
  ] as const) {
    // The second round publishes the same address as the first, so the new name alone has to bring
    // the group's row up to date.
    device.localDevice.setDisplayInfo({ deviceName });
    for (const store of stores) await learnOf(store, device);
    const rows = await Promise.all(stores.map((store) => Devices(store).get(device.deviceId)));
    assert.deepEqual(
      rows.map((row) => row?.reportedName),
      expected,
    );
  }
});

test("a member's device is dialled at its signed address, past a stale one, and again when lost", async (t) => {
  captureConsole(t);
  const [ann, bo, squatter] = [
    await openDevice(t, 'Ann'),
    await openDevice(t, 'Bo'),
    await openDevice(t, 'Squatter'),
  ];
  const group = await foundGroup(ann);
  await joinGroup(group, bo, GroupMemberRole.Writer);
  await learnOf(group, squatter);
  ann.networkManager.start();
  // Ann's manager is running by now, so the new row itself has to lead to the dial. The first
  // address is no network address and the second leads to another device, so the dial must get
  // past both to the third.
  await learnOf(group, bo, ['file:///etc', squatter.address, bo.address]);

  const first = await eventually(() => bo.linkTo(ann)!.connection);
  // Bo's side can have the link before Ann's does. Ann must hold it too before it is closed, or
  // she would have no loss to react to.
  await eventually(() =>
    assert.equal(ann.connectionManager.getLinks(group.dataContextId).length, 1),
  );
  // Ann counts the closed link as a failure, so she dials again after a wait of up to a second,
  // not at once.
  first.closeLocal();
  await eventually(() => assert.ok(bo.linkTo(ann)));
  assert.deepEqual(await Devices(squatter.personal).list(), []);
});

test('addresses that the owner did not sign are never dialled', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [a, b] = [await openDevice(t, user), await openDevice(t, user)];
  await learnOf(a.personal, b, []);
  const row = (await Devices(a.personal).get(b.deviceId))!;
  // Both spreads keep what was signed over the empty list, while the address and the time are
  // changed afterwards. The signature no longer fits the contents.
  const reachability = {
    ...row.reachability!,
    addresses: [b.address],
    updatedAt: Date.now() + 1000,
  };
  await Devices(a.personal).save({ ...row, reachability });
  assert.equal(await a.networkManager.connectToDevice(b.deviceId), false);
  // A dial that failed would make `connectToDevice` return false as well. The empty list shows
  // that none was begun.
  assert.deepEqual(a.connectionManager.meshMetrics.snapshot().attempts, []);
});

test('a carried question is answered only for a sender who shares a store', async (t) => {
  captureConsole(t);
  const [asker, carrier, target] = [
    await openDevice(t, 'Asker'),
    await openDevice(t, 'Carrier'),
    await openDevice(t, 'Target'),
  ];
  const group = await foundGroup(carrier);
  const atTarget = await joinGroup(group, target, GroupMemberRole.Writer);
  const atAsker = await joinGroup(group, asker, GroupMemberRole.Writer);
  await asker.connectTo(carrier);
  await carrier.connectTo(target);
  const handler = t.mock.fn(async (body: unknown) => {
    // The delay lets the impostor further down answer first, so the last question tests more than
    // who is quicker.
    await delay(50);
    return [body];
  });
  target.connectionManager.carriedMessages.handle('echo', handler);
  const known = {
    ...target,
    publicKey: target.keys.publicKey,
    storeIds: [atAsker.dataContextId],
    addresses: [],
  };
  const ask = () => asker.connectionManager.carriedMessages.ask(known, 'echo', 'hi');

  // The target's own copy of the group does not list the asker yet, although the carrier's does.
  // The handler must not run, which the single call counted below confirms.
  assert.equal(await ask(), undefined);
  // Brings the asker's user and membership rows into the target's copy by hand. From here on the
  // target can see that they share a store.
  await Users(atTarget).save({ ...asker.user });
  for (const row of await GroupMembers(group).list({ userId: asker.userId }))
    await GroupMembers(atTarget).save(row);
  assert.deepEqual(await ask(), ['hi']);
  assert.equal(handler.mock.callCount(), 1);

  // Another member has signed for the device's id, and is quick to answer in its place.
  const other = await openDevice(t, 'Other', { deviceId: target.deviceId });
  await joinGroup(group, other, GroupMemberRole.Reader);
  await learnOf(group, other);
  const link = await other.connectTo(carrier);
  link?.connection.on('net.deliver', (box) => box);
  // Asker, target and impostor make three. Two devices with the same id but different users must
  // both keep their links, or the question could not reach the right one.
  await eventually(() =>
    assert.equal(carrier.connectionManager.getLinks(group.dataContextId).length, 3),
  );
  assert.deepEqual(await ask(), ['hi']);
});

test('an indirect link is moved to WebSocket once one can be made', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [a, b] = [await openDevice(t, user), await openDevice(t, user)];
  const { client, server, address } = connectionPair({
    clientDevice: a.localDevice,
    serverDevice: b.localDevice,
    protocol: 'wrtc',
  });
  a.connectionManager.expectConnection(client);
  b.connectionManager.expectConnection(server);
  await client.doHandshake(address);
  await Promise.all([
    a.connectionManager.addConnection(client),
    b.connectionManager.addConnection(server),
  ]);
  await learnOf(a.personal, b);
  // The mock has to be in place before `start()`, which sets the upkeep interval. `setTimeout`
  // stays real, so reviews go on as usual.
  t.mock.timers.enable({ apis: ['setInterval'] });
  a.networkManager.start();
  // One upkeep interval passes. Reviews leave the pair alone because it counts as connected, so it
  // is the upkeep that dials again, by WebSocket.
  t.mock.timers.tick(60_000);
  await eventually(() => assert.deepEqual([a.linkTo(b)?.path, b.linkTo(a)?.path], ['ws', 'ws']));
});

test('the scan greets the listeners of its own network, and remembers who lives where', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const port = await freePort();
  const lan = {
    getLanAddresses: () => ['127.77.1.1'],
    getPort: () => port,
    schemes: ['ws'],
    intervalMs: 60_000,
  };
  const scanner = await openDevice(t, user, { host: '127.77.1.1', port, lan });
  const near = await openDevice(t, user, { host: '127.77.1.200', port });
  await openDevice(t, user, { host: '127.77.2.200', port });
  await scanner.client.setup(scanner.connectionManager);
  assert.deepEqual(
    scanner.connectionManager.getLinks().map((link) => link.deviceId),
    [near.deviceId],
  );

  await scanner.connectionManager.disconnectDevice(near.deviceId);
  // This test writes no address for the device into a store, so the dial depends on what the scan
  // has noted.
  assert.equal(await scanner.networkManager.connectToDevice(near.deviceId), true);
});

test('a neighbour that one scan missed is found by the next', async (t) => {
  captureConsole(t);
  const port = await freePort();
  const greeted: string[] = [];
  const lan = { getLanAddresses: () => ['127.77.3.1'], getPort: () => port, schemes: ['ws'] };
  const discovery = new LanDiscovery({ ...lan, intervalMs: 60_000 }, async (at) =>
    greeted.push(at),
  );
  t.after(() => discovery.dispose());
  await discovery.scan();
  await openDevice(t, 'Late', { host: '127.77.3.9', port });
  await discovery.scan();
  assert.deepEqual(greeted, [`ws://127.77.3.9:${port}`]);
});

test('a stranger is met once, but again and again while our clocks are apart', async (t) => {
  const [host, port] = ['127.77.4.9', await freePort()];
  await openDevice(t, 'Stranger', { host, port });
  const lan = { getLanAddresses: () => ['127.77.4.1'], getPort: () => port, schemes: ['ws'] };
  const outcomes = [CLOCKS_APART, CLOCKS_APART, 'Not welcome'];
  const discovery = new LanDiscovery({ ...lan, intervalMs: 60_000 }, async (address) => {
    // The resident is known before the greeting fails, yet after CLOCKS_APART the address must be
    // greeted anew: the three outcomes shrink to two, one and none over the first three scans.
    discovery.noteResident(address, newid());
    throw new Error(outcomes.shift());
  });
  t.after(() => discovery.dispose());
  for (const left of [2, 1, 0, 0]) {
    await discovery.scan();
    assert.equal(outcomes.length, left);
  }
});

test('a dial that gets no answer closes its connection', async (t) => {
  const sockets: Socket[] = [];
  // Accepts connections and never answers. Without `resume()` the socket would not read, and so
  // would not notice that the other side has closed.
  const silent = createServer((socket) => sockets.push(socket.on('error', () => {}).resume()));
  t.after(() => [silent.close(), ...sockets.map((socket) => socket.destroy())]);
  await once(silent.listen(0, '127.0.0.1'), 'listening');
  await assert.rejects(openWebSocket(`ws://127.0.0.1:${Object(silent.address()).port}`, 500));
  await eventually(() =>
    assert.deepEqual(
      sockets.map(({ closed }) => closed),
      [true],
    ),
  );
});

test('a change of our address probes the links at once, and a dead link has the service probed', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [mover, other] = [await openDevice(t, user), await openDevice(t, user)];
  const link = await mover.connectTo(other);
  await link.probe();
  mover.networkManager.start();
  // The first review has no earlier reach to compare with, so it probes nothing. It has to be over
  // before the address changes, or there would be no move to see.
  await mover.networkManager.review();
  t.mock.method(link.connection, 'ping', () => Promise.reject(new Error('dead')));
  const checks = t.mock.method(mover.connectionManager.cloudServer, 'check').mock;
  mover.advertised[0] = 'http://127.0.0.9:1';
  await mover.networkManager.review();
  // The review does not wait for its probes. This gives the failed ping time to close the link.
  await nextTurn();
  assert.equal(link.connection.closeIntent, 'unresponsive');
  // The move itself asks for one check, and the link that closes as unresponsive asks for the
  // second.
  assert.equal(checks.callCount(), 2);
});

test('clocks that are too far apart are told on both devices, until the two have met', async (t) => {
  const logged = captureConsole(t);
  const user = newIdentity();
  const [dialler, listener] = [await openDevice(t, user), await openDevice(t, user)];
  const [stranger, joiner] = [await openDevice(t, 'Stranger'), await openDevice(t, 'Joiner')];
  await Users(joiner.personal).save(user.user);
  await noteUserTrustLevel(user.userId, TrustLevel.NewUser, joiner.personal);
  listener.localDevice.setDisplayInfo({ userName: 'Ann' });
  await stranger.connectTo(listener);
  stranger.linkTo(listener)?.connection.closeLocal();
  await eventually(() => assert.ok(!listener.linkTo(stranger)));
  for (const device of [dialler, stranger, joiner]) {
    const { localDevice } = device;
    const getHandshake = localDevice.getHandshake.bind(localDevice);
    // The listener tells everybody its user's id and key, so a stranger can show them as their own.
    const { userId, publicKey } = device === stranger ? listener.localDevice : localDevice;
    const lateHandshake: typeof getHandshake = (...args) => {
      const { contents } = getHandshake(...args);
      // The changed contents need a new signature. The stranger signs with their own secret key
      // under the listener's public key, so that signature cannot match.
      return localDevice.signObjectWithSecretKey({ ...contents, userId, publicKey, timestamp: 1 });
    };
    // Just the first handshake is late: its timestamp is one millisecond after the epoch. Later
    // ones carry the real time, which lets the dialler and the joiner connect at the end.
    t.mock.method(localDevice, 'getHandshake', lateHandshake, { times: 1 });
    await assert.rejects(device.connectTo(listener));
  }
  const mismatches = () =>
    [dialler, listener, stranger, joiner].map(({ connectionManager }) =>
      connectionManager.clockMismatches.list().map(({ deviceId }) => deviceId),
    );
  // The listener notes its own user's dialler, but neither the stranger's false claim nor the
  // joiner, whose user it does not know. The joiner does know the listener's user and so notes the
  // mismatch on its side.
  await eventually(() =>
    assert.deepEqual(mismatches(), [
      [listener.deviceId],
      [dialler.deviceId],
      [],
      [listener.deviceId],
    ]),
  );
  assert.match(
    logged(),
    /^The clocks of this device and of Ann's device are more than five minutes apart/m,
  );
  assert.doesNotMatch(logged(), /Error handling/);
  for (const device of [dialler, joiner]) await device.connectTo(listener);
  await eventually(() => assert.deepEqual(mismatches(), [[], [], [], []]));
});

test('whoever could not be reached is dialled at once when the clock has been set', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [device, other] = [await openDevice(t, user), await openDevice(t, user)];
  const { connectionManager, networkManager } = device;
  networkManager.start();
  await learnOf(device.personal, other, [`http://127.0.0.1:${await freePort()}`]);
  await networkManager.review();
  for (let failures = 0; failures < 5; failures++) {
    // Requested dials do not heed the wait, but their failures still lengthen it. Five in a row
    // put the next regular dial off by more than twelve seconds.
    await networkManager.connectToDevice(other.deviceId);
  }
  const countDials = () => connectionManager.meshMetrics.snapshot().attempts.length;
  const before = countDials();
  await networkManager.review();
  assert.equal(countDials(), before, 'half a minute has to pass');
  // Moves the system time by an hour while `performance.now()` runs on. The offset between them
  // jumps by far more than a minute, so the review drops the failures and finds the device due.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 });
  await networkManager.review();
  await eventually(() => assert.ok(countDials() > before));
});

test('an account that was made under a clock ahead connects like any other', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 86_400_000 });
  const identity = newIdentity();
  // The identity was made a day ahead, but both devices are opened with the real time again. So
  // the account's age is what is tested, not a device whose clock is wrong.
  t.mock.timers.reset();
  const [device, other] = [await openDevice(t, identity), await openDevice(t, 'Other')];
  await other.connectTo(device);
});

test('the cloud service hands out ICE servers, and is dialled again when lost', async (t) => {
  captureConsole(t);
  const service = await openDevice(t, 'Service');
  const servers = [{ urls: 'stun:stun.invalid' }];
  service.connectionManager.onLinkOpened(({ connection }) =>
    connection.on(ICE_SERVERS_CALL.name, () => servers),
  );
  const { client, connectionManager, deviceId } = await openDevice(t, 'Ann', {
    cloudServerAddresses: [service.address],
  });
  // Listens before the setup, which may already bring the servers, so that the change is not
  // missed.
  const changed = new Promise((resolve) => client.onIceServersChanged(resolve));
  await client.setup(connectionManager);
  assert.deepEqual([await changed, client.getServerIceServers()], [servers, servers]);

  const urls: string[] = [];
  // `emitCurrent` reports the present connection at once, which gives the first URL. The second
  // can then come only from the new connection after the loss.
  client.onCloudServerConnected(({ serverUrl }) => urls.push(serverUrl), { emitCurrent: true });
  await service.connectionManager.disconnectDevice(deviceId);
  await eventually(() => assert.deepEqual(urls, [service.address, service.address]));
});

test('tries are put off from a second to five minutes', (t) => {
  // With the clock standing still, `remainingMs` is the whole wait that was just set.
  t.mock.method(performance, 'now', () => 0);
  const backoff = new Backoff();
  for (const seconds of [1, 2, 4, 8, 16, 32, 64, 128, 256, 300, 300]) {
    backoff.fail();
    // The wait may fall short of its nominal length by about a fifth: after the third failure it
    // is over 3160 and at most 4000 ms. Doubling 256 seconds would give 512, but the wait stops at
    // 300.
    assert.ok(backoff.remainingMs > seconds * 790 && backoff.remainingMs <= seconds * 1000);
  }
});
