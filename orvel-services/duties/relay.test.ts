/*
 * Tests the relay from outside, through tickets and real sockets of a test service. Each test
 * starts its own service with one signed-in device, which asks for tickets to itself, so both ends
 * of a relay belong to the same device. Covered are the life of a ticket, a partner who never
 * comes, and the holding back of a fast sender.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openRelaySocket } from '../../orvel-device/cloud-client/relay-socket';
import { openSocketIO } from '../../orvel-device/net/web-socket';
import { Device } from '../../sdk/device-links/device';
import { toDeviceAddress } from '../../sdk/services/addresses';
import { RELAY_NAMESPACE, RELAY_TICKET_CALL } from '../../sdk/services/calls';
import { sleep } from '../../sdk/util/timers';
import { connectToService, startTestService } from '../../test/support/cloud-service';
import { eventually } from '../../test/support/eventually';
import type { Environment } from '../settings';

const MIB = 1024 * 1024;

async function startRelay(t: TestContext, environment?: Environment) {
  const service = await startTestService(t, environment);
  const device = new Device();
  const cloud = await connectToService(t, service, device);
  const getTicket = (to = device) => cloud.call(RELAY_TICKET_CALL, toDeviceAddress(to));
  const open = (ticket?: string | null) => openRelaySocket(service.url, ticket ?? '');
  return { service, getTicket, open };
}

// With room for one relay, the first ticket takes the only place before any socket has come, and
// the next request is refused.
test('a ticket joins two sockets, once, and its place is free again when either leaves', async (t) => {
  const { getTicket, open } = await startRelay(t, { ORVEL_SERVICES_MAX_RELAYS: '1' });
  assert.ok(!(await getTicket(new Device())), 'no ticket for a device that is away');
  const ticket = await getTicket();
  await assert.rejects(getTicket(), /relay is full/);
  await assert.rejects(open('a'.repeat(24)), /Unknown relay ticket/);

  // Opened one after the other, since the first to come has to keep silent until the second has
  // joined. So the second speaks, and the first answers.
  const [first, second] = [await open(ticket), await open(ticket)];
  first.on('echo', (args, reply) => reply(undefined, args));
  assert.equal(
    await new Promise((done) => second.emit('echo', 'hi', (_, back) => done(back))),
    'hi',
  );
  await assert.rejects(open(ticket), /Unknown relay ticket/);

  // One end leaving must close the other and release the place, which the last ticket then takes.
  first.disconnect();
  await eventually(() => assert.equal(second.connected, false));
  await assert.rejects(open(ticket), /Unknown relay ticket/);
  assert.ok(await getTicket());
});

test('nothing is held for a partner who has not come', async (t) => {
  const { getTicket, open } = await startRelay(t);
  const spokenTooSoon = await getTicket();
  const speaker = await open(spokenTooSoon);
  await speaker.sendRawBytes('early', new Uint8Array(1));
  await eventually(() => assert.equal(speaker.connected, false));
  await assert.rejects(open(spokenTooSoon), /Unknown relay ticket/);

  // The clock is mocked before the ticket is issued, so that its expiry timer is a mocked one. The
  // tick equals the ticket's lifetime, and the real timers are back before the socket is opened.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const stale = await getTicket();
  t.mock.timers.tick(30_000);
  t.mock.timers.reset();
  await assert.rejects(open(stale), /Unknown relay ticket/);
});

test('a sender is held back while the receiver does not read, and loses nothing', async (t) => {
  const { service, getTicket, open } = await startRelay(t);
  const ticket = (await getTicket())!;
  // Opened as a plain socket, because the test has to reach the WebSocket beneath it and pause
  // that.
  const receiver = await openSocketIO(
    `${service.url}${RELAY_NAMESPACE}`,
    { timeoutMs: 60_000, auth: { ticket } },
    (socket) => socket,
  );
  const numbers: number[] = [];
  // Each frame is filled with its own number, so the last byte tells which one it is. That works
  // while FRAME_COUNT is at most 256.
  receiver.on('_bin', (frame: Buffer) => numbers.push(frame.at(-1)!));
  const { ws } = Object(receiver.io.engine.transport);
  ws.pause();

  const sender = await open(ticket);
  const FRAME_COUNT = 250;
  let sentCount = 0;
  const sending = (async () => {
    for (; sentCount < FRAME_COUNT; sentCount++) {
      await sender.sendRawBytes('file', new Uint8Array(0.4 * MIB).fill(sentCount));
    }
  })();
  // Waits until no further frame has been taken for 300 ms, which means that the sender is stuck.
  for (let before = -1; before !== sentCount; await sleep(300)) before = sentCount;
  // All frames make about 100 MiB, so fewer than 50 MiB may vanish into the buffers along the way.
  assert.ok(sentCount < FRAME_COUNT / 2, `${sentCount} frames were taken`);

  ws.resume();
  await sending;
  await eventually(() => assert.equal(numbers.length, FRAME_COUNT));
  assert.deepEqual(numbers, [...Array(FRAME_COUNT).keys()]);
});
