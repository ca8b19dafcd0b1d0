/*
 * Starts the real service, once as a separate program and otherwise inside the test, and talks to
 * it as devices, browsers and strangers would. Some tests use the project's own connections;
 * others write raw HTTP, WebSocket or Socket.IO packets, to send what a well-behaved client would
 * not. They cover start and settings, TLS, the package feed, registration, signals between
 * devices, and the limits that keep one caller from using up the service. Much of what is checked
 * happens some time after its cause, so those checks are repeated until they hold.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  copyFileSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { get as httpGet, type RequestOptions, type ServerResponse } from 'node:http';
import { get as httpsGet } from 'node:https';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { importJWK, jwtVerify } from 'jose';
import { io } from 'socket.io-client';
import { WebSocket } from 'ws';
import { z } from 'zod';
import { registerOrAuthenticate } from '../orvel-device/cloud-client/registration';
import { CloudConnection } from '../orvel-device/net/cloud-connection';
import { openSocketIO, openWebSocket } from '../orvel-device/net/web-socket';
import { Connection } from '../sdk/device-links/connection';
import { Device } from '../sdk/device-links/device';
import { wrapSocketIOAsBinaryPeer } from '../sdk/device-links/wire/socket-io-transport';
import { toDeviceAddress } from '../sdk/services/addresses';
import {
  DELIVER_SIGNAL_CALL,
  ICE_SERVERS_CALL,
  LATEST_VERSION_CALL,
  nothingSchema,
  OWN_DEVICES_CALL,
  REGISTER_CALL,
  REGISTRATION_NONCE_CALL,
  registrationStatement,
  SEND_SIGNAL_CALL,
} from '../sdk/services/calls';
import { ACKNOWLEDGE_MAIL_CALL } from '../sdk/services/mail';
import { defineServiceCall } from '../sdk/services/service-call';
import { createServiceSocket } from '../sdk/services/service-socket';
import { errorMessage } from '../sdk/util/errors';
import { newid } from '../sdk/util/ids';
import { makeCertificate } from '../test/support/certificate';
import {
  connectToService,
  keepToService,
  serviceEnvironment,
  startTestService,
  untilConnected,
} from '../test/support/cloud-service';
import { captureConsole } from '../test/support/console';
import { eventually } from '../test/support/eventually';
import { startProgram } from '../test/support/program';
import { toNetwork } from './caller-address';
import { startService } from './service';

/** The path goes out as written, which `fetch` would not let it. */
async function request(port: number, path: string, options: RequestOptions & { ca?: string } = {}) {
  // Giving a certificate authority selects HTTPS. A failed connection rejects here, because
  // waiting for one event also listens for an error, and that lets a caller try again until the
  // service is up.
  const sent = (options.ca ? httpsGet : httpGet)({ host: '127.0.0.1', port, path, ...options });
  const [response] = await once(sent, 'response');
  return { status: response.statusCode, body: await text(response) };
}

test('the program makes its keys once, answers, and ends on a signal', async () => {
  const env = await serviceEnvironment();
  const keysFile = join(env.ORVEL_SERVICES_DIR, 'keys.json');
  const databaseFile = join(env.ORVEL_SERVICES_DIR, 'services.sqlite');
  const keys: string[] = [];
  // With a folder that others may enter, the files have to be protected by their own modes, which
  // are checked below.
  chmodSync(env.ORVEL_SERVICES_DIR, 0o755); // as where an administrator has made it
  // Both starts use the same folder, so the second must find the keys of the first.
  for (const _ of ['first start', 'second start']) {
    const program = await startProgram('orvel-services/main.ts', { env });
    const ping = await eventually(() => request(Number(env.ORVEL_SERVICES_PORT), '/ping'));
    assert.equal(ping.status, 200);
    await eventually(() => assert.match(program.output, /listen on port/));
    assert.equal(await program.stop(), 0);
    keys.push(readFileSync(keysFile, 'utf8'));
  }
  assert.equal(keys[0], keys[1]);
  // The mask leaves only the permission bits, without those for the type of file.
  for (const file of [keysFile, databaseFile]) assert.equal(statSync(file).mode & 0o777, 0o600);

  // Cuts off the end of the JSON. The file stays damaged for all three cases, so the two refusals
  // about settings also show that settings are checked before the keys are read.
  writeFileSync(keysFile, keys[0]!.slice(0, -5));
  for (const [change, refusal] of [
    [{}, /keys\.json is damaged$/],
    [{ ORVEL_LATEST_APP_VERSION: '1.2', TURN_URL: 'x' }, /: ORVEL_LATEST_APP_VERSION, TURN_URL$/],
    [{ ORVEL_SERVICES_TLS_KEY: 'key.pem' }, /go together/],
  ] as const) {
    await assert.rejects(startService({ ...env, ...change }), refusal);
  }
});

test('with a key and a certificate it speaks TLS, and takes renewed ones while it runs', async (t) => {
  // Only intervals are mocked, so that an hour can pass at will while the network runs in real
  // time.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { keyPath, certificatePath } = makeCertificate('subjectAltName=IP:127.0.0.1');
  const { settings } = await startTestService(t, {
    ORVEL_SERVICES_TLS_KEY: keyPath,
    ORVEL_SERVICES_TLS_CERT: certificatePath,
  });
  // Read before the files are replaced, because the old certificate is still needed to check that
  // the service goes on using it.
  const ca = readFileSync(certificatePath, 'utf8');
  assert.equal((await request(settings.port, '/ping', { ca })).status, 200);
  // Stays open through the renewal, to show at the end that taking a new certificate cuts nobody
  // off.
  const socket = io(`https://127.0.0.1:${settings.port}`, { transports: ['websocket'], ca });
  t.after(() => socket.disconnect());
  await eventually(() => assert.ok(socket.connected));

  const renewed = makeCertificate('subjectAltName=IP:127.0.0.1');
  const renewedCa = readFileSync(renewed.certificatePath, 'utf8');
  // Replaces the key alone. The pair on disk does not match now, as can happen when the service
  // looks in the middle of a renewal; it must log that and keep the old pair.
  copyFileSync(renewed.keyPath, keyPath);
  const output = captureConsole(t);
  t.mock.timers.tick(60 * 60_000); // between the two files
  assert.match(output(), /mismatch/);
  assert.equal((await request(settings.port, '/ping', { ca })).status, 200);
  copyFileSync(renewed.certificatePath, certificatePath);
  t.mock.timers.tick(60 * 60_000);
  // The client now accepts only the renewed certificate, so an answer proves that the new pair is
  // in use.
  assert.equal((await request(settings.port, '/ping', { ca: renewedCa })).status, 200);
  assert.ok(socket.connected);
});

test('the feed serves the files of its folder and no others', async (t) => {
  const { settings } = await startTestService(t);
  const { port, feedFolder, folder } = settings;
  mkdirSync(join(feedFolder, 'core'), { recursive: true });
  writeFileSync(join(feedFolder, 'core', 'latest stable.json'), '{"v":1}');
  writeFileSync(join(feedFolder, '.hidden'), 'secret');
  // The link lies inside the feed folder but points out of it, so checking the path's text alone
  // would not catch it.
  symlinkSync(join(folder, 'keys.json'), join(feedFolder, 'link.json'));
  // The escaped space must be decoded and the query ignored for the file to be found.
  assert.deepEqual(await request(port, '/packages/core/latest%20stable.json?t=1'), {
    status: 200,
    body: '{"v":1}',
  });
  const escapes = ['../keys.json', '%2e%2e%2fkeys.json', 'core/..%5c../keys.json', 'link.json'];
  // Besides the ways out of the folder, these are a hidden file, the folder itself, a subfolder, a
  // missing file, a broken escape and a zero byte. All get the same 404, so the answer does not
  // tell them apart.
  for (const path of [...escapes, '.hidden', '', 'core', 'missing', '%', 'a%00b']) {
    assert.equal((await request(port, `/packages/${path}`)).status, 404, path);
  }
  assert.equal((await request(port, '/keys.json')).status, 404);
  assert.equal((await request(port, '/ping', { method: 'POST' })).status, 405);
});

test('requests that wait behind an unread answer begin only in their turn', async (t) => {
  const { settings, web } = await startTestService(t);
  const begun: ServerResponse[] = [];
  web.get('/slow', (response) => begun.push(response));
  let requestCount = 0;
  // Counts what Node has parsed, as opposed to what the route has begun, which is the difference
  // this test is about.
  web.server.on('request', () => requestCount++);
  const tcp = connect(settings.port, '127.0.0.1');
  t.after(() => tcp.destroy());
  // Twenty requests go out at once on one connection, and HTTP requires their answers in the same
  // order. If all began at once, nineteen would hold their work while they wait for the first.
  tcp.write('GET /slow HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(20));
  await eventually(() => assert.equal(requestCount, 20));
  assert.equal(begun.length, 1);
  begun[0]!.end();
  // Ending one answer lets exactly one more begin, not all that are left.
  await eventually(() => assert.equal(begun.length, 2));
});

test('a verified device is told the newest version and ICE servers, and nobody else is', async (t) => {
  const service = await startTestService(t, {
    ORVEL_LATEST_APP_VERSION: '1.2.3',
    STUN_URL: 'stun:a.invalid:3478',
    TURN_URL: 'turn:a.invalid:3478, turns:a.invalid:5349',
    TURN_SECRET: 'shared',
  });
  const cloud = await connectToService(t, service);
  assert.deepEqual(await cloud.connection.emit('getLatestAppVersion'), { version: '1.2.3' });
  const [stun, turn] = await cloud.call(ICE_SERVERS_CALL, undefined);
  const username = turn?.username ?? '';
  assert.deepEqual(stun, { urls: ['stun:a.invalid:3478'] });
  // The two addresses were set as one text with a comma and a space. The credential is the
  // HMAC-SHA1 of the username under the shared secret, which a TURN server can work out for itself
  // without asking this service.
  assert.deepEqual(turn, {
    urls: ['turn:a.invalid:3478', 'turns:a.invalid:5349'],
    username,
    credential: createHmac('sha1', 'shared').update(username).digest('base64'),
  });
  // The username starts with the time it ends, in seconds, hence the factor of 1000: 1700000000
  // stands for 1700000000000 milliseconds. It must be good for more than two hours.
  assert.ok(Number(username.split(':')[0]) * 1000 > Date.now() + 2 * 3_600_000);

  // Opens a socket but skips the handshake, so the service does not know who is asking.
  const unverified = new Connection(await openWebSocket(service.url, 60_000), new Device());
  const refusal = await unverified.emit(ICE_SERVERS_CALL.name).catch(errorMessage);
  assert.match(String(refusal), /Finish the handshake/);

  // Without these settings the list is empty, but asking for the version is an error.
  const plain = await connectToService(t, await startTestService(t));
  assert.deepEqual(await plain.call(ICE_SERVERS_CALL, undefined), []);
  await assert.rejects(plain.call(LATEST_VERSION_CALL, undefined), /announces no version/);
});

test('the first key binds a user id, by a statement made for this service and request', async (t) => {
  const service = await startTestService(t, { ORVEL_SERVICES_MAX_ACCOUNTS: '1' });
  const ann = new Device();
  const cloud = await connectToService(t, service, ann);
  // Each statement has one thing wrong: the service's address, the nonce, or the key that signed
  // it.
  for (const sign of [
    (nonce: string) => ann.signObjectWithSecretKey(registrationStatement(ann, 'https://x', nonce)),
    () => ann.signObjectWithSecretKey(registrationStatement(ann, service.url, 'stale')),
    (nonce: string) =>
      new Device().signObjectWithSecretKey(registrationStatement(ann, service.url, nonce)),
  ]) {
    // Every attempt gets its own nonce, so none fails merely because an earlier one used it up.
    const signed = sign(await cloud.call(REGISTRATION_NONCE_CALL, undefined));
    await assert.rejects(cloud.call(REGISTER_CALL, signed), /not signed for this request/);
  }
  assert.equal(service.registry.keyOf(ann.userId), undefined);

  const token = await registerOrAuthenticate(await keepToService(t, service, ann));
  // The token is signed with the service's own device key, so anyone who knows that public key can
  // check it without asking the service.
  const key = await importJWK({ kty: 'OKP', crv: 'Ed25519', x: service.device.publicKey }, 'EdDSA');
  await jwtVerify(token, key, { issuer: service.url, subject: ann.userId });

  await service.dispose();
  // The same environment means the same database. The one account allowed is already counted when
  // the service starts again.
  const again = await startTestService(t, service.environment);
  const register = async (device: Device) =>
    registerOrAuthenticate(await keepToService(t, again, device));
  // A known user id with other keys is refused for its key, and a new user for the number of
  // accounts. A further device with the known key needs no new record, so the full service still
  // admits it.
  await assert.rejects(register(new Device(ann.userId)), /registered .* under another key/);
  await assert.rejects(register(new Device()), /no more accounts/);
  await register(new Device(ann.userId, newid(), ann.keys));
});

test("a listener that passes a device's link on to the service does not get its signals", async (t) => {
  const service = await startTestService(t);
  const device = new Device();
  await connectToService(t, service, device);
  // The link that was there first. It is compared by identity at the end, since finding some link
  // for the device would prove nothing.
  const own = service.links.find(device);
  const forwarder = createServer((socket) => {
    const onward = connect(service.settings.port, '127.0.0.1');
    // Copies the bytes both ways unchanged, so the service sees a real handshake by the device,
    // only made for the forwarder's address.
    pipeline(socket, onward, socket, () => {});
  });
  await once(forwarder.listen(0, '127.0.0.1'), 'listening');
  t.after(() => forwarder.close());
  const { port } = Object(forwarder.address());
  const passedOn = await CloudConnection.open(`http://127.0.0.1:${port}`, device);
  t.after(() => passedOn.dispose());
  await passedOn.call(LATEST_VERSION_CALL, undefined).catch(() => {}); // by now it is enrolled
  // The first part makes sure there was a link at all; otherwise two missing links would compare
  // as equal.
  assert.ok(own && service.links.find(device) === own);
});

test('a signal reaches only the holder of the key, and a flood does not cut that device off', async (t) => {
  const service = await startTestService(t);
  const [ann, bob] = [new Device(), new Device()];
  const box = ann.boxDataForDevice('question', bob);
  const reply = bob.boxDataForDevice('answer', ann);
  const sender = await connectToService(t, service, ann);
  const send = (sent = box) =>
    sender.call(SEND_SIGNAL_CALL, { to: toDeviceAddress(bob), box: sent });
  // Has the same user id and device id as the recipient but keys of its own. It is connected and
  // would answer, yet the signal must not be delivered to it.
  const squatter = new Device(bob.userId, bob.deviceId);
  (await connectToService(t, service, squatter)).answer(DELIVER_SIGNAL_CALL, () => box);
  assert.ok(!(await send()));

  const recipient = await connectToService(t, service, bob);
  recipient.answer(DELIVER_SIGNAL_CALL, () => reply);
  assert.deepEqual(await send(), reply);
  // One character more than 16,384.
  await assert.rejects(send({ ...box, contents: 'a'.repeat(16_385) }), /too large/);
  // All are sent at once and settled, so that the refused ones can be counted. The recipient must
  // keep its link, because the flood is the sender's doing.
  const flood = await Promise.allSettled(Array.from({ length: 300 }, () => send()));
  assert.equal(flood.filter(({ status }) => status === 'fulfilled').length, 119);
  assert.ok(recipient.connection.verified);
});

test("only the holder of a user's key is told of the user's other devices, and only until it is replaced", async (t) => {
  const service = await startTestService(t);
  const desktop = new Device();
  const { userId, keys } = desktop;
  // The laptop shares the desktop's keys. The squatter shares only the user id.
  const [laptop, squatter] = [new Device(userId, newid(), keys), new Device(userId)];
  await connectToService(t, service, desktop);
  const askAs = async (device: Device) =>
    (await connectToService(t, service, device)).call(OWN_DEVICES_CALL, undefined);
  // The list leaves out the device that asks.
  assert.deepEqual(await askAs(laptop), [desktop.deviceId]);
  assert.deepEqual(await askAs(squatter), []);
  // No key was registered for this user id until now, so the squatter's becomes the first. From
  // then on the laptop's key is no longer the registered one, and it is told of no devices.
  service.registry.register(squatter, []);
  assert.deepEqual(await askAs(laptop), []);
});

test('a stranger is bounded in sockets, frames and unpacked bytes', async (t) => {
  captureConsole(t);
  const service = await startTestService(t, { ORVEL_SERVICES_MAX_SOCKETS_PER_ADDRESS: '3' });
  const [flooder, honest] = [
    await connectToService(t, service),
    await connectToService(t, service),
  ];
  // The third and last socket that this address may have.
  const bomber = new Connection(await openWebSocket(service.url, 60_000), new Device());
  await bomber.doHandshake(service.url);
  // A fourth connection has to be closed by the service. It is read from, because a socket with
  // unread data might not report its close.
  await once(connect(service.settings.port, '127.0.0.1').resume(), 'close');

  // Five million equal letters pack into very little, so a limit on the packed size alone would
  // let them through.
  await assert.rejects(bomber.emit(ICE_SERVERS_CALL.name, 'a'.repeat(5_000_000)), /been closed/);
  // Frames that get no answer, so that it is the service who hangs up.
  const { socket } = flooder.connection;
  // Single bytes are far too small for a limit on size, so it is the number of frames that must
  // end this link.
  for (let count = 0; count < 2500; count++) await socket.sendRawBytes('x', new Uint8Array(1));
  await eventually(() => assert.equal(socket.connected, false));

  await honest.call(ICE_SERVERS_CALL, undefined);
  // The two links that were cut off must give back their places. That can take a moment, so the
  // attempt is repeated.
  await eventually(() => connectToService(t, service));
});

test('a device that asks and never reads is hung up on', async (t) => {
  const service = await startTestService(t);
  const largeCall = defineServiceCall('large', nothingSchema, z.string());
  let answerCount = 0;
  // Each answer has 300,000 characters, so unread ones soon add up in the service's memory.
  service.links.answer(largeCall, () => `${answerCount++}`.padEnd(300_000));
  const device = new Device();
  const socket = await openSocketIO(service.url, { timeoutMs: 60_000 }, (opened) => opened);
  t.after(() => socket.disconnect());
  const peerSocket = createServiceSocket(socket.id!, wrapSocketIOAsBinaryPeer(socket));
  await new Connection(peerSocket, device).doHandshake(service.url);
  await untilConnected(service, device);

  // Stops reading on the socket underneath, while the connection itself stays open.
  Object(socket.io.engine.transport).ws.pause();
  // One at a time: calls that arrive together are all run before the first answer is sent.
  for (let count = 1; count <= 200 && service.links.find(device); count++) {
    // Not awaited, since the answer will never be read. The next line waits until the service has
    // made it, or has dropped the link.
    peerSocket.emit(largeCall.name, [], () => {});
    await eventually(() => assert.ok(answerCount === count || !service.links.find(device)));
  }
  // Fewer than 100 answers means less than 30 million characters made for a device that reads none
  // of them. If the service never hung up, the loop would end at 200 and fail here.
  assert.ok(answerCount < 100, `${answerCount} answers were made`);
});

test('a long list is refused unread, and a message of countless values ends the link', async (t) => {
  captureConsole(t);
  // With a look at each entry there would be an issue for each of the 60,000 values.
  const { error } = ACKNOWLEDGE_MAIL_CALL.request.safeParse(Array(60_000).fill(null));
  assert.ok(error && error.issues.length < 100);

  const service = await startTestService(t);
  // The second message has only 400 entries in each list, but 160,000 values in all, so limiting
  // the length of single lists would not stop it.
  for (const values of [Array(100_000).fill(null), Array(400).fill(Array(400).fill(null))]) {
    const { connection } = await connectToService(t, service);
    await assert.rejects(connection.emit(ACKNOWLEDGE_MAIL_CALL.name, values), /been closed/);
  }
});

test('what the libraries hold by themselves ends with the stranger who caused it', async (t) => {
  const { settings, web } = await startTestService(t);
  const countConnections = promisify(web.server.getConnections.bind(web.server));

  // Asks to upgrade on a path that no one serves. Node hands such a socket over to whoever listens
  // for upgrades and no longer times it out or closes it by itself.
  const upgrade = connect(settings.port, '127.0.0.1').resume();
  upgrade.write(
    'GET /none HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n',
  );
  await once(web.server, 'upgrade');
  upgrade.end('never read');
  // The count falls to zero only if the service itself lets go of the socket.
  await eventually(async () => assert.equal(await countConnections(), 0));

  // Speaks the protocol by hand, without the Socket.IO client, which would not send such packets.
  // The first message means that the transport is open, but nothing has been joined yet.
  const open = async () => {
    const address = `ws://127.0.0.1:${settings.port}/socket.io/?EIO=4&transport=websocket`;
    const socket = new WebSocket(address).on('error', () => {});
    t.after(() => socket.terminate());
    await once(socket, 'message');
    return socket;
  };
  const ballast = JSON.stringify(Array(1000).fill({}));
  // The first packet joins with a large payload. The second announces one binary attachment and
  // the third nine, and none of them is ever sent, so the server's parser would hold the packet
  // and wait.
  for (const packet of [`40{"a":${ballast}}`, `451-["_bin",${ballast}]`, '459-["_bin"]']) {
    const socket = await open();
    socket.send(packet);
    const [code] = await once(socket, 'close');
    // The code 1006 means that the socket ended without a closing frame, which tells a cut from an
    // orderly close.
    assert.equal(code, 1006, 'cut off, and not just timed out');
  }

  const asker = await open();
  // The first packet joins the main namespace and the second asks for another one.
  for (const packet of ['40', '40/none,']) asker.send(packet);
  assert.equal((await once(asker, 'close'))[0], 1006, 'a second request to join');
});

test('behind a proxy, limits count against the address that the proxy saw', async (t) => {
  const { url } = await startTestService(t, {
    ORVEL_SERVICES_BEHIND_PROXY: 'true',
    ORVEL_SERVICES_MAX_SOCKETS_PER_ADDRESS: '1',
  });
  const isAdmitted = (forwarded: string) =>
    new Promise((resolve) => {
      const extraHeaders = { 'x-forwarded-for': forwarded };
      // Every attempt needs a connection of its own, and a refused one must not try again by
      // itself.
      const options = { transports: ['websocket'], forceNew: true, reconnection: false };
      const socket = io(url, { ...options, extraHeaders });
      socket.on('connect', () => resolve(true));
      // A refusal can show up as any of these events, depending on how far the connection got. The
      // first one to arrive settles the promise.
      socket.on('connect_error', () => resolve(false)).on('disconnect', () => resolve(false));
      socket.io.on('close', () => resolve(false));
    });
  for (const [forwarded, expected] of [
    ['192.0.2.1', true],
    ['198.51.100.7, 192.0.2.1', false],
    ['192.0.2.2', true],
    ['2001:db8::1', true],
    ['2001:db8:0:0:1:2:3:4', false],
  ] as const) {
    assert.equal(await isAdmitted(forwarded), expected, forwarded);
  }
  // An IPv4 address written in its IPv6 form must count as the same caller.
  assert.equal(toNetwork('::ffff:192.0.2.1'), '192.0.2.1');
});
