/*
 * Connects a real Chromium page to the sidecar, over a WebRTC data channel and over WebTransport,
 * and checks both the handshakes and the ways a session is refused or ended. A small program is
 * bundled once, loaded into one shared page and driven through inPage. For WebRTC, signals from
 * the page reach the current test through the shared session variable, while the sidecar's signals
 * go back through inPage. For WebTransport, serveWebTransport sets up a device and a sidecar that
 * listens on a given port.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { buildSync } from 'esbuild';
import { chromium } from 'playwright-core';
import type { SidecarPairingSession } from '../../orvel-device/sidecar/web-rtc-sidecar';
import type { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import type { WebRtcSignal } from '../../sdk/device-links/sidecar/sidecar-wire';
import { wrapWrtc } from '../../sdk/device-links/wire/wrap-binary-peer';
import { TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { findBrowser } from '../../server/desktop/browser/command';
import { captureConsole } from '../support/console';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { openDevice } from '../support/network';
import { newIdentity } from '../support/people';
import type { BrowserDevice } from '../support/programs/browser-device';
import { scratchFolder } from '../support/scratch';
import { startSidecar } from '../support/sidecar';

// Every character that a client id may have, since the browser compresses the request.
const CLIENT_ID = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789';

const { outputFiles } = buildSync({
  entryPoints: ['test/support/programs/browser-device.ts'],
  bundle: true,
  target: 'es2022',
  write: false,
});
// WebTransport needs a secure context, and a page from loopback is one.
const site = createServer((_, response) => response.end('<!doctype html>'));
// Port 0 lets the system pick a free port, which can be read only once the server is listening.
await once(site.listen(0, '127.0.0.1'), 'listening');
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: [
    '--disable-background-networking',
    '--allow-loopback-in-peer-connection',
    '--disable-features=WebRtcHideLocalIpsWithMdns',
  ],
});
// finally closes the site even when closing the browser fails.
after(() => browser.close().finally(() => site.close()));

const page = await browser.newPage();
/**
 * The function exposed to the page is bound once, so each WebRTC test puts its own session here. A
 * signal that arrives before the first session exists is dropped.
 */
let session: SidecarPairingSession | undefined;
await page.exposeFunction('signalSidecar', (signal: WebRtcSignal) => session?.signal(signal));
await page.goto(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
// Loaded after the navigation, since going to a new document would discard the program's globals.
await page.evaluate(outputFiles[0]!.text);

/**
 * Arguments travel as JSON inside the evaluated text, so they must be plain data; a Uint8Array,
 * for instance, would not arrive as one.
 */
function inPage<Name extends keyof BrowserDevice>(
  name: Name,
  ...args: Parameters<BrowserDevice[Name]>
) {
  return page.evaluate(`browserDevice.${name}(...${JSON.stringify(args)})`);
}

/** Many frames each way, more than the windows of flow control hold. */
async function assertEchoes(connection: Connection): Promise<void> {
  const bytes = new Uint8Array(randomBytes(3_000_000));
  // Checked before the echo, so that the bytes are known to travel with the frame cipher in place.
  assert.ok(connection.frameCipherArmed);
  assert.ok(Buffer.from((await connection.emit('echo', bytes)) as Uint8Array).equals(bytes));
}

async function serveWebTransport(
  t: TestContext,
  port: number,
  keyFile = join(scratchFolder(), 'key'),
) {
  const user = newIdentity();
  const [device, sidecar] = await Promise.all([openDevice(t, user), startSidecar(t)]);
  sidecar.attachConnectionManager(device.connectionManager, device.localDevice);
  await sidecar.enableWebTransport({ port, keyFile, getHosts: () => ['127.0.0.1'] });
  const [address = ''] = sidecar.getAdvertisedAddresses();
  return { user, device, sidecar, address, keyFile };
}

for (const initiator of [true, false]) {
  test(`a page shakes hands over a data channel that ${initiator ? 'we offer' : 'it offers'}`, async (t) => {
    const sidecar = await startSidecar(t);
    const [connectionId, device] = [newid(), new Device()];
    // The answering side has to be ready first. When the sidecar offers, the page is prepared
    // before the session is created; when the page offers, it starts after the session is set, or
    // its signals would go to none or to an earlier test's.
    if (initiator) await inPage('beginWebRtc', false);
    const onSignal = (signal: WebRtcSignal) => void inPage('takeSignal', signal);
    session = sidecar.createPairingSession({ connectionId, initiator, iceServers: [], onSignal });
    const connection = wrapWrtc(
      connectionId,
      session.peer,
      device,
      false,
      async () => TrustLevel.Known,
    );
    if (!initiator) await inPage('beginWebRtc', true);

    assert.equal(await inPage('shakeHandsByWebRtc', connectionId, newIdentity()), device.deviceId);
    await assertEchoes(connection);
  });
}

test('a page becomes a link over WebTransport, by the published address alone', async (t) => {
  captureConsole(t);
  const port = await freePort();
  const { user, device, address, keyFile } = await serveWebTransport(t, port);
  // The mask keeps the permission bits alone: the owner may read and write the key file, and
  // others have no access.
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);

  // Packets that only look like the start of a connection, and plain noise.
  const stranger = createSocket('udp4');
  t.after(() => stranger.close());
  for (let count = 0; count < 100; count++) {
    const initial = Buffer.concat([
      Buffer.of(0xc0, 0, 0, 0, 1, 8),
      randomBytes(8),
      Buffer.of(0, 0),
      randomBytes(1200),
    ]);
    // The noise grows from 0 to 99 bytes, so an empty datagram is among it.
    for (const packet of [initial, randomBytes(count)]) stranger.send(packet, port, '127.0.0.1');
  }

  await inPage('openWebTransport', address, CLIENT_ID);
  assert.equal(await inPage('shakeHandsByWebTransport', CLIENT_ID, user), device.deviceId);
  // The page may finish its handshake before the device lists the link. assert.fail throws while
  // there is none, which makes eventually try again.
  const link = await eventually(() => device.connectionManager.getLinks()[0] ?? assert.fail());
  assert.deepEqual([link.path, link.connection.connectionId], ['wt', `wt:${CLIENT_ID}`]);
  await assertEchoes(link.connection);

  await inPage('closeWebTransport');
  await eventually(() => assert.deepEqual(device.connectionManager.getLinks(), []));
});

test('another path, a bad client id, an oversized frame and a lost set-up slot each end the session', async (t) => {
  captureConsole(t);
  const port = await freePort();
  const { device, address } = await serveWebTransport(t, port);
  // A wrong path with a good id, the right path with a short id, and the right path without an id.
  for (const path of [`/other?c=${CLIENT_ID}`, '/orvel?c=short', '/orvel']) {
    const url = `https://127.0.0.1:${port}${path}`;
    await assert.rejects(inPage('openWebTransport', address, '', url), /handshake failed/);
  }
  await inPage('openWebTransport', address, CLIENT_ID);
  await inPage('writeUntilClosed', [0, 1, 0, 1]);

  await inPage('openWebTransport', address, CLIENT_ID);
  // Not awaited yet: the session has to stay open, still in set-up, until its slot is taken away
  // below.
  const closed = inPage('writeUntilClosed', [0]);
  const { meshMetrics, transportSetups } = device.connectionManager;
  // Waits for the second recorded attempt, so that dispose does not run before this session has
  // begun its set-up.
  await eventually(() => assert.equal(meshMetrics.snapshot().attempts[1]?.path, 'webtransport'));
  transportSetups.dispose();
  await closed;
});

test('a port that is taken is told once, publishes no address and leaves WebRTC available', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {}).mock;
  const port = await freePort();
  await serveWebTransport(t, port);
  const { sidecar } = await serveWebTransport(t, port);
  assert.deepEqual(
    [sidecar.getAdvertisedAddresses(), sidecar.isAvailable, sidecar.isStarting],
    [[], true, false],
  );
  // Without flags the dot does not match a line break and the anchors span the whole text, so a
  // second warning, joined on a new line, would fail the match.
  assert.match(
    warnings.calls.map((call) => call.arguments[0]).join('\n'),
    /^.*is not served: .*EADDRINUSE.*$/,
  );
});
