/*
 * Tests WebRTC links between devices that each have a sidecar process attached. The first two
 * tests start from the same stranded pair, kill the device in the middle, and tell the kind of
 * link from the address that `status` reports. They then send rows and a file across, so a link
 * that merely looks open fails. The last test runs a built command-line host, and follows its
 * published address and its sidecar process through a kill and a restart.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { buildCli } from '../../scripts/build-cli.mjs';
import { buildSidecar } from '../../scripts/build-sidecar.mjs';
import { parseWebTransportAddress } from '../../sdk/device-links/web-transport-address';
import { startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { startCliHost } from '../support/orvel-cli';
import { converged, newUser, type Peer, startPeer } from '../support/peers';
import { sharedBuild } from '../support/shared-build';
import { sidecarBinary } from '../support/sidecar';
import { startTurnServer } from '../support/turn-server';

/** Two devices of a user that cannot dial each other, but know of each other through a third. */
async function startStrandedPair(t: TestContext, servicesUrl?: string) {
  const user = newUser();
  // Only the outer two get `servicesUrl`, so killing the middle one leaves the service as their
  // sole go-between.
  const [a, b, middle] = await Promise.all([
    startPeer(t, { ...user, isUnlisted: true, servicesUrl }),
    startPeer(t, { ...user, isUnlisted: true, servicesUrl }),
    startPeer(t, user),
  ]);
  await Promise.all([a, b].map((end) => end.call('connect', middle.address)));
  // Each end needs the other's record before a test dials by device id or kills the middle,
  // through which the records come.
  await eventually(async () => {
    assert.ok((await a.call('noted', b.deviceId)).device);
    assert.ok((await b.call('noted', a.deviceId)).device);
  });
  return { a, b, middle };
}

/**
 * A missing link gives the text 'none' rather than undefined, so callers can match it with a
 * pattern or wait for it.
 */
async function linkAddress(from: Peer, to: Peer): Promise<string> {
  const { links } = await from.call('status');
  return links.find(({ deviceId }) => deviceId === to.deviceId)?.address ?? 'none';
}

function untilLinked(a: Peer, b: Peer, address: RegExp): Promise<void> {
  return eventually(async () => {
    assert.match(await linkAddress(a, b), address);
    assert.match(await linkAddress(b, a), address);
  });
}

/**
 * Each end saves 500 rows, so both must converge on 1000. The file goes one way, from `a` to `b`.
 */
async function exchangeRowsAndAFile(a: Peer, b: Peer): Promise<void> {
  await Promise.all([a, b].map((peer) => peer.call('saveMany', 500)));
  const { fileId, contents } = await a.call('saveFile', 2_000_000);
  await converged([a, b], 1000);
  await eventually(async () => assert.equal(await b.call('readFile', fileId), contents));
}

test('a neighbour carries the signals, the link outlives it, and WebSocket takes over when it can', async (t) => {
  const { a, b, middle } = await startStrandedPair(t);
  for (const peer of [a, b]) await peer.call('attachSidecar', await sidecarBinary());
  // A falsy answer from `dial` becomes a failure, which makes `eventually` dial again.
  assert.ok(await eventually(async () => (await a.call('dial', b.deviceId)) || assert.fail()));
  await untilLinked(a, b, /^wrtc:\/\//);
  // Not before the link stands: without a service, the middle is the only carrier of signals.
  await middle.program.stop('SIGKILL');
  await exchangeRowsAndAFile(a, b);

  await a.call('connect', b.address);
  await untilLinked(a, b, /^(?!wrtc|none)/);
  await a.call('saveMany', 1);
  await converged([a, b], 1001);
});

test('the service carries the signals, and a relayed link moves up to a channel through TURN alone', async (t) => {
  const turn = await startTurnServer(t);
  const service = await startTestService(t, turn.environment);
  const { a, b, middle } = await startStrandedPair(t, service.url);
  await middle.program.stop('SIGKILL');
  await untilLinked(a, b, /127\.0\.0\.1/);

  for (const peer of [a, b]) {
    await peer.call('attachSidecar', await sidecarBinary(), { isTurnOnly: true });
  }
  await eventually(async () => {
    await a.call('passMinute');
    assert.match(await linkAddress(a, b), /^wrtc:\/\//);
  });
  // With the service gone too, the rows and the file cannot travel over its relay.
  await service.dispose();
  await exchangeRowsAndAFile(a, b);

  turn.stop();
  await a.call('resume');
  // No other path is left, so the link's end shows that the channel ran through TURN.
  await eventually(async () => assert.equal(await linkAddress(a, b), 'none'));
});

test('the whole application publishes its WebTransport address, writes it no more at a restart, and takes its sidecar along when killed', async (t) => {
  const resources = await sharedBuild('tool and sidecar', (folder) =>
    Promise.all([buildCli(`${folder}/cli`), buildSidecar(folder)]),
  );
  const user = newUser();
  const env = { ORVEL_RESOURCES_DIR: resources };
  const [host, peer] = await Promise.all([startCliHost({ user, env }), startPeer(t, user)]);
  t.after(() => host.program.stop('SIGKILL'));
  const deviceId = await eventually(() => peer.call('connect', host.address));
  const reach = await eventually(async () => {
    const found = (await peer.call('noted', deviceId)).device?.reachability;
    assert.deepEqual([found?.protocols, found?.addresses.length], [['ws', 'wrtc'], 2]);
    return found;
  });
  const { port } = new URL(host.address);
  const published = parseWebTransportAddress(reach?.addresses[1] ?? '');
  assert.equal(published?.url, `https://127.0.0.1:${port}/orvel`);

  const processId = Number(/WebRTC sidecar ready: process (\d+)/.exec(host.program.output)?.[1]);
  // Signal 0 sends nothing but throws if there is no such process. This proves the id real, or the
  // same check after the kill would pass for a wrong one.
  process.kill(processId, 0);
  await host.program.stop('SIGKILL');
  await eventually(() => assert.throws(() => process.kill(processId, 0)));

  // The same home and port keep the address as it was, so there is nothing new to publish.
  const again = await startCliHost({
    user,
    home: host.program.home,
    env: { ...env, SOCKET_SERVER_PORT: port },
  });
  t.after(() => again.program.stop('SIGKILL'));
  await eventually(() => assert.match(again.program.output, /WebRTC sidecar ready/));
  await again.program.call('setDbAccessEnabled', true);
  const stored = await again.orvel.text(
    'db',
    'query',
    'SELECT reachability FROM Devices',
    '--json',
  );
  // An unchanged `updatedAt` means no second write. `\W+` spans the quotes and colon between name
  // and value, even where they are escaped.
  assert.match(stored, new RegExp(`updatedAt\\W+${reach?.updatedAt}`));
});
