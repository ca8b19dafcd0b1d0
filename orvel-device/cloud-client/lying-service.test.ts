/*
 * Plays a dishonest, flooding, silent or absent cloud service against the client code. Most tests
 * start a service in this process, replace some of its answers or a device's relay.join handler,
 * and watch what the client rejects, logs or stores. The relay tests first bring devices online
 * through openRelayedDevice, and addContact decides whom a device lets in. Where the two ends
 * settle at different moments, the assertion is repeated through eventually.
 */
import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:net';
import { type TestContext, test } from 'node:test';
import { z } from 'zod';
import { Devices } from '../../sdk/data/devices/devices';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { toDeviceAddress } from '../../sdk/services/addresses';
import {
  ICE_SERVERS_CALL,
  REGISTER_CALL,
  REGISTRATION_NONCE_CALL,
  RELAY_TICKET_CALL,
} from '../../sdk/services/calls';
import { defineServiceCall } from '../../sdk/services/service-call';
import { createServiceSocket } from '../../sdk/services/service-socket';
import { TrustLevel } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import {
  keepToService,
  startTestService,
  type TestService,
  untilConnected,
} from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { freePort } from '../../test/support/free-port';
import { openDevice, type TestDevice } from '../../test/support/network';
import { CloudServer } from '../net/cloud-server';
import { registerOrAuthenticate } from './registration';
import { RelayProtocolManager } from './relay-protocol-manager';
import { openRelaySocket } from './relay-socket';

/**
 * Both schemas accept anything, so a test can send what the real definition of the same name
 * forbids. The client still checks against its own definition, which is where the invalid answer
 * errors come from.
 */
const anyCall = (name: string) => defineServiceCall(name, z.unknown(), z.unknown());

/**
 * The relay manager is attached to the connection manager before setup connects the client, and
 * the wait for the service's own end comes last. The known address lists no addresses, so a peer
 * gets nothing from it to dial directly.
 */
async function openRelayedDevice(t: TestContext, service: TestService, name: string) {
  const device = await openDevice(t, name, { cloudServerAddresses: [service.url] });
  const relay = new RelayProtocolManager(device.connectionManager);
  await device.client.setup(device.connectionManager);
  const cloud = await device.connectionManager.cloudServer.reach();
  await untilConnected(service, device.localDevice);
  const known = { ...toDeviceAddress(device.localDevice), storeIds: [], addresses: [] };
  return { ...device, relay, cloud, known };
}

/**
 * Works one way: the first device comes to know the user of the second. After addContact(bob,
 * ann), Bob knows Ann, while nothing changes in Ann's store.
 */
async function addContact({ personal }: TestDevice, { user }: TestDevice): Promise<void> {
  await Users(personal).save(user);
  await setUserTrustLevel(user.userId, TrustLevel.Known, personal);
}

test('registration fails in words when there is no service, or it is down or silent', async (t) => {
  captureConsole(t);
  const silentPort = await freePort();
  // Accepts connections and never writes to them. Closing a server does not end the sockets it has
  // accepted, so each is destroyed on its own.
  const silent = createServer((tcp) => t.after(() => tcp.destroy()));
  await once(silent.listen(silentPort, '127.0.0.1'), 'listening');
  t.after(() => silent.close());
  // Three causes with three messages: start is never called, nothing listens on the port, or
  // something listens and says nothing.
  for (const [url, failure] of [
    [undefined, /ORVEL_SERVICES_URL/],
    [
      `http://127.0.0.1:${await freePort()}`,
      /Could not reach the cloud service at http:.*: connect ECONNREFUSED/,
    ],
    [`http://127.0.0.1:${silentPort}`, /Could not reach the cloud service .*: no answer/],
  ] as const) {
    const cloudServer = new CloudServer(new Device());
    if (url) cloudServer.start(url);
    await assert.rejects(registerOrAuthenticate(cloudServer), failure);
    cloudServer.dispose();
  }
});

test('a device signs nothing that the service has written, and takes no answer of any size', async (t) => {
  const logged = captureConsole(t);
  const service = await startTestService(t);
  // The handlers below read nonce and answer at each call, so assigning a new value changes the
  // next answer without a new handler.
  let nonce: unknown = { purpose: 'orvel-key-succession' };
  let answer: unknown = { token: `a.b.${'c'.repeat(5000)}` };
  const signed: unknown[] = [];
  service.links.answer(anyCall(ICE_SERVERS_CALL.name), () => [{ urls: 'file:///etc/passwd' }]);
  service.links.answer(anyCall(REGISTRATION_NONCE_CALL.name), () => nonce);
  // push returns the new length, which is at least 1, so the expression always goes on to yield
  // the answer.
  service.links.answer(anyCall(REGISTER_CALL.name), (request) => signed.push(request) && answer);
  const cloudServer = await keepToService(t, service);
  await eventually(() => assert.match(logged(), /ICE servers: .* invalid answer/));

  await assert.rejects(registerOrAuthenticate(cloudServer), /invalid answer/);
  // The nonce was an object, and the client gave up on it before it sent a registration, so the
  // service holds nothing signed.
  assert.deepEqual(signed, []);
  // A plain string of 43 characters is accepted as a nonce. The client now goes on to register,
  // and it is the token of 5004 characters that gets refused.
  nonce = 'n'.repeat(43);
  await assert.rejects(registerOrAuthenticate(cloudServer), /invalid answer/);
  // This answer breaks the limit on the message itself, so the connection closes and the call
  // fails with that, not with an invalid answer.
  answer = 'a'.repeat(1_100_000);
  await assert.rejects(registerOrAuthenticate(cloudServer), /connection has been closed/);
  assert.match(logged(), /exceeds the message-size limit/);
});

test('a service that floods is dropped, leaves little in the log, and is dialled again', async (t) => {
  const logged = captureConsole(t);
  const service = await startTestService(t);
  const device = new Device();
  const cloudServer = await keepToService(t, service, device);
  // Kept so that a new connection can be told from the old one by identity.
  const { current } = cloudServer;
  const caller = service.links.find(device)!;
  // Calls still open when the link drops are rejected, so the test waits for all to settle,
  // whatever their outcome.
  await Promise.allSettled(Array.from({ length: 2500 }, () => caller.call(anyCall('junk'), 1)));
  await eventually(() => assert.ok(cloudServer.current && cloudServer.current !== current));
  assert.ok(logged().split('\n').length < 5, logged());
});

test('a service that calls slowly and reads no answer gets no new allowance', async (t) => {
  captureConsole(t);
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  for (const [unreadBytes, staysConnected] of [
    [0, true],
    [5_000_000, false],
  ] as const) {
    const incoming = new EventEmitter();
    const socket = createServiceSocket('id', {
      on: (event, handler) => incoming.on(event, handler as () => void),
      send() {},
      destroy() {},
      getBufferedAmount: () => unreadBytes,
    });
    // One empty message per simulated second. With nothing unread, all 2000 are borne; with
    // 5,000,000 bytes waiting, the same pace ends the connection, so the passing of time alone
    // does not renew the allowance.
    for (let count = 0; count < 2000; count++, now += 1000) incoming.emit('data', new Uint8Array());
    assert.equal(socket.connected, staysConnected);
  }
});

test('the relay joins contacts, but neither a stranger nor someone whom the service slips in', async (t) => {
  captureConsole(t);
  const service = await startTestService(t);
  const ann = await openRelayedDevice(t, service, 'Ann');
  const bob = await openRelayedDevice(t, service, 'Bob');
  // Bob does not know Ann yet. The attempt resolves without a link instead of throwing.
  await ann.relay.connect(bob.known, 'test');
  assert.equal(ann.linkTo(bob), undefined);

  await addContact(bob, ann);
  const ticket = (await ann.cloud.call(RELAY_TICKET_CALL, toDeviceAddress(bob.known)))!;
  assert.ok(await ann.connectionManager.carriedMessages.ask(bob.known, 'relay.join', ticket));
  // The ticket is genuine and Bob has agreed to join, but a device with an identity of its own
  // takes Ann's place at the relay.
  const intruder = new Connection(await openRelaySocket(service.url, ticket), new Device());
  assert.match(
    String(await intruder.doHandshake('x').catch(errorMessage)),
    /Untrusted|reset|closed/,
  );
  // The failed handshake must leave no trace: no device saved, and no user besides Bob and Ann.
  assert.deepEqual(await Devices(bob.personal).list(), []);
  const userIds = (await Users(bob.personal).list()).map(({ userId }) => userId);
  assert.deepEqual(userIds.sort(), [ann.userId, bob.userId].sort());

  await ann.relay.connect(bob.known, 'test');
  assert.equal(ann.linkTo(bob)?.device.userName, 'Bob');
  await eventually(() => assert.equal(bob.linkTo(ann)?.device.userName, 'Ann'));
});

test('a service that answers in place of a device learns no names from whoever calls that', async (t) => {
  captureConsole(t);
  const service = await startTestService(t);
  const ann = await openRelayedDevice(t, service, 'Ann');
  const bob = await openRelayedDevice(t, service, 'Bob');
  await addContact(bob, ann);
  // Has Bob's ids, but is given none of his keys.
  const impostor = new Device(bob.userId, bob.deviceId);
  // Without a replacement the original method still runs, and its calls are counted.
  const record = t.mock.method(impostor, 'handshakeResponse');
  const join = t.mock.fn(async (ticket: unknown) => {
    const socket = await openRelaySocket(service.url, String(ticket));
    return new Connection(socket, impostor, ['relay']).socket.connected;
  });
  const { carriedMessages } = bob.connectionManager;
  carriedMessages.handle('relay.join', join, { isOpenToAcquaintances: true });
  await ann.relay.connect(bob.known, 'test');
  // The 1 shows that the impostor did receive a ticket, so the test is not empty; the 0 shows that
  // it was never brought to answer a handshake.
  assert.deepEqual([join.mock.callCount(), record.mock.callCount()], [1, 0]);
  assert.equal(ann.linkTo(bob), undefined);
});

test('the service waits for a device that needs seconds to come to the relay', async (t) => {
  const service = await startTestService(t);
  const ann = await openRelayedDevice(t, service, 'Ann');
  const bob = await openRelayedDevice(t, service, 'Bob');
  await addContact(bob, ann);
  // Taken before the mock is set, since the replacement would otherwise call itself.
  const { setTimeout } = globalThis;
  const limits: [expire: () => void, ms: number][] = [];
  t.mock.method(globalThis, 'setTimeout', (work: () => void, ms = 0) => {
    if (ms >= 1000) limits.push([work, ms]);
    return setTimeout(work, ms);
  });
  const answers = new EventEmitter();
  // Passes the promise's own resolve function along with the event, so the test decides when Bob
  // answers.
  const join = () => new Promise((answer) => answers.emit('asked', answer));
  bob.connectionManager.carriedMessages.handle('relay.join', join, { isOpenToAcquaintances: true });
  // Must listen before the question is sent, because an event without a listener is lost.
  const asked = once(answers, 'asked');
  const reply = ann.connectionManager.carriedMessages.ask(bob.known, 'relay.join');
  const [answer] = await asked;
  // Runs every recorded limit of up to 8 seconds at once, as if that time had passed. The question
  // must still be open afterwards, or the late answer would not reach Ann.
  for (const [expire, ms] of limits) if (ms <= 8000) expire(); // four round trips
  answer(true);
  assert.equal(await reply, true);
});
