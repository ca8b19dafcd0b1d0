import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { type TestContext, test } from 'node:test';
import { MAX_INCOMING_SETUPS, TransportSetups } from '../../orvel-device/net/transport-setups';
import { openWebSocket } from '../../orvel-device/net/web-socket';
import { Devices } from '../../sdk/data/devices';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import type { PeerSocket } from '../../sdk/device-links/peer-socket';
import { TrustLevel } from '../../sdk/system/levels';
import { sleep } from '../../sdk/util/sleep';
import { eventually } from '../../test/support/eventually';
import { captureConsole } from '../../test/support/links';
import { openDevice, type TestDevice } from '../../test/support/network';
import { newIdentity } from '../../test/support/people';
import { listenForDevices } from './device-listener';

const MIB = 1024 * 1024;
const openSocket = (device: TestDevice) => openWebSocket(device.address, 120_000);

/** Two devices of one user, connected through a wire that the test can tamper with. */
async function tappedPair(t: TestContext) {
  const user = newIdentity();
  const [dialler, listener] = [await openDevice(t, user), await openDevice(t, user)];
  const tap = { flipNext: false, sockets: [] as Socket[] };
  const wire = createServer((inner) => {
    const outer = connect(Number(new URL(listener.address).port), '127.0.0.1');
    tap.sockets.push(inner, outer);
    for (const socket of [inner, outer]) {
      socket.on('error', () => {}).on('close', () => [inner.destroy(), outer.destroy()]);
    }
    outer.pipe(inner);
    inner.prependListener('data', (chunk) => {
      if (!tap.flipNext || chunk.length < 500) return;
      chunk[300]! ^= 1;
      tap.flipNext = false;
    });
    inner.pipe(outer);
  });
  await once(wire.listen(0, '127.0.0.1'), 'listening');
  t.after(() => [wire.close(), ...tap.sockets.map((socket) => socket.destroy())]);
  const address = `http://127.0.0.1:${(wire.address() as AddressInfo).port}`;
  const near = (await dialler.connectTo({ address })).connection;
  const far = await eventually(() => listener.linkTo(dialler)!.connection);
  return { user, dialler, listener, near, far, tap };
}

test('one flipped byte closes that link, and nothing else happens', async (t) => {
  const logged = captureConsole(t);
  const { user, dialler, listener, near, far, tap } = await tappedPair(t);
  const bystander = await (await openDevice(t, user)).connectTo(listener);
  const handler = t.mock.fn();
  far.on('save', handler);

  tap.flipNext = true;
  await assert.rejects(near.emit('save', new Uint8Array(2000)), /connection has been closed/);
  assert.match(
    logged(),
    /Closing ws peer after binary protocol violation: sealed frame failed authentication/,
  );
  assert.deepEqual(
    [handler.mock.callCount(), listener.linkTo(dialler), dialler.linkTo(listener)],
    [0, undefined, undefined],
  );
  assert.ok(await bystander.probe());
  assert.ok(await (await dialler.connectTo(listener)).probe());
});

test('a peer that stops reading holds the sender back, from either end', async (t) => {
  captureConsole(t);
  const { near, far, tap } = await tappedPair(t);
  const file = new Uint8Array(96 * MIB).fill(7);
  for (const [sender, receiver] of [
    [near, far],
    [far, near],
  ] as const) {
    const arrived = new Promise<Uint8Array>((resolve) =>
      receiver.socket.onRawBytes('file', resolve),
    );
    const sentBytes = () => sender.socket.stats!.bytesSent;
    const before = sentBytes();
    for (const socket of tap.sockets) socket.cork();
    const sending = sender.socket.sendRawBytes('file', file);
    for (let last = -1; last !== sentBytes(); await sleep(200)) last = sentBytes();
    // Beside our 4 MiB, the system's own socket buffers take their share.
    assert.ok(
      sentBytes() - before < file.length / 2,
      `${sentBytes() - before} bytes were handed on`,
    );
    for (const socket of tap.sockets) socket.uncork();
    await sending;
    assert.equal(Buffer.compare(await arrived, file), 0);
  }
});

test('unfinished handshakes are bounded in number, and lock nobody out', async (t) => {
  captureConsole(t);
  const user = newIdentity();
  const [host, friend] = [await openDevice(t, user), await openDevice(t, user)];
  const idle: PeerSocket[] = [];
  for (let count = 0; count < MAX_INCOMING_SETUPS + 3; count++) idle.push(await openSocket(host));
  await friend.connectTo(host);
  const expected = idle.map((_, index) => index >= 4);
  const states = () => idle.map((socket) => socket.connected);
  await eventually(() => assert.deepEqual(states(), expected));
});

test('a set-up is cancelled after thirty seconds, unless it was released', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const setups = new TransportSetups();
  const [cancel, cancelReleased] = [t.mock.fn(), t.mock.fn()];
  setups.incoming(cancelReleased)();
  setups.incoming(cancel);
  t.mock.timers.tick(30_000);
  assert.deepEqual([cancel.mock.callCount(), cancelReleased.mock.callCount()], [1, 0]);
});

test('a refused device hears why, and its socket is closed', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const banned = new Device();
  const { deviceId, userId } = banned;
  const seen = { firstSeen: new Date(), lastSeen: new Date() };
  await Devices(host.personal).save({
    deviceId,
    userId,
    ...seen,
    trustLevel: TrustLevel.Malicious,
  });
  const connection = new Connection(await openSocket(host), banned);
  await assert.rejects(connection.doHandshake(host.address), { error: 'Untrusted connection' });
  await eventually(() => assert.equal(connection.socket.connected, false));
  const [attempt] = host.connectionManager.meshMetrics.snapshot().attempts;
  assert.deepEqual([attempt?.direction, attempt?.outcome], ['incoming', 'failed']);
});

test('a port in use fails the start, and a disposed runtime accepts nobody', async (t) => {
  captureConsole(t);
  const host = await openDevice(t, 'Host');
  const options = {
    port: Number(new URL(host.address).port),
    getTrustLevel: async () => TrustLevel.Unknown,
  };
  await assert.rejects(listenForDevices(host.connectionManager, options), { code: 'EADDRINUSE' });
  await host.connectionManager.dispose();
  await eventually(() => assert.equal(host.listener.listening, false));
  await assert.rejects(openSocket(host));
});
