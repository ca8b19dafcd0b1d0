/*
 * Checks that large answers are made one at a time, and when the next may follow. A connected
 * client and server share a wire on which the tests play the reading device: they set how much is
 * buffered and fire its drain event. Counters and the order of arrival show what was made or sent
 * before the wire or the clock allowed more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextTurn } from '../../sdk/util/timers';
import { eventually } from '../../test/support/eventually';
import { connectionPair } from '../../test/support/links';
import { holdSteadyClock } from '../../test/support/process-clock';
import { answerInTurn } from './answer-in-turn';

for (const size of [100_000, 1024 * 1024]) {
  test(`answers of ${size} bytes are not piled up for a device that does not read`, async () => {
    const { client, server, serverWire, address } = connectionPair();
    await client.doHandshake(address);
    let madeCount = 0;
    answerInTurn(server, 'chunk', async () => {
      // Only the first answer leaves the wire full. The later ones report it empty, so the single
      // drain below lets all 30 through.
      serverWire.bufferedAmount = ++madeCount === 1 ? Number.MAX_SAFE_INTEGER : 0;
      return new Uint8Array(size);
    });
    // This must not be awaited yet: the answers can't all arrive before the drain further down.
    const answers = Promise.all(Array.from({ length: 30 }, () => client.emit('chunk')));
    await eventually(() => assert.ok(madeCount > 0));
    // These turns give a second answer ample time to be made, if anything let it.
    for (let turn = 0; turn < 100; turn++) await nextTurn();
    assert.equal(madeCount, 1);

    serverWire.bufferedAmount = 0;
    serverWire.fire('drain');
    assert.equal((await answers).length, 30);
    client.closeLocal();
  });
}

test('a short answer gets past a long one to another call', async (t) => {
  const { client, server, serverWire, address } = connectionPair();
  await client.doHandshake(address);
  answerInTurn(server, 'chunk', async () => new Uint8Array(4 * 1024 * 1024));
  answerInTurn(server, 'list', async () => 'a few rows');
  const send = serverWire.send.bind(serverWire);
  // Each message fills the wire again, so nothing more leaves until the loop below empties it.
  t.mock.method(serverWire, 'send', (message: Uint8Array) => {
    serverWire.bufferedAmount = Number.MAX_SAFE_INTEGER; // until this message has left
    send(message);
  });
  const answered: string[] = [];
  const ask = (name: string) => void client.emit(name).then(() => answered.push(name));
  ask('chunk');
  // The list is asked for only when the long answer is already leaving, so its earlier arrival
  // shows that it overtook.
  await eventually(() => assert.ok(serverWire.bufferedAmount > 0));
  ask('list');
  for (let turn = 0; turn < 10; turn++) await nextTurn();
  while (answered.length < 2) {
    serverWire.bufferedAmount = 0;
    serverWire.fire('drain');
    await nextTurn();
  }
  assert.deepEqual(answered, ['list', 'chunk']);
  client.closeLocal();
});

for (const [sender, soonCount, name] of [
  ['member', 1, 'answers to a member wait for their time'],
  ['self', 3, "answers to the user's own devices wait for nothing"],
] as const) {
  test(name, async (t) => {
    const clock = holdSteadyClock(t);
    const { client, server, address } = connectionPair();
    await client.doHandshake(address);
    server.socket.limitPayloadsBy(() => sender);
    let madeCount = 0;
    // Each answer uses up 400 on the held clock. For a member the second has to wait until the
    // clock is released, while for the user's own devices all three are made at once.
    answerInTurn(server, 'count', async () => {
      clock.pass(400);
      return ++madeCount;
    });
    const answers = Promise.all([1, 2, 3].map(() => client.emit('count')));
    await eventually(() => assert.ok(madeCount > 0));
    for (let turn = 0; turn < 20; turn++) await nextTurn();
    assert.equal(madeCount, soonCount);
    clock.release();
    assert.deepEqual(await answers, [1, 2, 3]);
    client.closeLocal();
  });
}
