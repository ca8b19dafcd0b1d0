/*
 * Checks the small helpers of this folder, one theme to a test. Where waiting matters, the timers
 * are mocked and moved by hand, so the tests take no real time. Other tests record calls in a
 * counter or a list, and the expected numbers depend on the exact order of the calls before them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BoundedMap } from './bounded-map';
import { debounceByArgs } from './debounce-by-args';
import { deepEqual } from './deep-equal';
import { errorMessage } from './errors';
import { getFullTableName } from './full-table-name';
import { KeyedQueue } from './keyed-queue';
import { memoizePromise } from './memoize-promise';
import { formatMoney } from './money';
import { readResponseTextCapped } from './response-text';
import { fromJSON, toJSON } from './serial-json';
import { simpleHash } from './simple-hash';
import { camelCaseToHyphens, camelCaseToSpaces, joinNames } from './text';

test('texts, names and hashes', () => {
  // The hash of 2 ** 31 lies one above the largest signed 32-bit number, so it shows that the
  // result does not turn negative. The last case has its text from the first line of the stack,
  // hence the 'Error: ' in front.
  const cases = [
    [camelCaseToSpaces('userDisplayName_a_b'), 'User Display Name a_b'],
    [camelCaseToHyphens('userDisplayName'), 'user-display-name'],
    [camelCaseToHyphens(undefined), ''],
    [[[], ['a'], ['a', 'b', 'c']].map(joinNames).join('|'), '|a|a, b and c'],
    [`${formatMoney(1234.5)} ${formatMoney(2.4, 0)}`, '$1,234.50 $2'],
    [getFullTableName({ name: 'Notes', packageId: 'p', tableId: 't' }), 'Notes_p'],
    [getFullTableName({ name: 'Notes', tableId: 't' }), 'Notes_t'],
    [getFullTableName({ name: 'Notes', tableId: '' }), 'Notes'],
    [simpleHash('abc'), 96354],
    [simpleHash('polygenelubricants'), 2 ** 31],
    [errorMessage('bare text'), 'bare text'],
    [errorMessage(fromJSON(toJSON(new Error('from afar')))), 'Error: from afar'],
  ];
  for (const [actual, expected] of cases) assert.equal(actual, expected);
});

test('a pending call is shared, and a settled one only for its time to live', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let calls = 0;
  // One counter serves both memoized functions below, so each number tells which call really ran:
  // 3 means that 'a' ran anew once its first call had settled, and 4 twice means that the second
  // answer was kept.
  const count = async (_key: string) => ++calls;
  const shared = memoizePromise(count);
  assert.deepEqual(await Promise.all([shared('a'), shared('a'), shared('b')]), [1, 1, 2]);
  assert.equal(await shared('a'), 3);

  const kept = memoizePromise(count, { cacheTtl: 100 });
  assert.deepEqual([await kept('a'), await kept('a')], [4, 4]);
  t.mock.timers.tick(100);
  assert.equal(await kept('a'), 5);
});

test('each argument list is debounced by itself', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const seen: string[] = [];
  const debounced = debounceByArgs((key: string) => seen.push(key));
  debounced('a');
  debounced('b');
  t.mock.timers.tick(200);
  // Starts the wait of 'a' anew at 200, so it runs at 500, while 'b' runs undisturbed at 300. The
  // 2 further down is what `push` gave for 'a', the new length of the list.
  debounced('a');
  t.mock.timers.tick(300);
  assert.deepEqual([seen, debounced('a')], [['b', 'a'], 2]);
});

test('a body is capped by its bytes, and an endless one is cancelled', async () => {
  // 'äö' has two characters but four bytes in UTF-8, so a cap of 3 refuses it only if bytes are
  // counted. The second response has nothing but `text`, with no body to stream.
  for (const respond of [() => new Response('äö'), () => ({ text: async () => 'äö' })]) {
    assert.equal(await readResponseTextCapped(respond(), 4), 'äö');
    assert.equal(await readResponseTextCapped(respond(), 3), undefined);
  }
  let isCancelled = false;
  // Never closes, so a reader that gathers the whole body before it measures would not return.
  const endless = new ReadableStream({
    pull: (controller) => controller.enqueue(new Uint8Array(10)),
    cancel: () => {
      isCancelled = true;
    },
  });
  assert.equal(await readResponseTextCapped(new Response(endless), 100), undefined);
  assert.ok(isCancelled && !endless.locked);
});

test('a key waits for its own tasks only, and goes on after a failure', async () => {
  const queue = new KeyedQueue();
  const order: string[] = [];
  const failing = queue.run('a', async () => {
    // Waits for another key from within a task of 'a'. If all keys shared one queue, this would
    // wait for itself forever.
    await queue.run('b', () => order.push('other key'));
    order.push('first');
    throw new Error('failed');
  });
  await queue.run('a', () => order.push('second'));
  await assert.rejects(failing, /failed/);
  assert.deepEqual(order, ['other key', 'first', 'second']);
});

test('a full map drops the key that was set longest ago', () => {
  const map = new BoundedMap<string, boolean>(2);
  // The second 'a' makes 'b' the oldest, so 'c' pushes out 'b'. The kept `false` then counts as a
  // value, and `make` is not called.
  for (const key of 'abac') map.set(key, false);
  assert.deepEqual([map.has('b'), map.getOrMake('a', () => true), map.size], [false, false, 2]);
});

test('equality looks into dates, bytes, sets and cycles', () => {
  const make = (changes: object) => {
    // `self` only holds the place of the key until the value can be made to point to itself.
    const value = { self: {}, at: new Date(1), bytes: Uint8Array.of(1), list: [NaN], ...changes };
    return Object.assign(value, { self: value });
  };
  assert.ok(deepEqual(make({ a: 1, b: 2 }), make({ b: 2, a: 1 })));
  // Each entry makes one difference. The record in place of the list has the same key and value,
  // so only its kind tells it apart.
  const changes = [
    { at: new Date(2) },
    { bytes: Uint8Array.of(2) },
    { list: { 0: NaN } },
    { x: 1 },
  ];
  for (const change of changes) assert.ok(!deepEqual(make({}), make(change)));
  assert.ok(!deepEqual(new Set([1]), new Set([2])));
});
