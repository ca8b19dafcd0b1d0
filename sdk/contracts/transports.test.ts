/*
 * Runs one set of expectations against both kinds of transport, in one process and over a
 * connection, so that callers can treat them alike. A request has a single handler and returns its
 * answer; a notification reaches every listener and returns nothing. Further tests cover the limit
 * of one request handler for a connection and the conversion of failures into errors.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from './channels';
import {
  type ContractConnection,
  connectionContractTransport,
  inProcessTransportPair,
} from './transports';
import type { IContractTransport } from './types';

/** Hears its own calls, and fails them the way a device connection does. */
function echoingConnection(): ContractConnection {
  const handlersByChannel = new Map<string, (...args: unknown[]) => Promise<unknown>>();
  return {
    on(channel, handler) {
      // Transports made over the same connection must share one dispatcher for each channel; a
      // second registration fails the test here.
      assert.ok(!handlersByChannel.has(channel), 'one dispatcher for each channel');
      handlersByChannel.set(channel, handler);
    },
    // Without a handler the optional chain ends early and the call resolves to undefined. A
    // failure arrives as a plain object, not an Error, which the transport has to convert.
    emit: async (channel, ...args) =>
      handlersByChannel
        .get(channel)?.(...args)
        .catch((error) => Promise.reject({ error: error.message, errorType: 'RPC_ERROR' })),
  };
}

const pairs: Record<string, () => IContractTransport[]> = {
  'in one process': inProcessTransportPair,
  'over a connection': () => {
    // Both transports need this same connection, or calls from one would never reach the other.
    const connection = echoingConnection();
    return [connectionContractTransport(connection), connectionContractTransport(connection)];
  },
};

for (const [name, createPair] of Object.entries(pairs)) {
  test(`${name}, one handler answers requests and all hear notifications`, async () => {
    const [near, far] = createPair();
    assert.ok(near && far);
    const stop = far.on(CONTRACT_REQUEST_CHANNEL, (value) => `${value}!`);
    assert.throws(() => far.on(CONTRACT_REQUEST_CHANNEL, () => {}), /already has a handler/);
    assert.equal(await near.emit(CONTRACT_REQUEST_CHANNEL, 'hi'), 'hi!');
    stop();
    // With the handler gone, a request resolves to undefined instead of failing.
    assert.equal(await near.emit(CONTRACT_REQUEST_CHANNEL, 'hi'), undefined);

    const heard: unknown[] = [];
    const hear = (value: unknown) => heard.push(value);
    // The failing listener is registered first, to show that the later ones still hear the value
    // although the sender's call rejects.
    const stopFailing = far.on(CONTRACT_NOTIFY_CHANNEL, () => assert.fail('broken'));
    const stopFirst = far.on(CONTRACT_NOTIFY_CHANNEL, hear);
    far.on(CONTRACT_NOTIFY_CHANNEL, hear);
    await assert.rejects(near.emit(CONTRACT_NOTIFY_CHANNEL, 1), { message: 'broken' });
    stopFailing();
    assert.equal(await near.emit(CONTRACT_NOTIFY_CHANNEL, 2), undefined);
    stopFirst();
    // Stopping twice must remove only its own registration. The same function is registered twice,
    // so 1 and 2 are each heard twice, and 3 once through the registration that remains.
    stopFirst();
    await near.emit(CONTRACT_NOTIFY_CHANNEL, 3);
    assert.deepEqual(heard, [1, 1, 2, 2, 3]);
  });
}

test('a connection has one request handler, however many transports are made over it', () => {
  const connection = echoingConnection();
  // Makes a new transport at each call, so the second failure shows that the limit belongs to the
  // connection.
  const listen = () =>
    connectionContractTransport(connection).on(CONTRACT_REQUEST_CHANNEL, () => {});
  listen();
  assert.throws(listen, /use one connection-wide provider router/);
});

test('whatever a connection fails with becomes an error', async () => {
  // A string becomes the message itself, an object whose error is not a string is written out as
  // JSON, and an Error keeps its message.
  const cases: [unknown, string][] = [
    ['closed', 'closed'],
    [{ error: 7 }, '{"error":7}'],
    [new Error('own'), 'own'],
  ];
  for (const [failure, message] of cases) {
    const transport = connectionContractTransport({ emit: () => Promise.reject(failure), on() {} });
    await assert.rejects(transport.emit('any'), { name: 'Error', message });
  }
});
