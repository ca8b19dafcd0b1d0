/*
 * Exercises the connection to the cloud service when the service is busy, gone, or refuses the
 * handshake. The first two tests watch the global setTimeout instead of waiting: one reads the
 * delay of the next try and fires it by hand, the other cuts each wait short and looks at the
 * delays that were asked for. The last one puts a slow relay and a falsified clock between a whole
 * device and the service.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { test } from 'node:test';
import { Device } from '../../sdk/device-links/device';
import { ICE_SERVERS_CALL } from '../../sdk/services/calls';
import { Refusal } from '../../sdk/util/errors';
import { startTestService } from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { freePort } from '../../test/support/free-port';
import { openDevice } from '../../test/support/network';
import { CloudServer } from './cloud-server';

const MINUTE_MS = 60_000;

test('ICE servers that a busy service does not give are asked for again in minutes, not in an hour', async (t) => {
  const readConsole = captureConsole(t);
  const service = await startTestService(t);
  const servers = [{ urls: 'stun:stun.invalid' }];
  let isBusy = true;
  service.links.answer(ICE_SERVERS_CALL, () => {
    if (isBusy) throw new Refusal('Too many requests; try again later');
    return servers;
  });
  // Without a replacement function the mock only records, and the real timers still run. It has to
  // be in place before the start, or the timer of the next try would go unseen.
  const timeouts = t.mock.method(globalThis, 'setTimeout').mock;
  const cloudServer = new CloudServer(new Device());
  t.after(() => cloudServer.dispose());
  const received: unknown[] = [];
  cloudServer.onIceServers((given) => received.push(given));
  cloudServer.start(service.url);
  await eventually(() => assert.match(readConsole(), /Could not fetch the ICE servers/));

  isBusy = false;
  // The timeouts for opening (10 seconds) and for a call (15 seconds) are set through the same
  // function; only a delay of over a minute can be that of the next request.
  const nextTry = await eventually(
    () => timeouts.calls.findLast(({ arguments: [, ms = 0] }) => ms > MINUTE_MS) ?? assert.fail(),
  );
  assert.equal(nextTry.arguments[1], 5 * MINUTE_MS);
  nextTry.arguments[0]();
  await eventually(() => assert.deepEqual(received, [servers]));
});

test('after a long outage, the service is dialled again within half a minute', async (t) => {
  captureConsole(t);
  const { setTimeout } = globalThis;
  const waits: number[] = [];
  // Records the delay that was wanted but waits one millisecond at most, so that over a hundred
  // waits pass quickly and the backoff has grown as far as it goes.
  t.mock.method(globalThis, 'setTimeout', (work: () => void, ms = 0) => {
    waits.push(ms);
    return setTimeout(work, Math.min(ms, 1));
  });
  const cloudServer = new CloudServer(new Device());
  t.after(() => cloudServer.dispose());
  cloudServer.start(`http://127.0.0.1:${await freePort()}`);
  await eventually(() => assert.ok(waits.length > 100));
  assert.ok(Math.max(...waits) <= 30_000);
});

test('a user whose clock is off reads so when the service refuses them, until they have set it', async (t) => {
  captureConsole(t);
  const { settings } = await startTestService(t);
  // Like a network, it brings at once what left shortly after each other: the refusal, and the end of the link.
  const line = createServer((socket) => {
    const onward = connect(settings.port, '127.0.0.1');
    const answers: Buffer[] = [];
    onward.on('data', (bytes) => {
      // Only the first chunk of a batch starts the timer. What comes in the next 100 ms joins it
      // and goes out in a single write.
      if (answers.push(bytes) > 1) return;
      setTimeout(() => socket.write(Buffer.concat(answers.splice(0))), 100);
    });
    // Twice the delay of a batch, so that the last one is written before the socket is destroyed.
    onward.on('close', () => setTimeout(() => socket.destroy(), 200)).on('error', () => {});
    socket.pipe(onward);
    socket.on('close', () => onward.destroy()).on('error', () => {});
  });
  await once(line.listen(0, '127.0.0.1'), 'listening');
  t.after(() => line.close());
  const url = `http://127.0.0.1:${(line.address() as AddressInfo).port}`;
  const { client, connectionManager } = await openDevice(t, 'Ann', {
    cloudServerAddresses: [url],
  });
  const { cloudServer, clockMismatches } = connectionManager;
  const { getHandshake } = Device.prototype;
  // The changed contents are signed anew with the device's own key, so the signature holds and the
  // timestamp is what the service objects to.
  const late = t.mock.method(Device.prototype, 'getHandshake', function (this: Device, ...args) {
    const { contents } = getHandshake.apply(this, args);
    return this.signObjectWithSecretKey({ ...contents, timestamp: 1 });
  } as typeof getHandshake);
  await client.setup(connectionManager);
  await assert.rejects(cloudServer.reach(), /clock is too far out of sync/);
  assert.match(
    clockMismatches.list()[0]!.message,
    /clocks of this device and of the cloud service/,
  );

  late.mock.restore();
  await cloudServer.reach();
  assert.deepEqual(clockMismatches.list(), []);
});
