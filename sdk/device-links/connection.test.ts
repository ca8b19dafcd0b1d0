/*
 * Drives both ends of a linked pair of connections through handshakes, calls, timeouts and
 * closing, and checks what each end believes afterwards. Most of the refusals come from a device
 * that signs altered records, so they pass through the real signing and checking code. Tests that
 * depend on time replace the clock or the timers and move them by hand. No connection is shared
 * between tests, and those about calls start from a pair that has already finished its handshake.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { connectionPair } from '../../test/support/links';
import { newKeys } from '../crypto/keys';
import type { DeviceHandshake } from '../data/devices/device-records';
import { TrustLevel } from '../system/levels';
import { errorMessage } from '../util/errors';
import { newid } from '../util/ids';
import { CONNECTION_CLOSED_MESSAGE } from '../util/peer-device-consts';
import { nextTurn } from '../util/timers';
import { ConnectionTrustError } from './connection';
import { Device } from './device';

/**
 * Turns either outcome into a string, so that a table of cases can hold successes and refusals
 * side by side.
 */
const failureOf = (work: Promise<unknown>) => work.then(() => 'no failure', errorMessage);
const INTERRUPTED = 'Connection was closed or reset during the handshake';

async function verifiedPair() {
  const pair = connectionPair();
  await pair.client.doHandshake(pair.address);
  return pair;
}

/** Signs its handshake records after changing them. */
class LyingDevice extends Device {
  lie: Partial<DeviceHandshake> = {};

  /**
   * Only contents with a `connectionId` of their own are altered. The device info, which is signed
   * too, stays true, so the client gets past `requestDeviceInfo` and the lie is met in the
   * handshake record. A lie of `undefined` overwrites the field.
   */
  override signObjectWithSecretKey<Contents>(contents: Contents) {
    const isRecord = Object.hasOwn(Object(contents), 'connectionId');
    return super.signObjectWithSecretKey(isRecord ? { ...contents, ...this.lie } : contents);
  }
}

test('after the handshake both sides know each other, and nothing travels in the clear', async (t) => {
  captureConsole(t);
  const clientDevice = new Device(newid(), newid(), newKeys(), {
    userName: 'A'.repeat(200),
    deviceName: '',
  });
  const { client, server, clientWire, serverWire, address } = connectionPair({ clientDevice });
  const completed = new Promise((resolve) =>
    Object.assign(server, { onHandshakeComplete: resolve }),
  );
  server.exposeRPC(function greet(name) {
    return `hello ${name}`;
  });

  // The upper case and the trailing slash are there to be normalized: both ends must report the
  // plain `address` below.
  await client.doHandshake(`${address.toUpperCase()}/`);
  const { userId, deviceId, publicKey, publicBoxKey } = clientDevice;
  // The name of 200 characters arrives cut to 128, and the empty device name is left out
  // altogether.
  assert.deepEqual(await completed, {
    userId,
    deviceId,
    publicKey,
    publicBoxKey,
    userName: 'A'.repeat(128),
  });
  assert.equal(client.remoteDeviceInfo.deviceId, server.localDevice.deviceId);
  for (const end of [client, server]) {
    assert.deepEqual(
      [end.verified, end.frameCipherArmed, end.trustLevel, end.connectionAddress],
      [true, true, TrustLevel.Known, address],
    );
  }
  assert.equal(await client.emit('greet', 'you'), 'hello you');
  assert.equal(await client.emit('getTrustLevel'), TrustLevel.Known);
  assert.ok((await server.ping()) >= 0);
  // The first three frames of each end belong to the handshake: the calls `reset`,
  // `requestDeviceInfo` and `completeHandshake` one way, their answers the other. The server arms
  // its sending side only after the third answer, since the client can't derive the keys before
  // reading it. The next three are two calls with their answers, and a ping in the other
  // direction.
  for (const { sent } of [clientWire, serverWire]) {
    assert.deepEqual(
      sent.map((frame) => frame[0]),
      [0, 0, 0, 32, 32, 32],
    );
  }

  // A reset leaves the frame cipher and the registered handlers in place, so a second handshake
  // runs over sealed frames and `greet` need not be exposed again.
  await client.doHandshake(address);
  assert.equal(await client.emit('greet', 'again'), 'hello again');
});

test('before the handshake only its own calls are answered', async (t) => {
  captureConsole(t);
  const { client, server } = connectionPair();
  // The handler exists, so the refusal must come from the check on `verified` that runs before any
  // handler.
  server.on('secret', () => 42);
  for (const name of ['ping', 'getTrustLevel', 'secret']) {
    const refusal = `Connection not verified.  Handshake must be completed successfully before calling ${name}`;
    assert.equal(await failureOf(client.emit(name)), refusal);
  }
  // This one fails locally, before a frame is sent.
  await assert.rejects(client.ping(), /Cannot ping unverified connection/);
  assert.deepEqual(await client.emit('requestDeviceInfo'), server.localDevice.getDeviceInfo());
});

test('a record that lies is refused, and leaves its reader unverified', async (t) => {
  captureConsole(t);
  const { publicKey, publicBoxKey } = newKeys();
  // Each case names the side that lies, the fields it changes and the message the client ends up
  // with. When the client lies, the server finds out and its reason travels back as the answer to
  // `completeHandshake`.
  const cases = [
    [
      'client',
      { publicKey },
      /^Failed to handshake: Handshake signing key does not match claimed identity key$/,
    ],
    [
      'client',
      { connectionId: 'replayed' },
      /^Failed to handshake: Invalid connectionId replayed, expected \w+$/,
    ],
    [
      'client',
      { frameCrypto: undefined },
      /^Device \w{25} does not support frame encryption; update Orvel/,
    ],
    [
      'server',
      { frameCrypto: undefined },
      /^Device \w{25} does not support frame encryption; update Orvel/,
    ],
    ['server', { connectionId: 'replayed' }, /^Invalid connectionId replayed, expected \w+$/],
    ['server', { publicKey }, /^Inconsistent public keys$/],
    ['server', { publicBoxKey }, /^Inconsistent public keys$/],
    ['server', { deviceId: newid() }, /^Inconsistent device info$/],
  ] as const;
  for (const [side, lie, message] of cases) {
    const liar = Object.assign(new LyingDevice(), { lie });
    const { client, server, address } = connectionPair({ [`${side}Device`]: liar });
    assert.match(await failureOf(client.doHandshake(address)), message);
    // The reader is the honest end. A reset doesn't disarm the cipher, so `frameCipherArmed` being
    // false also shows that the refusal came before any keys were installed.
    const reader = side === 'client' ? server : client;
    assert.deepEqual(
      [reader.verified, reader.frameCipherArmed, reader.remoteDeviceInfo.userId],
      [false, false, ''],
    );
  }

  // Here the device info itself is false: a public key that doesn't belong to the device's own
  // secret key. The pattern is matched against the error as a string, so the leading `Error: `
  // shows that the client threw by itself and didn't pass on a call failure, which is a plain
  // object.
  for (const [borrowed, refusal] of [
    [{ publicKey }, /Device info signing key does not match/],
    [{ publicBoxKey }, /^Error: Inconsistent public keys$/],
  ] as const) {
    const impostor = new Device(newid(), newid(), { ...newKeys(), ...borrowed });
    const { client, address } = connectionPair({ serverDevice: impostor });
    await assert.rejects(client.doHandshake(address), refusal);
  }
});

test('whom a device dials cannot pass its handshake on as their own', async (t) => {
  captureConsole(t);
  const [stranger, victim] = [new Device(), new Device()];
  const { server } = connectionPair();
  const signed = victim.getHandshake(server.connectionId, 'ws://stranger');
  const boxFor = (device: Device) => device.boxDataForDevice(signed, server.localDevice);
  // The same signed record is boxed twice. Boxed by the stranger it fails because boxer and signer
  // differ. Boxed by its signer it gets past that check and fails only for the frame key it was
  // made without, which proves that the first refusal was about identity.
  await assert.rejects(server.completeHandshake(boxFor(stranger)), /Inconsistent public keys/);
  await assert.rejects(server.completeHandshake(boxFor(victim)), /frame encryption/);
  assert.ok(!server.verified);
});

test("the server minds the client's clock, to the millisecond", async (t) => {
  captureConsole(t);
  // With `Date` standing still, the offsets are exact: 300000 ms is still accepted, and one more
  // is refused. The client's own timestamp feeds the key derivation at both ends, so the server's
  // may be hours off without harm.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const cases = [
    ['client', 300_000, 'no failure'],
    ['client', -300_001, "Remote device's system clock is too far out of sync"],
    ['server', 9_000_000, 'no failure'],
  ] as const;
  for (const [side, offsetMs, outcome] of cases) {
    const device = Object.assign(new LyingDevice(), { lie: { timestamp: Date.now() + offsetMs } });
    const { client, address } = connectionPair({ [`${side}Device`]: device });
    assert.equal(await failureOf(client.doHandshake(address)), outcome);
  }
});

test('a device that either side distrusts ends unverified on both', async (t) => {
  captureConsole(t);
  const distrust = async () => TrustLevel.Untrusted;
  const refused = connectionPair({ serverTrust: distrust });
  await assert.rejects(refused.client.doHandshake(refused.address), {
    error: 'Untrusted connection',
    errorType: 'RPC_ERROR',
  });
  // The server has already accepted the client by the time the client rates it. It becomes
  // unverified only when the client's `reset` call arrives, which nobody awaits, hence the polling
  // below.
  const refusing = connectionPair({ clientTrust: distrust });
  await assert.rejects(refusing.client.doHandshake(refusing.address), ConnectionTrustError);
  for (const { client, server } of [refused, refusing]) {
    await eventually(() => assert.deepEqual([client.verified, server.verified], [false, false]));
  }
});

test('a handshake gives up when a newer one starts or the link drops', async (t) => {
  captureConsole(t);
  for (const [interruption, reason] of [
    ['newer', INTERRUPTED],
    ['drop', CONNECTION_CLOSED_MESSAGE],
  ]) {
    // Collects the resolvers of the server's trust ratings, which holds each handshake at its last
    // wait until the test lets it go on.
    const ratings: ((level: TrustLevel) => void)[] = [];
    const serverTrust = () => new Promise<TrustLevel>((resolve) => ratings.push(resolve));
    const { client, server, address } = connectionPair({ serverTrust });
    const first = failureOf(client.doHandshake(address));
    await eventually(() => assert.equal(ratings.length, 1));
    // `closeLocal` returns nothing, so `second` is undefined when the link drops, and the later
    // lines use that to tell the two cases apart.
    const second = interruption === 'newer' ? client.doHandshake(address) : server.closeLocal();
    if (second) await eventually(() => assert.equal(ratings.length, 2));
    // The overtaken handshake gets its rating late, and the highest one here. It must notice the
    // newer generation and stop before marking anything verified; a `Self` that slipped through
    // would show up in the final trust level.
    ratings[0]!(TrustLevel.Self);
    assert.equal(await first, reason);
    assert.equal(server.verified, false);
    ratings[1]?.(TrustLevel.Known);
    await second;
    assert.equal(server.trustLevel, second ? TrustLevel.Known : TrustLevel.Unknown);
  }
});

test('failures are answered and logged, but no argument ever is', async (t) => {
  const logged = captureConsole(t);
  const { client, server } = await verifiedPair();
  server.on('store', () => Promise.reject(new Error('disk full')));
  await assert.rejects(client.emit('store', 'my secret', 2), {
    error: 'disk full',
    errorType: 'RPC_ERROR',
  });
  await assert.rejects(client.request('ping', ['my secret'], () => assert.fail('odd answer')));
  // A failure with this text makes the connection close itself. The farewell call goes through the
  // same mocked `emit` and fails as well, which `close` ignores.
  t.mock.method(client.socket, 'emit', () => assert.fail('bad public key size'));
  await assert.rejects(client.emit('store', 'my secret'));
  assert.ok(client.closed);
  assert.match(logged(), /Error handling store\(2 arguments\)/);
  assert.match(logged(), /Error connection.emit callback for ping\(1 argument\)/);
  assert.match(logged(), /Error connection.emit for store\(1 argument\)/);
  assert.doesNotMatch(logged(), /my secret/);
});

test('a request times out, and its late answer goes nowhere', async (t) => {
  const { client, server } = await verifiedPair();
  // The inner promise hands its own `resolve` to the outer one. `arrived` therefore settles when
  // the call reaches the server, and its value is the function that answers it.
  const arrived = new Promise<() => void>((resolve) =>
    server.on('slow', () => new Promise<void>(resolve)),
  );
  // Only timers started after this line follow the mock, so the request has to come later.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const transform = t.mock.fn();
  const request = client.request('slow', [], transform).catch((failure) => failure);
  const answer = await arrived;
  t.mock.timers.tick(60_000);
  assert.equal(await request, 'slow timed out after 60000ms');
  answer();
  // The round trip gives the late answer time to arrive before the count is checked.
  await client.ping();
  assert.equal(transform.mock.callCount(), 0);
});

test('a request outlasts a file that is still arriving, but not for ever', async (t) => {
  const { client, server } = await verifiedPair();
  server.on('slow', () => new Promise(() => {}));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const settled = t.mock.fn();
  const minutesUntilSettled = async (busyMinutes: number) => {
    settled.mock.resetCalls();
    client.emit('slow').then(settled, settled);
    for (let minute = 1; minute < 1000; minute++) {
      // Imitates a transfer: a million bytes a minute is well over the 64 KiB that count as busy.
      if (minute <= busyMinutes) client.socket.stats!.bytesReceived += 1_000_000;
      t.mock.timers.tick(60_000);
      await nextTurn();
      if (settled.mock.callCount() > 0) return minute;
    }
    return 'never';
  };
  // An idle link gives up at the first check. Three busy minutes put it off three times, so it
  // ends at the fourth. With endless traffic the nine extensions are used up and the tenth check
  // gives up.
  assert.deepEqual(
    [await minutesUntilSettled(0), await minutesUntilSettled(3), await minutesUntilSettled(99)],
    [1, 4, 10],
  );
});

test('closing says so once, and does not wait long for a silent peer', async (t) => {
  const { client, server, clientWire } = await verifiedPair();
  const ended = t.mock.fn();
  client.onEnded(ended);
  await Promise.all([client.close(), client.close()]);
  await eventually(() => assert.equal(server.socket.connected, false));
  // Three handshake frames and a single `close` make four, although `close` was called twice.
  assert.deepEqual(
    [clientWire.sent.length, server.closeIntent, ended.mock.callCount()],
    [4, 'remote', 1],
  );

  const silent = await verifiedPair();
  // Without a peer no answer can come, so `close` has to go on when its grace period of 100 ms is
  // over.
  silent.clientWire.peer = undefined;
  await silent.client.close();
  assert.ok(silent.clientWire.isDestroyed);
});

test('rates are taken over windows of at least ten seconds', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { client } = connectionPair();
  const ratesAfter = (ms: number, bytes: number) => {
    t.mock.timers.tick(ms);
    client.socket.stats!.bytesSent += bytes;
    return [
      client.getStats()?.sendRate,
      client.getStats()?.sendRate,
      client.getStats()?.avgSendRate,
    ];
  };
  // Five seconds don't end the window, so asking twice gives the same rate. In the next step it
  // spans 12 seconds and 2400 bytes, which is 200; that starts a new window, and the second call
  // finds it empty. The last step sees 3600 bytes in 3 seconds, and 6000 in 15 on average.
  assert.deepEqual(ratesAfter(5000, 500), [100, 100, 100]);
  assert.deepEqual(ratesAfter(7000, 1900), [200, 0, 200]);
  assert.deepEqual(ratesAfter(3000, 3600), [1200, 1200, 400]);
});

test('a device signs its info anew only for new names, and wipes what it derives keys from', () => {
  const device = new Device(newid(), newid(), newKeys(), { userName: 'Ann' });
  const signed = device.getDeviceInfo();
  device.setDisplayInfo({ userName: 'Ann', deviceName: '' });
  assert.equal(device.getDeviceInfo(), signed);
  // The emoji takes two UTF-16 units, so a cut at 128 would split it. It is dropped whole, which
  // leaves 127.
  device.setDisplayInfo({ userName: 'Ann', deviceName: `${'x'.repeat(127)}😀` });
  assert.equal(device.getDeviceInfo().contents.deviceName, 'x'.repeat(127));

  const ephemeralSecretKey = new Uint8Array(32).fill(7);
  const ids = { connectionId: 'c', clientDeviceId: 'a', serverDeviceId: 'b', timestamp: 1 };
  const lowOrder = {
    remoteEphemeralBoxKey: 'A'.repeat(43),
    remotePublicBoxKey: device.publicBoxKey,
  };
  // The derivation fails, and the secret must be wiped all the same. It was filled with a value
  // other than zero so that the wiping shows.
  assert.throws(() => device.deriveFrameKeys({ ...ids, ...lowOrder, ephemeralSecretKey }));
  assert.deepEqual(ephemeralSecretKey, new Uint8Array(32));
});
