/*
 * Tests which addresses this machine reports for itself, and how it notices its return to a
 * network. Interface lists, a local echo server and a mocked interval stand in for the real
 * network, so the results do not depend on the machine. The environment variables set at the top
 * hold for the whole file.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { openWebSocket } from '../../orvel-device/net/web-socket';
import { eventually } from '../../test/support/eventually';
import {
  getAdvertisedPeerAddresses,
  getLanIPv4Addresses,
  getLocalIPAddress,
} from './local-addresses';
import { watchNetwork } from './network-watch';
import { getPublicIPAddress } from './public-address';
import { getLocalDeviceServerAddresses } from './server-addresses';

Object.assign(process.env, { ORVEL_LOOPBACK_ONLY: 'true', SOCKET_SERVER_PORT: '4444' });

const ipv4 = (...addresses: string[]) =>
  addresses.map((address) => ({ address, family: 'IPv4', internal: false }));

test('only private addresses of real interfaces are advertised, sorted as text', () => {
  const interfaces = {
    lo: [{ address: '127.0.0.1', family: 'IPv4', internal: true }],
    Tailscale0: ipv4('10.9.9.9'),
    docker0: ipv4('172.17.0.1'),
    eth0: ipv4('192.168.1.9', '169.254.1.1', '8.8.8.8', '172.32.0.1', '172.15.0.1', '10.0.0.256'),
    eth1: [
      ...ipv4('192.168.1.10', '192.168.1.9'),
      { address: 'fe80::1', family: 'IPv6', internal: false },
    ],
    wlan0: [{ address: '172.31.0.1', family: 4, internal: false }],
  };
  assert.deepEqual(getAdvertisedPeerAddresses(interfaces), [
    'http://172.31.0.1:4444',
    'http://192.168.1.10:4444',
    'http://192.168.1.9:4444',
  ]);
  assert.equal(getLocalIPAddress(interfaces), '10.9.9.9');
});

test('a host kept on loopback has no LAN, and dials no other machine', async () => {
  assert.deepEqual([getLanIPv4Addresses(), getLocalIPAddress()], [[], null]);
  assert.deepEqual(getAdvertisedPeerAddresses(), ['http://127.0.0.1:4444']);
  await assert.rejects(openWebSocket('ws://0.0.0.0:1', 1000), /ORVEL_LOOPBACK_ONLY is set/);
});

test('a slow echo service is left out of the list, asked once, and used by the next build', async (t) => {
  const waiting: ServerResponse[] = [];
  // Each request is kept unanswered until the test ends it by hand.
  const echo = createServer((_, response) => waiting.push(response));
  await once(echo.listen(0, '127.0.0.1'), 'listening');
  t.after(() => echo.close().closeAllConnections());
  process.env.ORVEL_IP_ECHO_URL = `http://127.0.0.1:${(echo.address() as AddressInfo).port}/`;

  const local = ['http://localhost:4444', 'https://localhost:4444'];
  // This must resolve while the echo request is still open, or the test would hang here.
  assert.deepEqual(await getLocalDeviceServerAddresses(), local);
  await eventually(() => assert.equal(waiting[0]?.req.url, '/?format=json'));
  waiting[0]?.end('{"ip":"203.0.113.7"}');
  assert.equal(await getPublicIPAddress(), '203.0.113.7');
  // The public address is known by now, yet it is listed only when the argument asks for it.
  assert.deepEqual(await getLocalDeviceServerAddresses(), local);
  assert.deepEqual(await getLocalDeviceServerAddresses(true), [
    ...local,
    'http://203.0.113.7',
    'https://203.0.113.7',
  ]);
  assert.equal(waiting.length, 1);
});

test('it is told when this machine is back on a network, and not when it has only changed to another', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let isOnNetwork = true;
  const tell = t.mock.fn();
  const stop = watchNetwork(tell, () => isOnNetwork);
  // Each row gives the network state, the seconds it lasts and the total of calls so far. Ten
  // seconds offline go unreported; after sixty, the return is told once.
  for (const [isNow, seconds, times] of [
    [true, 60, 0],
    [false, 10, 0],
    [true, 60, 0],
    [false, 60, 0],
    [true, 60, 1],
  ] as const) {
    isOnNetwork = isNow;
    t.mock.timers.tick(seconds * 1000);
    assert.equal(tell.mock.callCount(), times);
  }
  stop();
});
