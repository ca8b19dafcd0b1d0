/*
 * Runs the network checks against small servers on the loopback address and against made-up
 * connection records. The probe tests start a real TURN server, or a UDP or HTTP server that says
 * just what a case needs, and compare the finding's status and detail. The judging tests hand
 * plain data to the check functions, so they pin thresholds without any network. The last test
 * goes through `runChecks` itself, with neither manager, to pin the shape of the whole report.
 * Servers are closed through the test context's `after` hook.
 */
import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { type ConnectionAttempt, MeshMetrics } from '../../orvel-device/net/mesh-metrics';
import { ICE_SERVERS_CALL } from '../../sdk/services/calls';
import { connectToService, startTestService } from '../../test/support/cloud-service';
import { freePort } from '../../test/support/free-port';
import { startTurnServer } from '../../test/support/turn-server';
import {
  checkConnectionHealth,
  checkRelayConnection,
  checkRelayLatency,
  checkWebRtcSidecar,
} from './connections';
import { fail, warn } from './findings';
import { checkIceServerConfig, checkStunReachability, checkTurnReachability } from './ice-servers';
import { checkInternetConnectivity } from './local-system';
import { checkAttemptHistory } from './peer-state';
import { probeStun, probeTarget, probeTurn } from './probes';
import { runChecks } from './troubleshooter';

/** Answers every datagram with these, given in hexadecimal. */
async function udpServer(t: TestContext, ...answers: string[]): Promise<number> {
  // Called with no answers, the loop sends nothing, which makes this a server that receives
  // requests and stays silent.
  const socket = createSocket('udp4').on('message', (_request, { port, address }) => {
    for (const answer of answers) socket.send(Buffer.from(answer, 'hex'), port, address);
  });
  // Port 0 lets the system pick a free port, which can be read from `address()` only once the
  // socket is bound.
  await new Promise<void>((bound) => socket.bind(0, '127.0.0.1', bound));
  t.after(() => socket.close());
  return socket.address().port;
}

test("a real TURN server grants the service's credential, and a wrong one is named as the cause", async (t) => {
  const service = await startTestService(t, (await startTurnServer(t)).environment);
  const servers = await (await connectToService(t, service)).call(ICE_SERVERS_CALL, undefined);
  // Only the credential is replaced, so the addresses still lead to the running server and the
  // refusal can come from nothing else.
  const wrong = servers.map((server) => ({ ...server, credential: 'wrong' }));
  const silent = { urls: `stun:127.0.0.1:${await udpServer(t)}` };
  // The order matters: each finding is matched below with the pattern at the same index.
  const findings = await Promise.all([
    checkInternetConnectivity(service.url),
    checkIceServerConfig(servers, 'service'),
    checkStunReachability(servers),
    checkStunReachability([...servers, silent]),
    checkTurnReachability(servers),
    checkTurnReachability(wrong),
    checkTurnReachability(servers.map(({ urls }) => ({ urls }))),
  ]);
  const expected = [
    /^pass Cloud relay responded: HTTP 200/,
    /^pass ICE config from server: 1 STUN server, 1 TURN URL with time-limited HMAC credentials. \(turn:/,
    /^pass All 1 STUN server reachable. Fastest: \d+ms/,
    /^warn 1 of 2 STUN servers responded. stun:\S+ \(\d+ms\), stun:\S+ \(timeout\)$/,
    /^pass TURN relay allocation succeeded/,
    /^warn .* rejected the credentials \(401\)/,
    /^warn TURN URL found .* no credentials/,
  ];
  for (const [index, { status, detail }] of findings.entries())
    assert.match(`${status} ${detail}`, expected[index]!);
  // Findings are shown to people, so the credential must not turn up in any of them, including the
  // one about its refusal.
  assert.ok(
    !JSON.stringify(findings).includes(servers.find(({ credential }) => credential)!.credential!),
  );
});

test('a server that answers nonsense, and an address that is none, end a probe without failing it', async (t) => {
  // Two bytes and eighteen zero bytes: a start of twenty bytes that several cases share, each
  // adding its own ending.
  const error = `0113${'00'.repeat(18)}`;
  // Each case lists the datagrams sent in reply to every request, then the outcome the probe must
  // settle on. Replies too short or malformed to use must be passed over or read as far as they
  // go, not throw.
  const cases: [answers: string[], outcome: string][] = [
    [['', '01', 'ffff00'], 'timeout'],
    [[`${error}0014ffff61`], '401-unauthenticated'],
    [[`${error}0014000161000000`], '401-unauthenticated'],
    [[`${error}001400016100000000150000`], '401-authenticated'],
    [[`${error}00147530${'ff'.repeat(30_000)}00150000`], 'timeout'],
    [['0103'], 'allocated'],
  ];
  for (const [answers, outcome] of cases) {
    // A case that expects a timeout has to sit through all of it, so it gets 200 ms. The others
    // get a minute, so that a slow machine cannot turn their outcome into a timeout.
    const timeoutMs = outcome === 'timeout' ? 200 : 60_000;
    assert.equal(
      await probeTurn('127.0.0.1', await udpServer(t, ...answers), 'u', 'c', timeoutMs),
      outcome,
    );
  }
  for (const address of [
    'stun:127.0.0.1:',
    'stun:127.0.0.1:70000',
    'stun:127.0.0.1:1.5',
    'stun:',
  ]) {
    // The limit is an hour, so the test can end in reasonable time only if an unusable address is
    // given up at once instead of being waited for.
    assert.equal(await probeStun(...probeTarget(address), 3_600_000), undefined);
  }
  // An address without a port gets 3478, and the query after a port is dropped.
  assert.deepEqual(['stun:a', 'turn:a:80?transport=udp'].map(probeTarget), [
    ['a', 3478],
    ['a', 80],
  ]);
});

test('the service is judged by its status, without following it elsewhere', async (t) => {
  // The path names the status: `/301` is answered with 301 and a pointer to `/500`. A check that
  // followed the pointer would end on status 500 instead.
  const server = createServer(({ url = '' }, response) => {
    response.writeHead(Number(url.split('/')[1]), { location: '/500' }).end('x'.repeat(500));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  // `close` alone would wait for connections that the client keeps open, so these are ended too.
  t.after(() => server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  assert.equal((await checkInternetConnectivity(`${origin}/301`)).status, 'pass');
  // The body has 500 characters, and the detail may quote only the first 100.
  assert.match(
    (await checkInternetConnectivity(`${origin}/503`)).detail,
    /HTTP 503. Response: x{100}$/,
  );
  assert.match(
    (await checkInternetConnectivity(`http://127.0.0.1:${await freePort()}`)).detail,
    /^HTTPS request failed: .*ECONNREFUSED/,
  );
});

test('connections are judged at their thresholds', () => {
  const relayed = (latencyMs: number, errorRate = 0) => [
    { path: 'relay', latencyMs, errorRate } as const,
  ];
  // Ten findings, in the order of the statuses below. For latency, 200 already warns and 600
  // fails. For health, 1000 ms with an error rate of 0.2 still passes, while 1001 ms or 0.21
  // warns. Without relay links, the relay check takes the status of the internet finding. A
  // sidecar whose availability is undefined passes; only `false` warns.
  const findings = [
    ...[199.6, 200, 600].map((latencyMs) => checkRelayLatency(relayed(latencyMs))),
    ...[relayed(1000, 0.2), relayed(1001), relayed(1, 0.21)].map(checkConnectionHealth),
    ...[warn(''), fail('')].map((internet) => checkRelayConnection([], internet)),
    ...[undefined, false].map((isAvailable) =>
      checkWebRtcSidecar([{ protocolName: 'wrtc', isAvailable }], []),
    ),
  ];
  assert.equal(
    findings.map(({ status }) => status).join(' '),
    'pass warn fail pass warn warn warn fail pass warn',
  );
  // The 199.6 ms case reads as 200 in the text and still passes, because the threshold is applied
  // before rounding.
  assert.equal(findings[0]?.detail, 'Average relay latency: 200ms.');
});

test('a failed dial counts against a working pair only while it is news', () => {
  const failed: ConnectionAttempt = {
    direction: 'outgoing',
    reason: 'requested',
    path: 'websocket',
    deviceId: 'laptop',
    startedAt: Date.now(),
    stages: [],
    outcome: 'failed',
  };
  // The same device as in `failed`, reached from the other side.
  const reached: ConnectionAttempt = { ...failed, direction: 'incoming', outcome: 'connected' };
  // With no connection, a failure is a `fail` even if the device was reached. With one, it warns
  // only while that device itself has not been reached: a connected phone doesn't excuse the
  // laptop. Failures from a LAN scan or from an hour ago are ignored.
  const cases: [ConnectionAttempt[], connected: number, status: string][] = [
    [[failed], 0, 'fail'],
    [[reached, failed], 0, 'fail'],
    [[failed, { ...reached, deviceId: 'phone' }], 1, 'warn'],
    [[failed, reached], 1, 'pass'],
    [[{ ...failed, reason: 'lan-scan' }], 1, 'pass'],
    [[{ ...failed, startedAt: Date.now() - 3_600_000 }], 1, 'pass'],
  ];
  for (const [attempts, connected, status] of cases) {
    const snapshot = { ...new MeshMetrics().snapshot(), attempts };
    assert.equal(
      checkAttemptHistory(snapshot, undefined, connected).status,
      status,
      JSON.stringify(attempts),
    );
  }
});

test('without a runtime there are still twenty records, and a missing service is no fault', async () => {
  const results = await runChecks();
  // Counting distinct ids also catches an id that is used twice.
  assert.equal(new Set(results.map(({ id }) => id)).size, 20);
  assert.deepEqual(
    results.filter(({ status }) => status === 'fail').map(({ id }) => id),
    ['local-device-init'],
  );
  // Eleven checks need the connection manager and two the network manager.
  assert.equal(
    results.filter(({ detail }) => detail.endsWith('Manager not available.')).length,
    13,
  );
});
