/*
 * Tests the link between a host program and client programs, which the tests start separately and
 * drive by named commands. A host serves its tables before it listens. A client that is given a
 * host connects with that host's port and token and counts as ready once it is connected and
 * settled. Where a test needs input that a client program would not send, it opens a raw
 * Socket.IO, WebSocket or TCP connection instead. What reached a program is read from its list of
 * behaviours, which is compared whole and in order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { type TestContext, test } from 'node:test';
import { io } from 'socket.io-client';
import { WebSocket } from 'ws';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { type Program, startProgram } from '../support/program';
import type { commands as clientCommands } from './client';
import type { commands as hostCommands } from './host';

type Client = Program<typeof clientCommands>;
type Host = Awaited<ReturnType<typeof startHost>>;

const DISCONNECTED = 'socket has been disconnected';

/**
 * A given port lets a second host take the place of a killed one, where a running client will find
 * it, or collide with one that still runs.
 */
async function startHost(t: TestContext, givenPort?: number) {
  const port = givenPort ?? (await freePort());
  const program = await startProgram<typeof hostCommands>('test/loopback/host.ts', {
    env: { FRONTEND_PORT: String(port) },
  });
  t.after(() => program.stop());
  await program.call('serveTables');
  return Object.assign(program, { port, token: await program.call('listen') });
}

/**
 * Without a host the client comes back unconnected, so that a test can subscribe before the first
 * connection.
 */
async function startClient(t: TestContext, host?: Host): Promise<Client> {
  const client = await startProgram<typeof clientCommands>('test/loopback/client.ts', {
    env: { ORVEL_IS_CLIENT: 'true' },
  });
  t.after(() => client.stop());
  if (!host) return client;
  await client.call('connect', host.port, host.token);
  await linkIsUp(client);
  return client;
}

/**
 * Being connected is not taken as enough: settle follows it, as it does in the tests between a
 * change of subscriptions and the emit that depends on it.
 */
async function linkIsUp(client: Client): Promise<void> {
  await eventually(async () => assert.ok((await client.call('state')).isConnected));
  await client.call('settle');
}

const linkIsDown = (client: Client) =>
  eventually(async () => assert.ok(!(await client.call('state')).isConnected));

/**
 * Compares the whole list, so a doubled or unexpected entry fails. It returns at the first match,
 * so an entry that comes later shows only in a later check.
 */
const wasAsked = (program: { call(name: 'behaviours'): Promise<unknown> }, expected: unknown[]) =>
  eventually(async () => assert.deepEqual(await program.call('behaviours'), expected));

test('values and failures cross the link unchanged, on both roads and both ways', async (t) => {
  const host = await startHost(t);
  const client = await startClient(t, host);
  assert.deepEqual(await client.call('valuesChangedOnTheWay', 'table'), []);
  assert.deepEqual(await client.call('valuesChangedOnTheWay', 'contract'), []);
  assert.deepEqual(await client.call('call', 'table', 'fail'), { text: 'it went wrong' });
  // An invalid Date gives this message when it is turned into an ISO string. An answer that cannot
  // be written must fail the call rather than leave it waiting.
  assert.deepEqual(await client.call('call', 'table', 'unwritable'), {
    text: 'Invalid time value',
  });
  assert.deepEqual(await client.call('call', 'contract', 'fail'), { error: 'it went wrong' });
  assert.equal(await host.call('callClient', 'fail'), 'it went wrong');
});

test('only the token opens the door, and only one host gets the port', async (t) => {
  const host = await startHost(t);
  // The letter é takes two bytes in UTF-8, so the third token has 22 characters but 44 bytes. The
  // last case holds the right token, but inside an array.
  for (const auth of [
    {},
    { token: 'x'.repeat(22) },
    { token: 'é'.repeat(22) },
    { token: [host.token] },
  ]) {
    const socket = io(`ws://127.0.0.1:${host.port}`, {
      transports: ['websocket'],
      forceNew: true,
      auth,
    });
    // Socket.IO keeps what is emitted before the connection and sends it only after a successful
    // one. The empty list of behaviours below shows that none of these calls ran.
    socket.emit('tableMethodCall', 'me', 'Notes', 'echo', () => {});
    const refusal = await new Promise<Error>((resolve) => socket.on('connect_error', resolve));
    socket.close();
    assert.equal(refusal.message, 'unauthorized');
  }
  const olderProtocol = new WebSocket(
    `ws://127.0.0.1:${host.port}/socket.io/?EIO=3&transport=websocket`,
  );
  // The promise from once rejects when the socket emits an error first, so this passes only if no
  // message arrives.
  await assert.rejects(once(olderProtocol, 'message'));
  assert.equal(
    (await fetch(`http://127.0.0.1:${host.port}/socket.io/?EIO=4&transport=polling`)).status,
    400,
  );
  assert.deepEqual(await host.call('behaviours'), []);
  await eventually(() =>
    assert.match(host.output, /Unauthorized access attempt on frontend server/),
  );
  assert.ok(!host.output.includes(host.token));
  await assert.rejects(startHost(t, host.port), /Port \d+ is in use by another program/);
});

test('malformed messages run nothing and leave the host standing', async (t) => {
  const host = await startHost(t);
  const socket = io(`ws://127.0.0.1:${host.port}`, {
    transports: ['websocket'],
    auth: { token: host.token },
  });
  t.after(() => socket.close());
  socket.emit('tableMethodCall', 'me', 'Notes', 'unacknowledged', 1);
  // Plain objects inherit 'constructor', and 'error' is special to event emitters, so a careless
  // lookup of a handler by name would trip over either.
  for (const name of ['subscribeEvents', 'constructor', 'error']) socket.emit(name);
  // In turn: text in place of a list, a number in place of an event name, and a regular expression
  // whose pattern, a lone bracket, cannot be compiled.
  for (const [name, ...args] of [
    ['subscribePrefixes', 'no list'],
    ['subscribeEvents', [7]],
    ['tableMethodCall', 'me', 'Notes', 'undecodable', '__REGEXP /(/'],
  ] as const) {
    assert.equal((await socket.emitWithAck(name, ...args)).errorType, 'RPC_ERROR', name);
  }
  socket.emit('contractCall', 'needs no answer');
  await wasAsked(host, ['needs no answer']); // or the broken packet could close the socket first
  // A client that does not say that it takes attachments gets none.
  const plainBytes = [`__UINT8ARRAY ${'AQID'.repeat(2000)}`];
  const echo = await socket.emitWithAck('tableMethodCall', 'me', 'Notes', 'echo', plainBytes);
  assert.deepEqual(echo, plainBytes);
  // Writes below Socket.IO, straight to its engine, so the host receives a packet that it cannot
  // parse. It drops this connection, and the new client then shows that it still serves others.
  socket.io.engine.write('2{ not a packet');
  await new Promise((resolve) => socket.once('disconnect', resolve));
  const client = await startClient(t, host);
  assert.equal(await client.call('call', 'table', 'echo', 1), 1);
  // Neither 'unacknowledged' nor 'undecodable' is listed, so those calls never ran. The two echoes
  // are the raw socket's and the new client's.
  assert.deepEqual(await host.call('behaviours'), ['needs no answer', 'echo', 'echo']);
});

test('each client hears what it subscribed to, until its own last unsubscribe', async (t) => {
  const host = await startHost(t);
  // The early client subscribes before it has ever connected, so its subscriptions must be sent
  // once the link comes up. The late one subscribes over a live link.
  const [early, late] = await Promise.all([startClient(t), startClient(t, host)]);
  await early.call('subscribe', 'saved');
  await early.call('subscribePrefix', 'Notes_');
  await early.call('connect', host.port, host.token);
  await linkIsUp(early);
  // Two subscriptions less one leave one, so 'for both' still arrives. The second unsubscribe
  // below brings the count to zero and must not touch the early client's subscription.
  await late.call('subscribe', 'saved');
  await late.call('subscribe', 'saved');
  await late.call('unsubscribe', 'saved');
  await late.call('settle');
  await host.call('emit', 'saved', 'for both');
  await wasAsked(late, ['for both']);
  await late.call('unsubscribe', 'saved');
  await late.call('settle');
  await host.call('emit', 'saved', 'by name');
  await host.call('emit', 'Notes_1', 'by prefix');
  await wasAsked(early, ['for both', 'by name', 'by prefix']);
  await wasAsked(late, ['for both']);
});

test('reconnections double nothing, and a call made meanwhile waits', async (t) => {
  const host = await startHost(t);
  const client = await startClient(t, host);
  await client.call('subscribe', 'saved');
  for (let round = 0; round < 3; round++) {
    await client.call('settle');
    await host.call('stopListening');
    await linkIsDown(client);
    assert.equal(await host.call('emit', 'saved', 'to nobody'), false);
    // Not awaited, since it can only finish once the host listens again. The state call after it
    // gives the command time to reach the client while the link is still down.
    const held = client.call('call', 'table', 'echo', round);
    await client.call('state');
    await host.call('listen');
    assert.equal(await held, round);
  }
  assert.equal(await host.call('emit', 'saved', 'once'), true);
  await wasAsked(client, ['once']);
  // After three reconnections there is still one transport on the client and one router on the
  // host, not four.
  assert.equal((await client.call('state')).transportCount, 1);
  assert.equal(await host.call('routerCount'), 1);

  // Without a client, only an event that is still being forwarded answers false.
  await client.call('unsubscribe', 'saved');
  await client.call('settle');
  await host.call('stopListening');
  assert.equal(await host.call('emit', 'saved', 'unwanted'), true);
});

test('calls in flight fail when the host dies, and subscriptions live on in the next host', async (t) => {
  const first = await startHost(t);
  const client = await startClient(t, first);
  await client.call('subscribe', 'saved');
  await client.call('subscribePrefix', 'Notes_');
  const inFlight = [client.call('call', 'table', 'hang'), client.call('call', 'contract', 'hang')];
  // Both calls must have reached the host before it is killed. One that was still waiting in the
  // client would be held for the next host instead of failing.
  await wasAsked(first, ['hang', 'hang']);
  await first.stop('SIGKILL');
  assert.deepEqual(await Promise.all(inFlight), [{ text: DISCONNECTED }, { error: DISCONNECTED }]);

  const second = await startHost(t, first.port);
  // The client finds the new host on the old port by itself, but its old token is refused until
  // setToken gives it the new one.
  await eventually(async () =>
    assert.ok((await client.call('state')).connectErrors.includes('unauthorized')),
  );
  await client.call('setToken', second.token);
  await linkIsUp(client);
  await second.call('emit', 'saved', 'by name');
  await second.call('emit', 'Notes_1', 'by prefix');
  await wasAsked(client, ['by name', 'by prefix']);
  // The two hanging calls were not sent again to the second host.
  assert.deepEqual(await second.call('behaviours'), []);

  await second.stop('SIGKILL');
  await linkIsDown(client);
  // With no host left this call is merely held, so dispose has to end it, with the same message as
  // a lost link.
  const held = client.call('call', 'table', 'echo');
  await client.call('dispose');
  assert.deepEqual(await held, { text: DISCONNECTED });
});

test('a host that is too busy to be heard of for a minute still answers', async (t) => {
  const { port, token } = await startHost(t);
  // The timers are mocked before the socket exists, so that its heartbeat timeout falls under the
  // fake clock. Only this process is affected; the host keeps real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const socket = io(`ws://127.0.0.1:${port}`, { transports: ['websocket'], auth: { token } });
  t.after(() => socket.close());
  await new Promise<void>((resolve) => socket.once('connect', resolve));
  const answer = socket.emitWithAck('tableMethodCall', 'me', 'Notes', 'echo', 'here');
  // Runs in the same turn as the emit, so the minute passes before any answer can be read.
  t.mock.timers.tick(60_000);
  assert.equal(await answer, 'here');
});

test("the host's calls end when their last recipient goes", async (t) => {
  const host = await startHost(t);
  const client = await startClient(t, host);
  await client.call('subscribe', 'saved');
  await client.call('settle');
  assert.equal(await host.call('emit', 'saved', 'fail'), false);
  const inFlight = [host.call('emit', 'saved', 'hang'), host.call('callClient', 'hang')];
  await wasAsked(client, ['fail', 'hang', 'hang']);
  await client.stop('SIGKILL');
  // An emit turns the lost client into false, while the direct call gives the reason as text.
  assert.deepEqual(await Promise.all(inFlight), [false, DISCONNECTED]);
  assert.equal(await host.call('routerCount'), 0);
});

test('a page that keeps trying without the token does not fill the log', async (t) => {
  const host = await startHost(t);
  const socket = new WebSocket(`ws://127.0.0.1:${host.port}/socket.io/?EIO=4&transport=websocket`);
  t.after(() => socket.terminate());
  await once(socket, 'message');
  for (let tries = 0; tries < 200; tries++) {
    // This text is a Socket.IO connect packet without a token. The same socket sends it 200 times
    // and waits for each answer.
    socket.send('40');
    await once(socket, 'message');
  }
  await eventually(() => assert.match(host.output, /Unauthorized/));
  // Splitting gives one part more than there are matches, so at most 18 mentions are allowed for
  // 200 tries.
  assert.ok(host.output.split('Unauthorized').length < 20);
});

test('a connection without the token is cut before it has sent much', async (t) => {
  const host = await startHost(t);
  const socket = new WebSocket(`ws://127.0.0.1:${host.port}/socket.io/?EIO=4&transport=websocket`);
  t.after(() => socket.terminate());
  // The listener stays after the first message, because an error event without one would throw
  // when the connection is cut.
  await once(
    socket.on('error', () => {}),
    'message',
  );
  socket.send(`40{"token":"${'x'.repeat(1_000_000)}"}`);
  // Waits for whichever comes first. A message, such as a refusal, would leave the socket open and
  // fail the next check; the missing log entry shows that the token was not even judged.
  await new Promise((resolve) => socket.once('close', resolve).once('message', resolve));
  assert.equal(socket.readyState, WebSocket.CLOSED);
  assert.doesNotMatch(host.output, /Unauthorized/);
});

test('connections without the token make way for others, and never for a client', async (t) => {
  const host = await startHost(t);
  const client = await startClient(t, host);
  let cutCount = 0;
  for (let count = 0; count < 1100; count++) {
    const stranger = connect(host.port, '127.0.0.1').once('close', () => cutCount++);
    t.after(() => stranger.destroy());
    await once(stranger, 'connect');
  }
  // With 1100 opened and at least 100 cut, no more than 1000 of these connections are left. The
  // client that was there before must not be among the cut ones, and a new one must still get in.
  await eventually(() => assert.ok(cutCount >= 100));
  assert.equal((await client.call('state')).isConnected, true);
  await startClient(t, host);
});
