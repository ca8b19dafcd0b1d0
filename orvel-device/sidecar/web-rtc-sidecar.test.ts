/*
 * Runs WebRTCSidecar against sidecar processes, and against small scripts that exit at once, to
 * check message delivery, session errors, restarts and the end of the program. Timing is steered
 * through setTimeout: it is recorded to read the restart delays, called by hand to skip the long
 * rest, or mocked to keep the final kill from firing. The last two tests need no process and check
 * how the program is found and which ICE servers are kept.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  MAX_CHANNEL_MESSAGE_BYTES,
  type WebRtcSignal,
} from '../../sdk/device-links/sidecar/sidecar-wire';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { scratchFolder } from '../../test/support/scratch';
import { channelBetween, sidecarBinary, startSidecar } from '../../test/support/sidecar';
import { findSidecarBinary, sidecarBinaryName, sidecarPlatformDir } from './find-sidecar';
import { toIceEndpoints } from './ice-endpoints';
import type { SidecarChannel } from './sidecar-channel';
import { WebRTCSidecar } from './web-rtc-sidecar';

function collect(channel: SidecarChannel): Buffer[] {
  const messages: Buffer[] = [];
  channel.on('data', (message) => messages.push(Buffer.from(message)));
  return messages;
}

test('messages arrive whole and in order, also those sent before the opening or just before the close', async (t) => {
  const [left, right] = channelBetween(await startSidecar(t), await startSidecar(t));
  const sent = [1, MAX_CHANNEL_MESSAGE_BYTES, 1200].map((size) => randomBytes(size));
  for (const message of sent) right.send(message);
  await Promise.all([left.whenOpen(), right.whenOpen()]);
  // The listener is added after the opening although the messages were sent before it, so this
  // also requires that the channel holds back what nobody has listened for yet.
  const heardLate = collect(left);
  await eventually(() => assert.deepEqual(heardLate, sent));

  const heard = collect(right);
  const flood = Array.from({ length: 50 }, () => randomBytes(65_536));
  for (const message of flood) left.send(message);
  // The loop above gave the event loop no turn, so nearly all of the 50 × 65,536 bytes must still
  // count as buffered. The wait for 0 then shows that the count also falls as data leaves.
  assert.ok(left.getBufferedAmount() > 40 * 65_536);
  await eventually(() => assert.equal(left.getBufferedAmount(), 0));
  assert.throws(() => left.send(randomBytes(MAX_CHANNEL_MESSAGE_BYTES + 1)), /too long/);
  // Nothing is awaited between this send and destroy(), so the close has to let queued data out
  // first. The final comparison also shows that the refused oversized message left no bytes
  // behind.
  left.send(Buffer.from('last'));
  left.destroy();
  await eventually(() => assert.ok(right.closeReason));
  assert.ok(Buffer.concat(heard).equals(Buffer.concat([...flood, Buffer.from('last')])));
});

test('a bad description or a failing signal handler ends that session and no other', async (t) => {
  const sidecar = await startSidecar(t);
  const options = { connectionId: 'test', iceServers: [] };
  const garbled = sidecar.createPairingSession({ ...options, initiator: false, onSignal() {} });
  garbled.signal({ type: 'offer', sdp: { type: 'offer', sdp: 'nonsense' } });
  await assert.rejects(garbled.peer.whenOpen(), /description/i);
  const onSignal = () => assert.fail('refused by the handler');
  // The initiator's own offer is what triggers this handler, so the session fails without any
  // signal from another side.
  const refused = sidecar.createPairingSession({ ...options, initiator: true, onSignal });
  await assert.rejects(refused.peer.whenOpen(), /refused by the handler/);

  // Tried again, as devices do: on a busy machine, the handshake can come before the answer is set, and then fails.
  await eventually(async () => {
    // Candidates may overtake their description, and one that is malformed is passed over.
    const signals: WebRtcSignal[] = [
      { type: 'candidate', candidate: { candidate: 'a b c d 127.0.0.1' } },
    ];
    const offerer = sidecar.createPairingSession({
      ...options,
      initiator: true,
      onSignal: (signal) => signals.push(signal),
    });
    const answerer = sidecar.createPairingSession({
      ...options,
      initiator: false,
      onSignal: (signal) => signal.type === 'answer' && offerer.signal(signal),
    });
    await offerer.peer.whenGathered();
    // Reversing puts the offer after the candidates that were gathered for it, and the malformed
    // candidate, first in the array, at the very end. The answerer's own candidates are not passed
    // back, so the offerer's have to be enough to open both ends.
    for (const signal of signals.reverse()) answerer.signal(signal);
    await Promise.all([offerer.peer.whenOpen(), answerer.peer.whenOpen()]);
  });
});

test('a candidate inside a description is tried, but no host name that loopback forbids', async (t) => {
  const sidecar = await startSidecar(t);
  const options = { connectionId: 'test', iceServers: [] };
  let sdp = '';
  const onSignal = (signal: WebRtcSignal) => {
    if (signal.type === 'offer') sdp = signal.sdp.sdp;
  };
  await sidecar.createPairingSession({ ...options, initiator: true, onSignal }).peer.whenGathered();
  const dialled: string[] = [];
  for (const [index, host] of ['localhost', '127.0.0.1'].entries()) {
    const socket = createSocket('udp4').on('message', () => dialled.push(host));
    t.after(() => socket.close());
    await once(socket.bind(0, '127.0.0.1'), 'listening');
    sdp += `a=candidate:${index} 1 UDP ${9 - index} ${host} ${socket.address().port} typ host\r\n`;
  }
  const answerer = sidecar.createPairingSession({ ...options, initiator: false, onSignal() {} });
  answerer.signal({ type: 'offer', sdp: { type: 'offer', sdp } });
  await eventually(() => assert.ok(dialled.length >= 2));
  assert.deepEqual(new Set(dialled), new Set(['127.0.0.1']));
});

test('a crash closes the channels, the next process serves again, and it ends with its input', async (t) => {
  const statuses: string[] = [];
  let processId = 0;
  const sidecar = await startSidecar(t, {
    onStatus(status, detail) {
      statuses.push(status === 'down' ? `down: ${detail}` : status);
      if (status === 'ready') processId = Number(detail?.replace(/\D/g, ''));
    },
  });
  const [before] = channelBetween(sidecar, sidecar);
  await before.whenOpen();
  process.kill(processId, 'SIGKILL');
  await eventually(() => assert.equal(before.closeReason, 'WebRTC sidecar down'));
  // The channel's close reason proves that the status has already left "ready". Called straight
  // after the kill, whenReady() could still see the old status and return before the restart.
  await sidecar.whenReady();
  await channelBetween(sidecar, sidecar)[0].whenOpen();
  assert.deepEqual(statuses, ['starting', 'ready', 'down: killed by SIGKILL', 'starting', 'ready']);

  t.mock.timers.enable({ apis: ['setTimeout'] }); // or the kill that follows would cover up a hang
  sidecar.dispose();
  t.mock.timers.reset();
  // Signal 0 is not delivered; it only tests whether the process exists, and throws once it is
  // gone. By now processId is that of the second process, as "ready" was reported again.
  await eventually(() => assert.throws(() => process.kill(processId, 0)));
  await assert.rejects(sidecar.whenReady(), /WebRTC sidecar stopped/);
});

test('a program that keeps failing is started with growing delays, and given up at the fifth failure', async (t) => {
  captureConsole(t);
  const binaryPath = join(scratchFolder(), 'broken.cjs');
  writeFileSync(binaryPath, 'process.exit(3)');
  const timeouts = t.mock.method(globalThis, 'setTimeout').mock;
  const failures: string[] = [];
  const sidecar = new WebRTCSidecar({
    binaryPath,
    onStatus: (status, detail) => detail && failures.push(`${status}: ${detail}`),
  });
  await assert.rejects(sidecar.whenReady(), /WebRTC sidecar unavailable/);
  assert.deepEqual(failures, [...Array(4).fill('down: exit code 3'), 'unavailable: exit code 3']);
  // Leaves out the 30 s limit of each start and the 30 min rest. What remains is 250 × 2 **
  // (failures - 1) for failures 1 to 4; the fifth gets the rest instead of 4000 ms.
  const delays = timeouts.calls
    .map((call) => Number(call.arguments[1]))
    .filter((ms) => ms < 30_000);
  assert.deepEqual(delays, [250, 500, 1000, 2000]);
  assert.deepEqual([sidecar.isAvailable, sidecar.isStarting], [false, false]);
});

test('a program that was given up is started again after a rest, and then serves', async (t) => {
  captureConsole(t);
  const binaryPath = join(scratchFolder(), 'mended.cjs');
  writeFileSync(binaryPath, 'process.exit(3)');
  const timeouts = t.mock.method(globalThis, 'setTimeout').mock;
  const sidecar = new WebRTCSidecar({ binaryPath });
  t.after(() => sidecar.dispose());
  await assert.rejects(sidecar.whenReady(), /WebRTC sidecar unavailable/);

  writeFileSync(binaryPath, `require(${JSON.stringify(await sidecarBinary())})`);
  const endOfRest = timeouts.calls.find((call) => Number(call.arguments[1]) > 60_000);
  // Ends the rest by hand, after the file has been mended. start() sets the status to "starting"
  // before it returns, so the whenReady() below waits instead of rejecting as "unavailable".
  endOfRest?.arguments[0]();
  await sidecar.whenReady();
  await channelBetween(sidecar, sidecar)[0].whenOpen();
});

test('the program is looked for in the resources, then among the builds by hand', () => {
  const folders = { resourcesDir: scratchFolder(), devBinDir: scratchFolder() };
  assert.equal(findSidecarBinary(folders), undefined);
  const { resourcesDir, devBinDir } = folders;
  // Goes from the lowest precedence to the highest and leaves the earlier files in place, so each
  // new one has to win over those already found. Empty files will do, as they are not run.
  for (const folder of [devBinDir, join(devBinDir, sidecarPlatformDir()), resourcesDir]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, sidecarBinaryName()), '');
    assert.equal(findSidecarBinary(folders), join(folder, sidecarBinaryName()));
  }
});

test('ICE servers that cannot be used are left out', () => {
  const urls = [
    'turns:localhost:5349',
    'turn:localhost?transport=tcp',
    'turn:[::1]:1?transport=udp',
  ];
  const servers = [
    { urls: 'stun:localhost' },
    { urls: ['stun:far.example', 'turn:localhost', 'http://localhost'] },
    { urls, username: '1:name', credential: 'a/b=' },
  ];
  // Two of the seven URLs remain. The first gets the standard port 3478, and the IPv6 address
  // loses its brackets. The two other TURN URLs of the last server are dropped although they share
  // its name and credential.
  assert.deepEqual(toIceEndpoints(servers), [
    { hostname: 'localhost', port: 3478 },
    { hostname: '::1', port: 1, username: '1:name', password: 'a/b=' },
  ]);
});
