/*
 * Tests the device listener over real local sockets: what it accepts, what it limits and whom it
 * cuts off. Most tests open a host with `openDevice` and then dial it as a friend, a stranger or a
 * bare connection that stops half-way. The limits are checked by opening a few more connections
 * than allowed and comparing which ones survive. Since closing takes effect some time later, such
 * checks are repeated through `eventually`. Two tests use `TransportSetups` alone, without a
 * network.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { type TestContext, test } from 'node:test';
import { Server } from 'socket.io';
import { io } from 'socket.io-client';
import { WebSocket } from 'ws';
import {
  MAX_ADMISSIONS,
  MAX_INCOMING_SETUPS,
  TransportSetups,
} from '../../orvel-device/net/transport-setups';
import { openWebSocket } from '../../orvel-device/net/web-socket';
import { Devices } from '../../sdk/data/devices/devices';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { newFrameCrypto } from '../../sdk/device-links/handshake-records';
import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/wire/peer-socket';
import { HANDSHAKE_BYTES, STRANGER_ALLOWANCE } from '../../sdk/device-links/wire/receive-limits';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { TrustLevel } from '../../sdk/system/levels';
import { nextTurn, sleep } from '../../sdk/util/timers';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { openDevice, type TestDevice } from '../../test/support/network';
import { newIdentity } from '../../test/support/people';
import { listenForDevices } from './device-listener';

const MIB = 1024 * 1024;
const openSocket = (device: TestDevice) => openWebSocket(device.address, 120_000);

/** An Engine.IO session that has not joined the namespace. */
async function openSession(t: TestContext, host: TestDevice): Promise<WebSocket> {
  // A raw WebSocket speaks Engine.IO directly, so the test decides itself whether the Socket.IO
  // join is ever sent.
  const session = new WebSocket(`${host.address}/socket.io/?EIO=4&transport=websocket`);
  t.after(() => session.terminate());
  // The first message is Engine.IO's opening packet, so the session exists once this resolves. The
  // empty error listener stays, since an unhandled 'error' event would end the test when the host
  // cuts the line.
  await once(
    session.on('error', () => {}),
    'message',
  );
  return session;
}

/** Two devices of one user, connected through a wire that the test can tamper with. */
async function tappedPair(t: TestContext) {
  const user = newIdentity();
  const [dialler, listener] = [await openDevice(t, user), await openDevice(t, user)];
  const tap = { flipNext: false, sockets: [] as Socket[] };
  const wire = createServer((inner) => {
    // `inner` is the dialler's side and `outer` leads on to the listener. If either closes, both
    // are destroyed, so that each device sees the line end.
    const outer = connect(Number(new URL(listener.address).port), '127.0.0.1');
    tap.sockets.push(inner, outer);
    for (const socket of [inner, outer]) {
      socket.on('error', () => {}).on('close', () => [inner.destroy(), outer.destroy()]);
    }
    outer.pipe(inner);
    // The listener comes before the one of `pipe`, and the chunk is changed in place, so the
    // altered byte is what gets forwarded.
    inner.prependListener('data', (chunk) => {
      // Short chunks pass untouched and leave the flag set, so the flip waits for the first chunk
      // of at least 2000 bytes.
      if (!tap.flipNext || chunk.length < 2000) return;
      // In the middle of the long message. On a busy machine, short ones come together with it, or before it.
      chunk[chunk.length >> 1]! ^= 1;
      tap.flipNext = false;
    });
    inner.pipe(outer);
  });
  await once(wire.listen(0, '127.0.0.1'), 'listening');
  t.after(() => [wire.close(), ...tap.sockets.map((socket) => socket.destroy())]);
  const address = `http://127.0.0.1:${(wire.address() as AddressInfo).port}`;
  const near = (await dialler.connectTo({ address })).connection;
  // Until the listener has its link, reading `connection` of undefined throws, and `eventually`
  // tries again.
  const far = await eventually(() => listener.linkTo(dialler)!.connection);
  return { user, dialler, listener, near, far, tap };
}

test('a link lives on when the line is too slow for the heartbeat of the library', async (t) => {
  const user = newIdentity();
  const [dialler, listener] = [await openDevice(t, user), await openDevice(t, user)];
  // Only `setTimeout` is mocked. The interval below is real and moves the mocked clock on by 10 ms
  // each time, until the test takes over.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // On a busy machine the handshake itself waits, since strangers have only a share of the time.
  const clock = setInterval(() => t.mock.timers.tick(10), 10);
  t.after(() => clearInterval(clock));
  await dialler.connectTo(listener);
  while (!listener.linkTo(dialler)) await nextTurn();
  const link = listener.linkTo(dialler)!;
  await link.probe();
  clearInterval(clock);
  // No answer can arrive in between.
  t.mock.timers.tick(25_000);
  // By default, Engine.IO sends a ping after 25 seconds and gives up 20 seconds later. The first
  // step reaches the ping, and this one goes well past the deadline.
  t.mock.timers.tick(60_000);
  assert.ok(link.isOpen);
});

test('one flipped byte closes that link, and nothing else happens', async (t) => {
  const logged = captureConsole(t);
  const { user, dialler, listener, near, far, tap } = await tappedPair(t);
  // This link goes straight to the listener and not through the wire, so it shows whether the
  // damage spreads.
  const bystander = await (await openDevice(t, user)).connectTo(listener);
  const handler = t.mock.fn();
  far.on('save', handler);

  tap.flipNext = true;
  await assert.rejects(near.emit('save', new Uint8Array(2000)), /connection has been closed/);
  assert.match(
    logged(),
    /Closing ws peer after binary protocol violation: sealed frame failed authentication/,
  );
  // The handler must not have seen the damaged message, and both ends must have dropped the link.
  assert.deepEqual(
    [handler.mock.callCount(), listener.linkTo(dialler), dialler.linkTo(listener)],
    [0, undefined, undefined],
  );
  assert.ok(await bystander.probe());
  // The same pair can link again at once, this time past the wire.
  assert.ok(await (await dialler.connectTo(listener)).probe());
});

test('a peer that stops reading holds the sender back, from either end', async (t) => {
  captureConsole(t);
  const { dialler, listener, near, far, tap } = await tappedPair(t);
  // The first pings are answered before the wire stands still, or a busy machine could take the link for dead.
  await Promise.all([dialler.linkTo(listener)!.probe(), listener.linkTo(dialler)!.probe()]);
  // Far larger than what the buffers on the way can hold, so a sender that ignored the standstill
  // would clearly pass the half, 48 MiB.
  const file = new Uint8Array(96 * MIB).fill(7);
  for (const [sender, receiver] of [
    [near, far],
    [far, near],
  ] as const) {
    // Listens before anything is sent. An ended link resolves to undefined, so the test fails with
    // a reason instead of waiting for ever.
    const arrived = new Promise<Uint8Array | undefined>((resolve) => {
      receiver.socket.onRawBytes('file', resolve);
      receiver.onEnded(() => resolve(undefined));
    });
    const sentBytes = () => sender.socket.stats!.bytesSent;
    const before = sentBytes();
    // Corked sockets keep what is written to them in memory. Once that buffer is full, `pipe`
    // stops reading from the other side, and the standstill reaches the sender.
    for (const socket of tap.sockets) socket.cork();
    const sending = sender.socket.sendRawBytes('file', file);
    // Waits until two readings, 200 ms apart, are equal: by then the sender has stopped handing on
    // bytes.
    for (let last = -1; last !== sentBytes(); await sleep(200)) last = sentBytes();
    // Beside our 4 MiB, the system's own socket buffers take their share.
    assert.ok(
      sentBytes() - before < file.length / 2,
      `${sentBytes() - before} bytes were handed on`,
    );
    for (const socket of tap.sockets) socket.uncork();
    await sending;
    const ended = () => `The link ended: ${sender.closeIntent}, ${receiver.closeIntent}`;
    assert.equal(Buffer.compare((await arrived) ?? assert.fail(ended()), file), 0);
  }
});

test('unfinished handshakes are bounded in number, and lock nobody out', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [host, friend] = [await openDevice(t, user), await openDevice(t, user)];
  const idle: PeerSocket[] = [];
  for (let count = 0; count < MAX_INCOMING_SETUPS + 3; count++) idle.push(await openSocket(host));
  await friend.connectTo(host);
  // With a bound of N, the N + 3 idle sockets and the friend make N + 4 set-ups. That is four too
  // many, and the oldest four go, which are the indexes 0 to 3.
  const expected = idle.map((_, index) => index >= 4);
  const states = () => idle.map((socket) => socket.connected);
  await eventually(() => assert.deepEqual(states(), expected));
});

test('so are sessions that never join, and connections that never ask for one', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const areOpen: (() => boolean)[] = [];
  const expected: boolean[] = [];
  const openBare = async () => {
    const tcp = connect(Number(new URL(host.address).port), '127.0.0.1').resume();
    t.after(() => tcp.destroy());
    // Waiting for the host's 'connection' event as well fixes the order of arrival, on which the
    // expected result depends.
    await Promise.all([
      once(
        tcp.on('error', () => {}),
        'connect',
      ),
      once(host.listener, 'connection'),
    ]);
    return () => !tcp.destroyed;
  };
  const openIdle = async () => {
    const session = await openSession(t, host);
    return () => session.readyState === WebSocket.OPEN;
  };
  // Each kind exceeds the bound by two and loses its own first two. If both shared one bound, the
  // bare connections would push out the idle sessions.
  for (const open of [openIdle, openBare]) {
    for (let count = 0; count < MAX_INCOMING_SETUPS + 2; count++) {
      areOpen.push(await open());
      expected.push(count >= 2);
    }
  }
  await eventually(() =>
    assert.deepEqual(
      areOpen.map((isOpen) => isOpen()),
      expected,
    ),
  );
});

test('few devices of others wait to become links, and none of them pushes out an own one', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const host = await openDevice(t, user);
  // An admission that never completes keeps each device waiting, so that the places fill up.
  t.mock.method(host.connectionManager, 'addConnection', () => new Promise(() => {}));
  // The first device belongs to the host's user; those added below belong to others.
  const devices = [new Device(user.userId, undefined, user.keys)];
  for (let count = 0; count < MAX_ADMISSIONS + 2; count++) devices.push(new Device());
  const sockets: PeerSocket[] = [];
  for (const device of devices) {
    const connection = new Connection(await openSocket(host), device);
    await connection.doHandshake(host.address);
    sockets.push(connection.socket);
  }
  // Index 0 is the own device. Of the MAX_ADMISSIONS + 2 others, two are too many, so the indexes
  // 1 and 2 are closed. An own device that took one of their places would cost a third.
  const expected = sockets.map((_, index) => index === 0 || index > 2);
  const states = () => sockets.map((socket) => socket.connected);
  await eventually(() => assert.deepEqual(states(), expected));
});

test('a stranger is cut off in mid-message, and gets no second link for its slot', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const unfinished = await openSession(t, host);
  // With `fin: false` the message never ends, so the host has to act on the bytes received so far
  // and not on a complete message.
  unfinished.send('4'.repeat(HANDSHAKE_BYTES), { fin: false });
  const CUT_OFF = 1006; // the time limit would close it in good order
  assert.equal(await new Promise((resolve) => unfinished.once('close', resolve)), CUT_OFF);

  // Registered before the session is opened, or the event could be missed.
  const accepted = once(host.listener, 'connection');
  const twice = await openSession(t, host);
  const [tcp] = await accepted;
  tcp.pause(); // so that both are read in one go
  // "40" is an Engine.IO message that carries Socket.IO's request to join the namespace; here it
  // is sent twice.
  await Promise.all([1, 2].map(() => new Promise((resolve) => twice.send('40', resolve))));
  tcp.resume();
  await new Promise((resolve) => twice.once('close', resolve));
  // The second request left no further attempt behind, and the unfinished session above never
  // joined, so it left none either.
  assert.equal(host.connectionManager.meshMetrics.snapshot().attempts.length, 1);
});

test("an own device's first call may be large, also when its session began by polling", async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const host = await openDevice(t, user);
  // What the handler returns becomes the answer to `emit`, so the caller learns how many bytes
  // arrived.
  host.connectionManager.onLinkOpened(({ connection }) => {
    connection.on('length', (bytes) => bytes instanceof Uint8Array && bytes.length);
  });
  // Twice a stranger's allowance, so the call succeeds only if that limit no longer holds after
  // the handshake.
  const bytes = new Uint8Array(randomBytes(2 * STRANGER_ALLOWANCE.bytes));
  for (const transports of [['websocket'], ['polling', 'websocket']]) {
    const socket = io(host.address, { transports, forceNew: true, reconnection: false });
    t.after(() => void socket.disconnect());
    await new Promise<void>((resolve) => socket.once('connect', resolve));
    // Socket.IO starts with the first transport listed and upgrades later. Waiting here makes sure
    // that the handshake of the second round runs over the upgraded session.
    await eventually(() => assert.equal(socket.io.engine.transport.name, 'websocket'));
    const peerSocket = createBinaryPeerSocket(socket.id!, wrapSocketIOAsBinaryPeer(socket), 'ws');
    const connection = new Connection(peerSocket, new Device(user.userId, undefined, user.keys));
    await connection.doHandshake(host.address);
    assert.equal(await connection.emit('length', bytes), bytes.length);
  }
});

test('a web page cannot ask the listener whose machine it runs on', async (t) => {
  const host = await openDevice(t, 'Host');
  for (const transport of ['websocket', 'polling']) {
    // Browsers add this header themselves and do not let a page's script change it, so it marks a
    // connection as coming from a web page.
    const extraHeaders = { Origin: 'https://example.org' };
    const page = io(host.address, { transports: [transport], extraHeaders, reconnection: false });
    t.after(() => page.disconnect());
    // Without reconnection there is a single try, and whichever event comes first settles the
    // answer.
    const isRefused = await new Promise((resolve) => {
      page.once('connect_error', () => resolve(true)).once('connect', () => resolve(false));
    });
    assert.ok(isRefused);
  }
});

test('a listener that we dial can send neither a huge message nor a compressed one', async (t) => {
  const httpServer = createHttpServer();
  // The server is willing to compress, but an extension is used only if the client offers it. The
  // missing header below shows that the dialler did not.
  const server = new Server(httpServer, { perMessageDeflate: true });
  t.after(() => server.close());
  await once(httpServer.listen(0, '127.0.0.1'), 'listening');
  const address = `ws://127.0.0.1:${(httpServer.address() as AddressInfo).port}`;
  const socket = await openWebSocket(address, 120_000);
  const [far] = server.sockets.sockets.values();
  assert.equal(far?.handshake.headers['sec-websocket-extensions'], undefined);
  // Two MiB in one message are more than the dialler accepts here, and it answers by dropping the
  // connection.
  far?.emit('anything', 'a'.repeat(2 * MIB));
  await eventually(() => assert.equal(socket.connected, false));
});

test('a set-up is cancelled after thirty seconds, unless it was released', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const setups = new TransportSetups();
  const [cancel, cancelReleased] = [t.mock.fn(), t.mock.fn()];
  // `incoming` returns the function that releases the set-up. This one is released at once, so its
  // cancel function must not run.
  setups.incoming(cancelReleased)();
  setups.incoming(cancel);
  t.mock.timers.tick(30_000);
  assert.deepEqual([cancel.mock.callCount(), cancelReleased.mock.callCount()], [1, 0]);
});

test('whoever opens connections without end pushes out their own, and nobody else', (t) => {
  const setups = new TransportSetups();
  t.after(() => setups.dispose());
  const [ofFriend, ofFlood] = [t.mock.fn(), t.mock.fn()];
  setups.incoming(ofFriend, '10.0.0.2');
  // One neighbour, and then one with every other address of the network.
  for (const addressCount of [1, 252]) {
    for (let count = 0; count < 1000; count++) {
      setups.incoming(ofFlood, `10.0.0.${3 + (count % addressCount)}`);
    }
  }
  const pushedOut = [ofFriend, ofFlood].map(({ mock }) => mock.callCount());
  // One friend and 2 × 1000 others make 2001 set-ups. All above the bound are cancelled, and none
  // of those is the friend's, though it is the oldest.
  assert.deepEqual(pushedOut, [0, 2001 - MAX_INCOMING_SETUPS]);
});

test('a refused device hears why, and its socket is closed', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const banned = new Device();
  const { deviceId, userId } = banned;
  const seen = { firstSeen: new Date(), lastSeen: new Date() };
  // The verdict is stored before the device dials, so the host already knows it at the handshake.
  await Devices(host.personal).save({
    deviceId,
    userId,
    ...seen,
    trustLevel: TrustLevel.Malicious,
  });
  // On a busy machine the close can come before the reason has been read.
  const refused = await eventually(async () => {
    // Each try needs a fresh socket, since the host closes the one it has refused.
    const connection = new Connection(await openSocket(host), banned);
    await assert.rejects(connection.doHandshake(host.address), { error: 'Untrusted connection' });
    return connection;
  });
  await eventually(() => assert.equal(refused.socket.connected, false));
  const [attempt] = host.connectionManager.meshMetrics.snapshot().attempts;
  // A refusal is recorded as a failed incoming attempt, not left out of the metrics.
  assert.deepEqual([attempt?.direction, attempt?.outcome], ['incoming', 'failed']);
});

test('a port in use fails the start, and a disposed runtime accepts nobody', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const options = {
    port: Number(new URL(host.address).port),
    getTrustLevel: async () => TrustLevel.Unknown,
  };
  // The host from above still holds this port, and the error has to reach the caller as a
  // rejection.
  await assert.rejects(listenForDevices(host.connectionManager, options), { code: 'EADDRINUSE' });
  await host.connectionManager.dispose();
  await eventually(() => assert.equal(host.listener.listening, false));
  await assert.rejects(openSocket(host));
});

test("little of a stranger's text reaches the log, wherever he puts it", async (t) => {
  const logged = captureConsole(t);
  const host = await openDevice(t, 'Host');
  const stranger = new Device();
  // A thousand random bytes give 2000 hex characters, which cannot turn up in the log by chance.
  const text = randomBytes(1000).toString('hex');
  // The changes are made before signing and boxing, so the signature covers them and the host gets
  // to read the altered fields.
  const handshake = (socket: PeerSocket, changes: object) => {
    const record = stranger.getHandshake(socket.id!, host.address, newFrameCrypto().frameCrypto);
    return stranger.signAndBoxDataForDevice({ ...record.contents, ...changes }, host.localDevice);
  };
  // The text travels as an identifier, as keys and values, as a purpose, as a pattern and as an
  // event name. The pattern lacks its closing bracket, so compiling it again fails with an error
  // that quotes it.
  const attempts: ((socket: PeerSocket) => [name: string, argument: unknown])[] = [
    (socket) => ['completeHandshake', handshake(socket, { connectionId: text })],
    (socket) => [
      'completeHandshake',
      handshake(socket, { frameCrypto: { [text]: text, v: text, version: text } }),
    ],
    (socket) => [
      'completeHandshake',
      handshake(socket, { keyContest: { contents: { purpose: text } } }),
    ],
    () => ['reset', Object.defineProperty(/./, 'source', { value: `(${text.slice(0, 900)}` })],
    () => [text, 1],
  ];
  for (const attempt of attempts) {
    const socket = await openSocket(host);
    const [name, argument] = attempt(socket);
    // Only what is logged from here on counts, so an earlier attempt's error cannot satisfy the
    // wait.
    const before = logged().length;
    socket.emit(name, [argument], () => {});
    await eventually(() => assert.match(logged().slice(before), /Error|marker|No handler/));
    socket.disconnect();
  }
  // Up to 200 characters from the start of the text may be logged; the first 201 in a row must not
  // be.
  assert.ok(!logged().includes(text.slice(0, 201)));
});
