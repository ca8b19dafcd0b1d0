import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { WebSocket, WebSocketServer } from 'ws';
import { eventually } from '../../test/support/eventually';
import { openWebSocket } from './web-socket';

const GREETING = '0{"sid":"a","upgrades":[],"pingInterval":25000,"pingTimeout":20000}';
const JOINED = '40{"sid":"a"}';
const FRAME = ['451-["_bin",{"_placeholder":true,"num":0}]', Buffer.alloc(0)];

test('a listener that makes the library throw, keep things or work without end is hung up on', async (t) => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  t.after(() => server.close());
  await once(server, 'listening');
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;

  /** Answers the listener's end, once we have taken it all. */
  async function hear(packets: readonly (string | Buffer)[]): Promise<WebSocket> {
    const connected = once(server, 'connection');
    openWebSocket(address, 120_000).catch(() => {});
    const [listener] = await connected;
    t.after(() => listener.terminate());
    for (const packet of packets) listener.send(packet);
    return listener;
  }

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
  honest.ping();
  await once(honest, 'pong');
  assert.equal(honest.readyState, WebSocket.OPEN);
});
