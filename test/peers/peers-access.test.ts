/*
 * Checks what a peer gives to, and accepts from, the devices that link to it. Real peers play the
 * host, while connections driven by hand send single requests, including ones meant to be refused,
 * and show the raw answers. Access is tested for strangers, members and the user's own devices,
 * before and after roles change. Other scenarios damage, close or silence a link and check that
 * the rest carries on. Host state is read through peer commands, with polling wherever the host
 * acts in its own time.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { type TestContext, test } from 'node:test';
import { changesToBytes } from '../../orvel-device/sync/exchange/protocol';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { MAX_ID, newid } from '../../sdk/util/ids';
import { dialByHand } from '../support/dial-by-hand';
import { eventually } from '../support/eventually';
import type { PeerSetup } from '../support/peer-commands';
import { admit, converged, linkedDeviceIds, newUser, startPeer } from '../support/peers';

/**
 * A refused request comes back as this text and does not throw, so tests compare it as a plain
 * answer.
 */
const NOT_SHARED = 'This store is not shared with you';

/**
 * The requests are well formed for whatever store is named, so a refusal is about access and not
 * about shape. The stranger test and the role test both run through this list, so a request added
 * here is checked in both.
 */
function readingCalls(store: string): [name: string, request: object][] {
  return [
    ['sync.list', { store, after: 0, limit: 10, idsOnly: false }],
    ['sync.get', { store, ids: [newid()] }],
    ['sync.record', { store, tableName: 'Groups', recordId: store }],
    ['sync.count', { store, before: MAX_ID }],
  ];
}

test('a stranger is noted, is sent nothing, gets nothing by asking, and is gone after a minute', async (t) => {
  const host = await startPeer(t, newUser());
  const groupId = await host.call('createGroup', 'Private');
  // The hash belongs to a chunk the host really has, so an empty answer cannot be put down to a
  // missing file.
  const [hash] = (await host.call('saveFile', 100, groupId)).chunkHashes!;
  const stranger = await dialByHand(t, host.address, newUser());
  const { deviceId, userId, publicKey } = stranger.device;
  await stranger.shakeHands();

  const stores = [host.userId, groupId];
  assert.deepEqual(await stranger.ask('sync.stores', { stores }), { stores: [] });
  // Three stores times four requests makes twelve refusals. Naming the host as userId must not
  // help, and an unknown store gets the same text as a real one, so the answer does not tell
  // whether a store exists.
  for (const [name, request] of [...stores, newid()].flatMap(readingCalls)) {
    assert.equal(await stranger.ask(name, { ...request, userId: host.userId }), NOT_SHARED);
  }
  // The fallback treats null and undefined alike, as either one gives nothing away.
  assert.equal(
    (await stranger.ask('files.chunk', { hash, storeId: groupId })) ?? 'nothing',
    'nothing',
  );
  const report = { connectionSlotsAvailable: 9, stores: [] };
  assert.equal((await stranger.ask('net.info', report)) ?? 'nothing', 'nothing');

  const { device, user } = await host.call('noted', deviceId);
  assert.deepEqual([device?.userId, device?.trustLevel], [userId, TrustLevel.NewDevice]);
  assert.deepEqual([user?.name, user?.publicKey], ['Mallory', publicKey]);

  // New rows in both stores give the host something to announce. Without them, the empty list of
  // heard messages would prove little.
  await host.call('saveMany', 1);
  await host.call('saveMany', 1, groupId);
  await host.call('elect');
  await host.call('passMinute');
  await eventually(() => assert.equal(stranger.connection.socket.connected, false));
  // Looked at only after the socket has closed, when nothing more can arrive.
  assert.deepEqual(stranger.heard, []);
  assert.deepEqual((await host.call('status')).groupIds, [groupId]);
});

test("a stranger's bomb is not unpacked, before the handshake, inside it or after it", async (t) => {
  const host = await startPeer(t, newUser());
  const bomb = 'a'.repeat(1_100_000); // packed, it is no longer than a handshake
  // Counts the refusals printed so far. It is undefined, not 0, before the first one, because
  // match then returns null.
  const refusals = () => host.program.output.match(/Buffer larger than \d+ bytes/g)?.length;
  const early = await dialByHand(t, host.address, newUser());
  void early.ask('requestDeviceInfo', bomb);
  await eventually(() => assert.equal(refusals(), 1));
  let refusalCount = 1;
  // On a busy machine, the host has hung up before its refusal is read.
  await eventually(async () => {
    const { ask, device } = await dialByHand(t, host.address, newUser());
    refusalCount++;
    const refusal = await ask('completeHandshake', device.boxDataForDevice(bomb, host.keys));
    assert.match(String(refusal), /larger than/);
  });

  const late = await dialByHand(t, host.address, newUser());
  await late.shakeHands();
  void late.ask('sync.stores', { stores: [], bomb }); // held until the link has been taken
  await eventually(() => assert.equal(refusals(), refusalCount + 1));
  // The first request was sent while the link was still being taken, this one goes over the
  // settled link, and each must be refused.
  void late.ask('sync.stores', { stores: [], bomb });
  await eventually(() => assert.equal(refusals(), refusalCount + 2));

  // The same message from a device of the host's own user is unpacked and answered: the limit
  // depends on who is asking.
  const own = await dialByHand(t, host.address, host);
  await own.shakeHands();
  assert.deepEqual(await own.ask('sync.stores', { stores: [], bomb }), { stores: [host.userId] });
});

test('a member whose message would take up the host is shut out under every device id, and nobody else is', async (t) => {
  const host = await startPeer(t, newUser());
  const groupId = await host.call('createGroup', 'Open');
  // Membership is approved before the handshake, so the host already knows the dialler as a Reader
  // when the link comes up.
  const dialAs = async (member: PeerSetup) => {
    const { publicKey, publicBoxKey } = member.keys;
    const joiner = { userId: member.userId, publicKey, publicBoxKey };
    await host.call('approve', groupId, joiner, GroupMemberRole.Reader);
    const dialled = await dialByHand(t, host.address, member);
    await dialled.shakeHands();
    return dialled;
  };
  const stores = { stores: [groupId] };
  const innocent = await dialAs(newUser());
  const noise = randomBytes(1_000_000); // without it, the text would pack too well to be believed
  // One message is costly through its 100,000 elements, the other through its sheer length once
  // unpacked.
  for (const bomb of [Array(100_000).fill(0), ['a'.repeat(20_000_000), noise]]) {
    const attacker = newUser();
    const first = await dialAs(attacker);
    // A normal answer first shows that the member had access, so the closing that follows is due
    // to the message.
    assert.deepEqual(await first.ask('sync.stores', stores), stores);
    assert.match(String(await first.ask('sync.stores', { ...stores, bomb })), /closed/);
    const second = await dialByHand(t, host.address, attacker);
    // The handshake may succeed or fail here. What decides is that the socket ends up closed.
    await second.shakeHands().catch(() => {}); // on a busy machine, the end comes before the answer was read
    await eventually(() => assert.equal(second.connection.socket.connected, false));
  }
  assert.deepEqual(await innocent.ask('sync.stores', stores), stores);
});

test('a member is answered by the role of the moment, on a link that stays open', async (t) => {
  const [founder, member] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const groupId = await founder.call('createGroup', 'Roles');
  await admit(founder, groupId, member, GroupMemberRole.Writer);
  const file = await founder.call('saveFile', 2_500_000, groupId);
  const [hash] = file.chunkHashes!;
  await member.call('connect', founder.address);
  await member.call('saveMany', 2, groupId);
  await converged([founder, member], 2, groupId);
  assert.equal(await member.call('readFile', file.fileId, groupId), file.contents);
  assert.deepEqual(await member.call('whoCalls', founder.deviceId, groupId), {
    callerUserId: member.userId,
    callerDeviceId: member.deviceId,
  });

  await founder.call('setRole', groupId, member.userId, GroupMemberRole.Reader);
  await founder.call('saveMany', 1, groupId);
  // 2 earlier rows and 1 new one make 3. Waiting for them also brings the new role to the member,
  // whose own peer then refuses the save.
  await converged([founder, member], 3, groupId);
  await assert.rejects(member.call('saveMany', 1, groupId), /isn't a Writer in the group/);
  await assert.rejects(member.call('whoCalls', founder.deviceId, groupId), /caller has Reader/);

  // This link is opened while the member is a Reader and stays in use after the removal, so later
  // refusals cannot come from a new handshake.
  const other = await dialByHand(t, founder.address, member);
  await other.shakeHands();
  for (const [name, request] of readingCalls(groupId)) {
    assert.equal(typeof (await other.ask(name, request)), 'object');
    assert.equal(await other.ask(name, { ...request, store: founder.userId }), NOT_SHARED);
  }
  assert.ok((await other.ask('files.chunk', { hash, storeId: groupId })) instanceof Uint8Array);

  // Without a role the member is removed. Nothing is awaited before the next requests, so the host
  // has to look up the role for each of them.
  await founder.call('setRole', groupId, member.userId);
  for (const [name, request] of readingCalls(groupId)) {
    assert.equal(await other.ask(name, request), NOT_SHARED);
  }
  assert.equal(
    (await other.ask('files.chunk', { hash, storeId: groupId })) ?? 'nothing',
    'nothing',
  );
});

test('a contract call dials its device, and a new link has a router of its own', async (t) => {
  const user = newUser();
  const [a, b] = await Promise.all([startPeer(t, user), startPeer(t, user)]);
  const absent = newid();
  await assert.rejects(a.call('whoCalls', absent), {
    message: `Device is not connected: ${absent}`,
  });
  await a.call('connect', b.address);
  await converged([a, b], 0);
  const expected = { callerUserId: a.userId, callerDeviceId: a.deviceId };
  assert.deepEqual(await a.call('whoCalls', b.deviceId), expected);
  await a.call('disconnect', b.deviceId);
  // No connect comes before this: the call has to dial the device again by itself. It is retried
  // because the old link may still be closing.
  assert.deepEqual(await eventually(() => a.call('whoCalls', b.deviceId)), expected);
});

test('a contract call that meets a closing link fails, and is not answered with nothing', async (t) => {
  const host = await startPeer(t, newUser());
  const { connection, device, shakeHands } = await dialByHand(t, host.address, host);
  await shakeHands();
  // The host must list the link first, or disconnect would have nothing to close.
  await eventually(async () => assert.deepEqual(await linkedDeviceIds(host), [device.deviceId]));
  // The request is sent from within the close handler, the moment at which it could wrongly
  // resolve with undefined.
  const lateCall = new Promise((resolve) => {
    connection.on('close', () => resolve(connection.emit(CONTRACT_REQUEST_CHANNEL, {})));
  });
  // The rejection is being awaited before the link closes, so it cannot surface as an unhandled
  // one.
  await Promise.all([assert.rejects(lateCall), host.call('disconnect', device.deviceId)]);
});

/** Passes a TCP connection on. Once armed, it flips one byte in the next long stretch from the dialler. */
async function startTamperer(t: TestContext, port: number) {
  let isArmed = false;
  const server = createServer((dialler) => {
    const listener = connect(port, '127.0.0.1');
    listener.pipe(dialler);
    dialler.on('data', (bytes: Buffer) => {
      // Short stretches pass untouched, so that byte 1000 falls well inside a long one. Disarming
      // first limits the damage to one bit and lets the same address serve for the later
      // reconnection.
      if (isArmed && bytes.length > 2000) {
        isArmed = false;
        bytes[1000]! ^= 1;
      }
      listener.write(bytes);
    });
    // A socket error without a listener would end the test process. Either side's close takes the
    // other down, so both peers notice a broken link.
    dialler.on('error', () => {}).on('close', () => listener.destroy());
    listener.on('error', () => {}).on('close', () => dialler.destroy());
  });
  // Port 0 lets the system choose a free port, so the address can only be read once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => void server.close());
  const arm = () => {
    isArmed = true;
  };
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, arm };
}

test('one flipped byte closes its link, and nothing else happens', async (t) => {
  const setup = { ...newUser(), isUnlisted: true };
  const [a, b, c] = await Promise.all([
    startPeer(t, setup),
    startPeer(t, setup),
    startPeer(t, setup),
  ]);
  const tamperer = await startTamperer(t, b.port);
  await a.call('saveMany', 1);
  // Only the link from a to b runs through the tamperer. The one from c to b is direct and must
  // not be affected.
  await Promise.all([a.call('connect', tamperer.address), c.call('connect', b.address)]);
  await converged([a, b, c], 1);
  const before = await Promise.all([b.call('digest'), c.call('status')]);

  tamperer.arm();
  await a.call('saveMany', 50);
  await eventually(async () => assert.deepEqual(await linkedDeviceIds(a), []));
  assert.match(b.program.output, /violation: sealed frame failed authentication/);
  assert.deepEqual(await linkedDeviceIds(b), [c.deviceId]);
  // An unchanged digest shows that nothing from the damaged stretch was stored.
  assert.deepEqual(await b.call('digest'), before[0]);
  assert.deepEqual((await c.call('status')).links, before[1].links);

  await a.call('connect', tamperer.address);
  // 1 row from before and the 50 that were cut off make 51, so reconnecting brings over what was
  // held up.
  await converged([a, b, c], 51);
});

test('a device that sends no notices is read at the poll, and on waking', async (t) => {
  const host = await startPeer(t, newUser());
  const silent = await dialByHand(t, host.address, host);
  let listCount = 0;
  // The handlers are in place before the handshake, since the host may ask as soon as it is done.
  // This device only answers, so each listing counted is one the host began itself.
  silent.connection.on('sync.stores', () => ({ stores: [host.userId] }));
  silent.connection.on('sync.list', () => {
    listCount++;
    return { changes: changesToBytes([]), through: 0 };
  });
  await silent.shakeHands();
  await eventually(() => assert.ok(listCount > 0));
  for (const trigger of ['passMinute', 'resume'] as const) {
    // The count is taken anew for each trigger, so the listing caused by one cannot pass for the
    // other's.
    const before = listCount;
    await host.call(trigger);
    await eventually(() => assert.ok(listCount > before, trigger));
  }
});
