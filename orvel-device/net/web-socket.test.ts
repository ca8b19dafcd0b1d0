/*
 * Plays the far listener with a bare ws server, so that each handshake packet leaves exactly when
 * a test says so. Two tests move a mocked clock to see how long the dialling side waits; the last
 * sends whole sequences of packets and watches which of them get the connection cut.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { WebSocket, WebSocketServer } from 'ws';
import { RELAY_NAMESPACE } from '../../sdk/services/calls';
import { errorMessage } from '../../sdk/util/errors';
import { eventually } from '../../test/support/eventually';
import { openRelaySocket } from '../cloud-client/relay-socket';
import { openWebSocket } from './web-socket';

const GREETING = '0{"sid":"a","upgrades":[],"pingInterval":25000,"pingTimeout":20000}';
const JOINED = '40{"sid":"a"}';
/**
 * One event in two messages: the text announces one attachment, and the empty buffer that follows
 * fills placeholder 0.
 */
const FRAME = ['451-["_bin",{"_placeholder":true,"num":0}]', Buffer.alloc(0)];

async function listen(t: TestContext) {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  t.after(() => server.close());
  await once(server, 'listening');
  return { server, address: `ws://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('a slow listener has its time for each answer, and a silent one does not', async (t) => {
  const { server, address } = await listen(t);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  for (const isSilent of [false, true]) {
    const connected = once(server, 'connection');
    const opening = openWebSocket(address, 4000).catch(errorMessage);
    const [listener] = await connected;
    t.mock.timers.tick(3000);
    listener.send(GREETING);
    // The client's reply shows that it has read the greeting, so its second wait is running before
    // the clock moves on.
    await once(listener, 'message');
    // Now 6000 ms have passed since dialling, but only 3000 of the 4000 that began anew with the
    // greeting.
    t.mock.timers.tick(3000);
    if (isSilent) t.mock.timers.tick(1000);
    else listener.send(JOINED);
    const outcome = await opening;
    // Object() boxes a string, so an error text would not equal it; only a socket passes.
    assert.equal(outcome, isSilent ? `No answer from ${address}` : Object(outcome));
    listener.terminate();
  }
});

test('a relayed link is opened on a line that takes two seconds for each round trip', async (t) => {
  const { server, address } = await listen(t);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const connected = once(server, 'connection');
  const opening = openRelaySocket(address.replace('ws', 'http'), 'ticket');
  const [listener] = await connected;
  t.mock.timers.tick(4500); // two round trips, and the way back of the greeting
  listener.send(GREETING);
  await once(listener, 'message');
  listener.send(JOINED.replace('40', `40${RELAY_NAMESPACE},`));
  assert.ok(await opening);
  listener.terminate();
});

test('a listener that makes the library throw, keep things or work without end is hung up on', async (t) => {
  const { server, address } = await listen(t);

  /** Answers the listener's end, once we have taken it all. */
  async function hear(packets: readonly (string | Buffer)[]): Promise<WebSocket> {
    const connected = once(server, 'connection');
    // The long timeout keeps our own deadline from ending the connection in place of the vetting.
    openWebSocket(address, 120_000).catch(() => {});
    const [listener] = await connected;
    t.after(() => listener.terminate());
    for (const packet of packets) listener.send(packet);
    return listener;
  }

  // All but the last break a rule of vetListener, such as the 61st ping of 100. The last has
  // joined, so it passes there and is stopped by the onAny handler in framesOf.
  for (const packets of [
    ['0{'],
    ['0{"sid":"a"}'],
    [GREETING, GREETING],
    [GREETING, '42["kept until we have joined"]'],
    [GREETING, '40/elsewhere,{"sid":"a"}'],
    [GREETING, ...FRAME],
    [GREETING, JOINED, ...Array(100).fill('2')],
    [GREETING, JOINED, '42["no frame",[[],[]]]'],
  ]) {
    const listener = await hear(packets);
    await eventually(() => assert.equal(listener.readyState, WebSocket.CLOSED, packets.at(-1)));
  }
  const honest = await hear([GREETING, JOINED, '2', ...FRAME]);
  // Messages are read in order, so the pong comes only after the packets before it.
  honest.ping();
  await once(honest, 'pong');
  assert.equal(honest.readyState, WebSocket.OPEN);
});
