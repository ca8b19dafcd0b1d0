/*
 * Runs the connection manager against other devices and checks which links it keeps, replaces,
 * closes or refuses, and what each shares. Links come about in two ways: whole test devices dial
 * each other, or a test does the handshake on a wired pair of connections and then hands one or
 * both ends to a manager, which lets it choose the protocol, the source address and the moment.
 * Time is mostly moved by hand, with mocked timers for pings and grace periods and a mocked date
 * for the age of links. The tests on full hosts set a small maximum and look at who is left.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import type { DataContext } from '../../sdk/context/data-context';
import { Devices } from '../../sdk/data/devices/devices';
import { type Invite, Invites } from '../../sdk/data/invites';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import type { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { detectIdentityRotatedAway } from '../../sdk/key-resolution/rotated-away';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { connectionPair } from '../../test/support/links';
import { openDevice, type TestDevice } from '../../test/support/network';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  rotated,
} from '../../test/support/people';
import { holdSteadyClock } from '../../test/support/process-clock';
import { PING_INTERVAL_MS, STRANGER_GRACE_MS } from './connection-manager';
import { PING_TIMEOUT_MS } from './device-link';
import { countUsedSlots } from './link-capacity';
import { publishReachability } from './reachability';

/**
 * Two devices of one user, so that the user's personal store is what they share. The ids are
 * sorted: the first device has the smaller one, which decides between two links on equal paths.
 */
async function ownDevices(t: TestContext, user = newIdentity()) {
  captureConsole(t);
  const [low, high] = [newid(), newid()].sort();
  return [
    await openDevice(t, user, { deviceId: low }),
    await openDevice(t, user, { deviceId: high }),
  ] as const;
}

/** A handshaken pair that neither manager has been given yet. */
async function handshaken(from: TestDevice, to: TestDevice, protocol = 'ws') {
  const pair = connectionPair({
    clientDevice: from.localDevice,
    serverDevice: to.localDevice,
    protocol,
  });
  await pair.client.doHandshake(pair.address);
  // Gives each manager its own end at the same time, and resolves once both have decided whether
  // to keep it.
  const add = () =>
    Promise.all([
      from.connectionManager.addConnection(pair.client),
      to.connectionManager.addConnection(pair.server),
    ]);
  return { ...pair, add };
}

/** A new device of that user dials the host from that address. */
async function arriveFrom(source: string, { userId, keys }: Identity, host: TestDevice) {
  const { client, server, address } = connectionPair({
    clientDevice: new Device(userId, newid(), keys),
    serverDevice: host.localDevice,
  });
  // The host is told of the source address before the handshake, since it already shares out its
  // reading time by address while that goes on. The result is the link, or undefined when the host
  // has turned the device away. The client's end belongs to no manager, so the decision is the
  // host's alone.
  host.connectionManager.expectConnection(server, source);
  await client.doHandshake(address);
  return host.connectionManager.addConnection(server);
}

/**
 * A contact invite of ours that is still pending and runs for an hour. It holds the user id of the
 * recipient but no key, so a test can make up any number of identities that claim to be the guest.
 */
function inviteOut(recipientUserId: string) {
  const createdAt = new Date();
  const expiresAt = new Date(+createdAt + 3_600_000);
  const kind = { direction: 'out', type: 'contact', mode: 'direct', status: 'pending' } as const;
  return { ...kind, inviteId: newid(), recipientUserId, epoch: 0, createdAt, expiresAt };
}

test('a link is announced on both sides, and the first calls find their handlers', async (t) => {
  const [a, b] = await ownDevices(t);
  const heard: unknown[] = [];
  for (const { connectionManager, deviceId } of [a, b]) {
    // Each side adds its handler and calls the other within the same listener. If one side were
    // told of the link too late, the other's first call could find no handler and end in
    // assert.fail.
    connectionManager.onLinkOpened(({ connection }) => {
      connection.on('hello', () => deviceId);
      connection.emit('hello').then((answer) => heard.push(answer), assert.fail);
    });
    connectionManager.onLinkClosed(() => heard.push('closed'));
  }
  const link = await a.connectTo(b);
  assert.equal(link.connection.connectionAddress, b.address.replace('http', 'ws'));
  await eventually(() => assert.deepEqual(heard.toSorted(), [a.deviceId, b.deviceId]));
  assert.deepEqual(b.linkTo(a)?.sharedStoreIds, [a.userId]);
  await eventually(() => assert.ok(link.latencyMs > 0));

  assert.equal(await a.connectTo(b), link);
  await b.connectionManager.disconnectDevice(a.deviceId);
  // The first two entries are the answers from above. Hanging up on one side has to be announced
  // once on each.
  await eventually(() => assert.deepEqual(heard.slice(2), ['closed', 'closed']));
});

test('once the key has handed over to another, whoever still comes with it is no device of the user', async (t) => {
  const anchor = anchorAt('ada');
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  // The variable and the fetcher belong to the whole process, so without this the later tests in
  // this file would run with them too.
  t.after(() => {
    delete process.env.ORVEL_RECOVERY_DELAY_MS;
    setAnchorFetcher(undefined);
  });
  // In both rounds the anchor shows another key for the same user, and b drops its link. With a
  // handover from the old key, the old key is finished and a new dial is refused. Without one, the
  // listed key has nothing to do with the old one, and a may connect again.
  for (const hasHandedOver of [true, false]) {
    const [a, b] = await ownDevices(t, anchored(newIdentity(), anchor));
    const next = anchored(hasHandedOver ? rotated(a) : newIdentity('Ada', a.userId), anchor);
    await a.connectTo(b);
    await eventually(() => assert.ok(b.linkTo(a)));
    setAnchorFetcher(async () => listing(next));
    await detectIdentityRotatedAway(b.user, next.user, b.userContext);
    await eventually(() => assert.equal(a.linkTo(b), undefined));
    if (!hasHandedOver) await a.connectTo(b);
    // A call that comes while the former link is still closing ends with that one.
    else await eventually(() => assert.rejects(a.connectTo(b), { error: 'Untrusted connection' }));
  }
});

test('two devices that dial each other at once end with the same single link', async (t) => {
  const [a, b] = await ownDevices(t);
  for (let round = 0; round < 10; round++) {
    // One of the two dials may well lose and reject, which is fine as long as a link is left. The
    // rounds repeat because the order in which the two dials meet differs from one to the next.
    await Promise.allSettled([a.connectTo(b), b.connectTo(a)]);
    await eventually(async () => {
      const [ours, theirs] = [a.linkTo(b), b.linkTo(a)];
      assert.ok(ours && (await ours.probe()));
      assert.equal(ours.connection.connectionId, theirs?.connection.connectionId);
      // Counts the sockets that each listener has accepted and still holds. One link in all means
      // one socket at the device that was dialled and none at the other, hence 0 and 1 in either
      // order; a leftover of the losing dial would show up here.
      const sockets = await Promise.all(
        [a, b].map(({ listener }) => promisify(listener.getConnections).call(listener)),
      );
      assert.deepEqual(sockets.toSorted(), [0, 1]);
    });
    await a.connectionManager.disconnectDevice(b.deviceId);
    await eventually(() => assert.equal(b.linkTo(a), undefined));
  }
});

test('of two links the better path stays, then the one that the smaller id dialled', async (t) => {
  const [low, high] = await ownDevices(t);
  // Each row is a new link: who dials whom, over what, and what becomes of it. The wrtc link
  // replaces the relay and ws replaces wrtc, though the larger id dialled both. Then wt loses to
  // ws although the smaller id dialled it, so the path counts first. Of two ws links the one
  // dialled by the smaller id wins, whether it comes second, as in the fifth row, or first, as in
  // the last.
  const steps = [
    [low, high, 'relay', 'kept'],
    [high, low, 'wrtc', 'kept'],
    [high, low, 'ws', 'kept'],
    [low, high, 'wt', 'closed'],
    [low, high, 'ws', 'kept'],
    [high, low, 'ws', 'closed'],
  ] as const;
  let keptId: string | undefined;
  for (const [from, to, protocol, fate] of steps) {
    const { add, client } = await handshaken(from, to, protocol);
    await add();
    if (fate === 'kept') keptId = client.connectionId;
    const ids = [low.linkTo(high), high.linkTo(low)].map((link) => link?.connection.connectionId);
    // Both managers must come to the same choice on their own. If they differed, each could close
    // the link that the other has kept.
    assert.deepEqual(ids, [keptId, keptId]);
    assert.equal(client.socket.connected, fate === 'kept');
  }
});

test('a dead link is found by its ping, and gives way to a worse one that lives', async (t) => {
  const [low, high] = await ownDevices(t);
  const [dead, fresh] = [await handshaken(low, high), await handshaken(low, high, 'wrtc')];
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  // From here on, what this end sends reaches nobody, while the socket still counts as connected.
  // Only an unanswered ping can tell.
  dead.clientWire.peer = undefined;
  await low.connectionManager.addConnection(dead.client);
  // Not awaited yet: the manager first pings the link that it has, and with mocked timers that
  // ping times out only at the tick below. Awaiting here would hang.
  const adding = low.connectionManager.addConnection(fresh.client);
  t.mock.timers.tick(PING_TIMEOUT_MS);
  const link = await adding;
  assert.deepEqual([link?.connection, dead.client.closeIntent], [fresh.client, 'unresponsive']);

  await link?.probe();
  fresh.clientWire.peer = undefined;
  // The first tick sets off the regular ping, the second lets it time out. One tick over the sum
  // would not show that the two are separate steps.
  t.mock.timers.tick(PING_INTERVAL_MS);
  t.mock.timers.tick(PING_TIMEOUT_MS);
  t.mock.timers.reset();
  await eventually(() => assert.equal(low.linkTo(high), undefined));
});

/** A link that has answered a ping, and whose next ones time out when the test says so. */
async function linkWithStoppedClock(t: TestContext) {
  const [a, b] = await ownDevices(t);
  const ends = await handshaken(a, b);
  await a.connectionManager.addConnection(ends.client);
  const link = a.linkTo(b)!;
  await link.probe();
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  return { link, ...ends };
}

test('a ping that is stuck behind a file on its way out is no sign of death, until that stands still', async (t) => {
  const { link, clientWire } = await linkWithStoppedClock(t);
  clientWire.peer = undefined;
  clientWire.bufferedAmount = 2_000_000;
  // The unsent bytes are changed between the ping and its timeout. In the first call they fall
  // from 2,000,000 to 1,000,000, so the link is still moving and counts as alive. In the second
  // they go from 1,000,000 to 1,001,000, so nothing has left and the link is dead.
  const isAliveAfter = (unsentBytes: number) => {
    const probe = link.probe();
    clientWire.bufferedAmount = unsentBytes;
    t.mock.timers.tick(PING_TIMEOUT_MS);
    return probe;
  };
  const isAliveWhileMoving = await isAliveAfter(1_000_000);
  const isAliveAtAStandstill = await isAliveAfter(1_001_000); // with the ping itself
  t.mock.timers.reset();
  assert.deepEqual([isAliveWhileMoving, isAliveAtAStandstill], [true, false]);
});

test('a device that is gone amid a file is found by its ping, though the system goes on taking pings', async (t) => {
  const { link, client, clientWire } = await linkWithStoppedClock(t);
  clientWire.peer = undefined;
  // Not awaited, as the other end is gone and the ping has to start while the file is still on its
  // way.
  void client.socket.sendRawBytes('file', new Uint8Array(4_000_000));
  const probe = link.probe();
  t.mock.timers.tick(PING_TIMEOUT_MS);
  const isAlive = await probe;
  t.mock.timers.reset();
  assert.equal(isAlive, false);
});

test('a link outlives a standstill of this process: the answer to its ping has arrived, and is only unread', async (t) => {
  const { link, clientWire, serverWire } = await linkWithStoppedClock(t);
  const unread: Uint8Array[] = [];
  // Holds back what the other end sends, as if it had arrived while this process stood still.
  t.mock.method(serverWire, 'send', (message: Uint8Array) => void unread.push(message));
  const probe = link.probe();
  while (unread.length < 2) await nextTurn();
  // The tick below runs the ping's timeout at once, and this callback only on a later turn of the
  // event loop. The link therefore lives only if the probe, after its timeout, lets waiting input
  // be read before it judges. setImmediate is not among the mocked timers and still runs by
  // itself.
  setImmediate(() => {
    for (const message of unread) clientWire.fire('data', message);
  });
  t.mock.timers.tick(PING_TIMEOUT_MS);
  const isAlive = await probe;
  t.mock.timers.reset();
  assert.equal(isAlive, true);
});

test('the wrong device answering is left before it learns who called', async (t) => {
  const [a, b] = await ownDevices(t);
  const dial = (wanted: { deviceId: string; userId: string }, address = b.address) =>
    a.client.connect(a.connectionManager, address, { reason: 'test', wanted });
  await assert.rejects(dial({ ...b, deviceId: newid() }), /answered in place of/);
  await assert.rejects(dial({ ...b, userId: newid() }), /answered in place of/);
  await assert.rejects(dial(a, a.address), /This device answered itself/);
  // The other device has no record of a caller, so the dial was broken off before the caller had
  // named itself. The caller keeps no link either.
  assert.deepEqual([a.connectionManager.getLinks(), await Devices(b.personal).list()], [[], []]);
  assert.equal(a.connectionManager.meshMetrics.snapshot().outcomeCounts.failed, 3);
});

test('a device that resets its handshake loses its link', async (t) => {
  const [a, b] = await ownDevices(t);
  const { client, server } = await handshaken(a, b);
  await b.connectionManager.addConnection(server);
  // The reset ends the link that would carry its answer, so a failure of this call is expected and
  // ignored.
  await client.emit('reset').catch(() => {});
  assert.deepEqual([b.linkTo(a), server.socket.connected], [undefined, false]);
});

test('a stranger is noted, sent nothing and closed after a minute, unless an invite is not settled', async (t) => {
  captureConsole(t);
  const [host, stranger, guest, inviter] = [
    await openDevice(t, 'Host'),
    await openDevice(t, 'Stranger'),
    await openDevice(t, 'Guest'),
    await openDevice(t, 'Inviter'),
  ];
  const now = new Date();
  const inviteFrom = ({ userId, keys: { publicKey, publicBoxKey } }: TestDevice): Invite => ({
    ...{ inviteId: newid(), direction: 'in', type: 'group', mode: 'direct', status: 'pending' },
    ...{ epoch: 0, createdAt: now, expiresAt: new Date(+now + 3_600_000) },
    counterpart: { userId, publicKey, publicBoxKey },
  });
  await Invites(host.personal).bulkSave([
    inviteOut(guest.userId),
    inviteFrom(stranger), // unasked, so it opens no door
    // Their device has put off our yes, and may never be found again.
    { ...inviteFrom(inviter), status: 'accepted', deliveryState: 'queued' },
  ]);
  await Users(host.personal).save({ ...inviter.user });
  await setUserTrustLevel(inviter.userId, TrustLevel.Known, host.personal);
  // Only intervals are mocked, so that the dials below keep their real timeouts.
  t.mock.timers.enable({ apis: ['setInterval'] });
  await Promise.all([stranger, guest, inviter].map((device) => device.connectTo(host)));
  // Waits until the host has all three links. The first two only have to exist; the value is the
  // last one, the stranger's connection, which the rest of the test watches.
  const link = await eventually(
    () =>
      host.linkTo(guest)!.device &&
      host.linkTo(inviter)!.device &&
      host.linkTo(stranger)!.connection,
  );
  assert.equal(
    (await Devices(host.personal).get(stranger.deviceId))?.trustLevel,
    TrustLevel.NewDevice,
  );
  t.mock.timers.tick(STRANGER_GRACE_MS - 1);
  const HANDSHAKE_ANSWERS = 3;
  // Three messages are what the handshake itself takes. One more would mean that the host has told
  // the stranger something. One millisecond before the end of the grace period the link is still
  // open, and the next tick closes it.
  assert.deepEqual(
    [link.getStats()?.messagesSent, link.closeIntent],
    [HANDSHAKE_ANSWERS, undefined],
  );
  t.mock.timers.tick(1);
  const isKept = [guest, inviter].map((device) => host.linkTo(device)?.isOpen);
  assert.deepEqual([link.closeIntent, ...isKept], ['stranger', true, true]);
});

test("a stranger who came first under a device's id gives way to its owner, and cannot come back", async (t) => {
  const [laptop, desk] = await ownDevices(t);
  const stranger = await openDevice(t, 'Stranger', { deviceId: laptop.deviceId });
  await stranger.connectTo(desk);
  await eventually(() => assert.equal(desk.linkTo(laptop)?.device.userId, stranger.userId));
  await laptop.connectTo(desk);
  await eventually(() => assert.equal(desk.linkTo(laptop)?.device.userId, laptop.userId));
  await eventually(() => assert.equal(stranger.linkTo(desk), undefined)); // else it takes that one
  // A process that is held up reads the reason and the end of the link at once, and keeps only the end.
  const refusal = await stranger.connectTo(desk).then(() => 'none', errorMessage);
  assert.match(refusal, /Untrusted connection|closed/);
  const [ownStore] = await desk.connectionManager.directory.listStores();
  assert.deepEqual(
    ownStore?.devices.map(({ deviceId }) => deviceId),
    [laptop.deviceId],
  );
});

test("what is meant for the user's own device in a group goes there, though a member has signed for its id", async (t) => {
  const [laptop, desk] = await ownDevices(t);
  const eve = await openDevice(t, 'Eve', { deviceId: laptop.deviceId });
  const team = await foundGroup(desk);
  await addMember(team, eve, GroupMemberRole.Reader);
  // With no address and no protocol the entry offers no way to dial Eve. What counts is that it
  // names the laptop's device id in the team under her signature.
  await publishReachability(team, eve.localDevice, { addresses: [], protocols: [] });
  await eve.connectTo(desk);
  await laptop.connectTo(desk);
  await eventually(async () => {
    const { connectionManager } = desk;
    const link = await connectionManager.findLinkIn(team.dataContextId, laptop.deviceId);
    assert.equal(link?.device.userId, desk.userId);
  });
});

test("whoever comes first under the id of a member's device neither keeps that out nor gets what is meant for it", async (t) => {
  captureConsole(t);
  // What Eve is to the host, and whether she has published an entry for the device id. As a fellow
  // member of the team she has not, and in the last case she has done so in another group, so in
  // none of them does the team hold a claim of hers.
  for (const [standing, claims] of [
    ['a contact', false],
    ['a member of the same group', false],
    ['a member of another group', true],
  ] as const) {
    const [host, ben] = [await openDevice(t, 'Host'), await openDevice(t, 'Ben')];
    const eve = await openDevice(t, 'Eve', { deviceId: ben.deviceId });
    const [team, chess] = [await foundGroup(host), await foundGroup(host)];
    if (standing === 'a contact') {
      await Users(host.personal).save({ ...eve.user });
      await setUserTrustLevel(eve.userId, TrustLevel.Known, host.personal);
    } else await addMember(claims ? chess : team, eve, GroupMemberRole.Writer);
    const claim = (store: DataContext, { localDevice }: TestDevice) =>
      publishReachability(store, localDevice, { addresses: [], protocols: [] });
    if (claims) await claim(chess, eve);
    // Eve connects before Ben has even joined, so her link already holds the device id when his
    // arrives.
    await eve.connectTo(host);
    await joinGroup(team, ben, GroupMemberRole.Writer);
    await claim(team, ben);
    await ben.connectTo(host);

    const { connectionManager } = host;
    const toBen = { ...ben, publicKey: ben.keys.publicKey };
    const link = await eventually(() => {
      // Looks for the key as well as the device id, so Eve's link cannot pass for Ben's.
      const found = connectionManager.getLinkTo(toBen);
      assert.deepEqual(found?.sharedStoreIds, [team.dataContextId], standing);
      return found;
    });
    await eve.connectTo(host); // Ben may have taken her place
    assert.ok(link?.isOpen, standing);
    const named = await connectionManager.findLinkIn(team.dataContextId, ben.deviceId);
    assert.equal(named, link, standing);
    // Once Ben has gone, a link of Eve's under the same id must not stand in for his. For the team
    // the answer has to be no link at all.
    link?.connection.closeLocal();
    await eventually(async () => {
      const left = await connectionManager.findLinkIn(team.dataContextId, ben.deviceId);
      assert.equal(left, undefined, standing);
    });
  }
});

test("a stranger's silent links under a guest's device id do not keep the guest waiting", async (t) => {
  captureConsole(t);
  const [host, guest] = [await openDevice(t, 'Host'), await openDevice(t, 'Guest')];
  const stranger = await openDevice(t, 'Stranger', { deviceId: guest.deviceId });
  const silent = await handshaken(stranger, host);
  // The handshake is complete, but the host's pings on this link now go nowhere. Whoever wants to
  // replace it has to wait for a ping to time out.
  silent.serverWire.peer = undefined;
  const next = await handshaken(stranger, host, 'wrtc');
  const { server } = await handshaken(guest, host);

  await host.connectionManager.addConnection(silent.server);
  const inOrder: string[] = [];
  const add = (name: string, connection: Connection) =>
    host.connectionManager.addConnection(connection).then(() => inOrder.push(name));
  // The stranger's second link is handed over first and has to wait for the ping on the silent
  // one. If all links with one device id stood in the same queue, the guest would come in after
  // it.
  await Promise.all([add('stranger', next.server), add('guest', server)]);
  assert.deepEqual(inOrder, ['guest', 'stranger']);
});

test('what a link shares follows the roles, and what the device says of itself', async (t) => {
  captureConsole(t);
  const [host, member] = [await openDevice(t, 'Host'), await openDevice(t, 'Member')];
  const group = await foundGroup(host);
  const link = await host.connectTo(member);
  const heard: string[][] = [];
  // Copies the ids, so that each entry keeps what was shared at that moment.
  host.connectionManager.onSharingChanged(({ sharedStoreIds }) => heard.push([...sharedStoreIds]));
  const shared = [group.dataContextId];

  await addMember(group, member, GroupMemberRole.Reader);
  await eventually(() =>
    assert.deepEqual(host.connectionManager.getLinks(group.dataContextId), [link]),
  );
  // The four entries expected below, in order: the role of reader adds the group; the device then
  // says it has no stores, which leaves nothing; it names the group and the host's personal store,
  // of which only the group counts, since it may not read the other; and losing the role takes the
  // group away again.
  host.connectionManager.setPeerStores(link, []);
  host.connectionManager.setPeerStores(link, [...shared, host.userId]);
  await addMember(group, member, GroupMemberRole.None);
  await eventually(() => assert.deepEqual(heard, [shared, [], shared, []]));
});

test('when full, a needed device takes the place of a stranger, and no unneeded one that of a partner', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() }); // a guest has some time to join
  const user = newIdentity();
  const host = await openDevice(t, user, { maxConnections: 2 });
  const arrive = async (who: Parameters<typeof openDevice>[1]) => {
    const device = await openDevice(t, who);
    await host.connectionManager.addConnection((await handshaken(device, host)).server);
    return device.deviceId;
  };
  const connected = () => host.connectionManager.getLinks().map((link) => link.deviceId);
  // These two fill the host. A second stranger is turned away, while another device of the user
  // takes the first stranger's place.
  const [stranger, first] = [await arrive('Stranger'), await arrive(user)];
  await arrive('Another stranger');
  assert.deepEqual(connected(), [stranger, first]);
  const second = await arrive(user);
  assert.deepEqual(connected(), [first, second]);
  // One device is a partner because we prefer it, the other because it prefers us. Either is
  // enough to hold its place against a third device of the same user.
  host.connectionManager.election = { preferredDeviceIds: [first], preferredByDeviceIds: [second] };
  await arrive(user);
  assert.deepEqual(connected(), [first, second]);
});

test('when full, nobody keeps others out by having many links, and own devices always get in', async (t) => {
  captureConsole(t);
  const [mallory, invitedUserId] = [newIdentity('Mallory'), newid()];
  const claimingToBeInvited = () => newIdentity('Guest', invitedUserId);
  // Each crowd has a name for the failure message, a function for its next identity and perhaps
  // one for its next address. Without the latter they all come from the same address. The member
  // is one identity with many devices, the others are a new identity each time.
  const crowds: [name: string, next: () => Identity, addressOf?: (count: number) => string][] = [
    ['a member', () => mallory],
    ['strangers', () => newIdentity()],
    ['strangers with many addresses', () => newIdentity(), (count) => `6.6.6.${count}`],
    ['false guests', claimingToBeInvited],
    ['false guests with many addresses', claimingToBeInvited, (count) => `6.6.6.${count}`],
  ];
  for (const [name, nextOfCrowd, addressOf = () => '6.6.6.6'] of crowds) {
    const user = newIdentity();
    const host = await openDevice(t, user, { maxConnections: 7 });
    const { connectionManager } = host;
    const group = await foundGroup(host);
    const bob = newIdentity('Bob');
    for (const member of [mallory, bob]) await addMember(group, member, GroupMemberRole.Reader);
    await Invites(host.personal).save(inviteOut(invitedUserId));

    for (let count = 0; count < 8; count++) {
      await arriveFrom(addressOf(count), nextOfCrowd(), host);
    }
    assert.equal(connectionManager.getLinks().length, 7);
    // The eight arrivals have taken all seven places, yet by this count some are still free: a
    // crowd may use idle places, but they do not all count as taken when somebody else needs one.
    assert.ok(countUsedSlots(connectionManager.getLinks()) < 7);
    for (const link of connectionManager.getLinks()) {
      // Makes the links look long open and their sources long known. New ones have some time to
      // join, during which they would not give way.
      Object.assign(link, { openedAt: 0, sourceMetAt: 0 });
    }
    for (const newcomer of [bob, newIdentity('With an invite link')]) {
      assert.ok(await arriveFrom('1.1.1.1', newcomer, host), `${newcomer.user.name} and ${name}`);
    }

    const partners = connectionManager.getLinks().map((link) => link.deviceId);
    // Marks every link as a partner in both directions, the strongest hold that the election
    // gives. The user's own three devices must get in all the same.
    connectionManager.election = { preferredDeviceIds: partners, preferredByDeviceIds: partners };
    for (let count = 0; count < 3; count++) assert.ok(await arriveFrom('home', user, host));
    assert.equal(connectionManager.getLinks().filter((link) => link.isOwn).length, 3);
  }
});

test('when full of strangers, a guest from the same address gets in, and has time to join', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const user = newIdentity();
  const host = await openDevice(t, user, { maxConnections: 6 });
  const arrive = (who: Identity) => arriveFrom('6.6.6.6', who, host);
  for (let count = 0; count < 6; count++) await arrive(newIdentity());
  assert.equal(await arrive(newIdentity('Too early')), undefined);
  // Only this one link is now past its time to join, so there is a single place to win. The guest
  // takes it, and the next stranger finds only recent links and is refused. The user's own device
  // then pushes out somebody, but not the guest.
  Object.assign(host.connectionManager.getLinks()[0]!, { openedAt: 0 });
  const guest = await arrive(newIdentity('Guest'));
  assert.equal(await arrive(newIdentity('Too early')), undefined);
  assert.ok(await arrive(user));
  assert.ok(guest?.isOpen);
});

test('a crowd that always comes back leaves a new guest a slot, and time to join', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const host = await openDevice(t, 'Host', { maxConnections: 4 });
  const crowdArrives = async () => {
    for (let count = 0; count < 4; count++) {
      await arriveFrom(`6.6.6.${count}`, newIdentity(), host);
    }
  };
  await crowdArrives();
  // The date stands still otherwise, so this makes the first crowd six seconds older than the
  // second. The guest then arrives among links of different ages, and a third crowd tries to push
  // it out again.
  t.mock.timers.tick(6000);
  await crowdArrives();
  const guest = await arriveFrom('1.1.1.1', newIdentity('Guest'), host);
  await crowdArrives();
  assert.ok(guest?.isOpen);
});

test('when full, a store in touch with nobody gets a link, and devices of other stores do not push each other out', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host', { maxConnections: 3 });
  const newMembers = async (count: number) => {
    const [group, members] = [
      await foundGroup(host),
      Array.from({ length: count }, () => newIdentity()),
    ];
    for (const member of members) await addMember(group, member, GroupMemberRole.Reader);
    return members;
  };
  // Three groups with two, two and one members, for three places. a1, a2 and b1 get in, and b2
  // does not, as its group already has a link.
  const [[a1, a2], [b1, b2], [c]] = [await newMembers(2), await newMembers(2), await newMembers(1)];
  const connected = () => host.connectionManager.getLinks().map((link) => link.device.userId);
  const arrive = (member?: Identity) => arriveFrom('home', member!, host);
  for (const member of [a1, a2, b1, b2]) await arrive(member);
  assert.deepEqual(
    connected(),
    [a1, a2, b1].map((member) => member!.userId),
  );

  await arrive(c);
  const kept = connected();
  // The group of c had no link, so c takes a place from the group with two. Which of a1 and a2
  // stays is left open, and so the first entry is skipped.
  assert.deepEqual(kept.slice(1), [b1!.userId, c!.userId]);
  // Those left outside try again. Each group now has one link, and none may win a second at the
  // cost of another group, so nothing changes.
  for (const member of [a1, a2, b2]) if (!kept.includes(member!.userId)) await arrive(member);
  assert.deepEqual(connected(), kept);
});

test('when full, the devices of one store take turns', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const host = await openDevice(t, 'Host', { maxConnections: 3 });
  const group = await foundGroup(host);
  const members = Array.from({ length: 5 }, () => newIdentity());
  for (const member of members) await addMember(group, member, GroupMemberRole.Reader);
  const arrive = async (member: Identity) => Boolean(await arriveFrom('home', member, host));
  const areKept: boolean[] = [];
  for (const member of members) areKept.push(await arrive(member));
  assert.deepEqual(areKept, [true, true, true, false, false]);

  host.connectionManager.election = {
    preferredDeviceIds: [],
    preferredByDeviceIds: host.connectionManager.getLinks().map((link) => link.deviceId),
  };
  // At first the three links are too new to give way. After six minutes the two members who were
  // refused get in, even though the devices inside prefer us. One of the first three is left,
  // whichever it is, hence the slice below.
  t.mock.timers.tick(6 * 60_000);
  for (const member of members.slice(3)) assert.ok(await arrive(member));
  const [, , , fourth, fifth] = members.map((member) => member.userId);
  const connected = host.connectionManager.getLinks().map((link) => link.device.userId);
  assert.deepEqual(connected.slice(1), [fourth, fifth]);
});

test('reading is charged to the key of a member once it is proven, and until then to the address', async (t) => {
  captureConsole(t);
  const [host, member] = [await openDevice(t, 'Host'), await openDevice(t, 'Member')];
  const group = await foundGroup(host);
  await addMember(group, member, GroupMemberRole.Reader);
  // The manager gives the socket a function that says who pays for the reading. Catching it here
  // lets the test ask the same function again at each stage: before the handshake, after it, and
  // once the link has been added and the device is known as a member's.
  const senderOf = (connection: Connection) => {
    const shareTimeBy = t.mock.method(connection.socket, 'shareTimeBy');
    host.connectionManager.expectConnection(connection, '1.1.1.1');
    return shareTimeBy.mock.calls[0]!.arguments[0];
  };
  const { client, server, address } = connectionPair({
    clientDevice: member.localDevice,
    serverDevice: host.localDevice,
  });
  const getSender = senderOf(server);
  const senders = [getSender()];
  await client.doHandshake(address);
  senders.push(getSender());
  await host.connectionManager.addConnection(server);
  senders.push(getSender());
  const { publicKey } = member.keys;
  assert.deepEqual(senders, [
    { id: 'handshakes', address: '1.1.1.1', weight: 8 },
    { id: 'strangers', address: '1.1.1.1' },
    { id: publicKey },
  ]);

  const impostor = connectionPair({ clientDevice: host.localDevice });
  const getImpostor = senderOf(impostor.client);
  // The host's end is given the member's details without any proof that the caller holds the key.
  // Naming a member is not enough to be charged as one, so the address still pays.
  impostor.client.initiateHandshake(impostor.address, member.localDevice.getDeviceInfo().contents);
  assert.deepEqual(getImpostor(), senders[0]);
  // Whoever sends this much before the handshake is done loses the larger weight of handshakes and
  // is charged with the strangers at that address.
  impostor.client.socket.stats!.bytesReceived = 100_000;
  assert.deepEqual(getImpostor(), senders[1]);
});

test('a member who hangs up leaves us no more work, and pays for what still has to be finished', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const group = await foundGroup(host);
  const [mallory, bob] = [newIdentity('Mallory'), newIdentity('Bob')];
  for (const member of [mallory, bob]) await addMember(group, member, GroupMemberRole.Reader);
  const [left, next, other] = await Promise.all(
    [mallory, mallory, bob].map(async (member) => (await arriveFrom('1.1.1.1', member, host))!),
  );
  const clock = holdSteadyClock(t);
  // Bob's turn is followed by 100 on the clock, which are charged to him.
  await other!.turn();
  clock.pass(100);
  left!.connection.closeLocal();
  await assert.rejects(left!.turn(), /closed/);
  // The closed link gets no new turn, but work that is under way still has to be finished. The 400
  // that pass next go to Mallory's account, not to that of the link that is gone.
  await left!.connection.socket.pause();
  clock.pass(400);

  const order: string[] = [];
  // Mallory asks first, over her other link, and still has to let Bob go ahead: she has used 400
  // and he only 100. If the account had ended with the closed link, she would have come first.
  const turns = [
    next!.turn().then(() => order.push('Mallory')),
    other!.turn().then(() => order.push('Bob')),
  ];
  clock.release();
  await Promise.all(turns);
  assert.deepEqual(order, ['Bob', 'Mallory']);
});
