/*
 * Checks how events reach handlers, forwarding to clients, debouncing and unions, and what remote
 * calls do without a handler. Subscriptions and client interests live in shared modules and
 * outlast a test, so tests use names of their own or unsubscribe. Mocks made through `t.mock` are
 * undone when their test ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedConsole } from '../util/saved-console';
import { Emitter, emit, subscribe, unionEvents } from './events';
import { rpcClientCalls, rpcServerCalls } from './rpc';

test('handlers start inside emit, those by name first, and stop when unsubscribed', async () => {
  const heard: string[] = [];
  // Subscribed first but heard second, which shows that the order does not come from the order of
  // subscribing.
  const byFilter = subscribe(
    ({ name }) => name === 'order',
    () => heard.push('filter'),
  );
  const byName = subscribe('order', () => heard.push('name'));
  const answer = emit({ name: 'order', data: 1 });
  // Checked before `answer` is awaited: a handler put off to a later turn would be missing here.
  assert.deepEqual(heard, ['name', 'filter']);
  assert.equal(await answer, true);
  // The second `unsubscribe` of the same subscription answers false, as nothing is left to remove.
  assert.deepEqual(
    [byName, byName, byFilter].map((each) => each.unsubscribe()),
    [true, false, true],
  );
  await emit({ name: 'order', data: 2 });
  assert.equal(heard.length, 2);
});

test('a refusal or a failure makes emit answer false, and the other handlers still run', async (t) => {
  const logged = t.mock.method(console, 'error', () => {});
  const data: Record<string, unknown> = {};
  // `JSON.stringify` throws on data that contains itself, so reporting a failure must not depend
  // on it.
  data.itself = data;
  const fail = () => assert.fail('broken');
  for (const subscribeBadly of [
    () => subscribe('bad', async () => false),
    () => subscribe('bad', fail),
    () => subscribe('bad', async () => fail()),
    () => subscribe(fail, () => {}),
  ]) {
    const bystander = t.mock.fn();
    const subscriptions = [subscribeBadly(), subscribe('bad', bystander)];
    assert.equal(await emit({ name: 'bad', data }), false);
    assert.equal(bystander.mock.callCount(), 1);
    for (const subscription of subscriptions) subscription.unsubscribe();
  }
  // Four cases but three logs: a handler that answers false has refused, not failed. The throw,
  // the rejection and the throwing filter are logged.
  assert.equal(logged.mock.callCount(), 3);
});

test('failures around a log row do not become log rows', async (t) => {
  const captured = t.mock.method(console, 'error', () => {});
  const uncaptured = t.mock.method(savedConsole, 'error', () => {});
  t.mock.method(rpcClientCalls, 'emitEvent', () => Promise.reject('gone wrong'));
  const name = 'ConsoleLogs_DataChanged_me';
  // Makes the host forward this event, so that the rejecting `emitEvent` is reached besides the
  // failing handler.
  await rpcServerCalls.subscribeEvents([name]);
  subscribe(name, () => assert.fail('broken'));
  assert.equal(await emit({ name, data: {} }), false);
  // Both failures go to `savedConsole`, one for the handler and one for the forwarding. Through
  // `console.error` a failure to deliver a log row could cause another row, and so on.
  assert.deepEqual([captured.mock.callCount(), uncaptured.mock.callCount()], [0, 2]);
});

test('the host forwards an event for as long as any client wants it', async (t) => {
  const forward = t.mock.method(rpcClientCalls, 'emitEvent', async () => true);
  async function isForwarded(name: string, localOnly = false) {
    forward.mock.resetCalls();
    await emit({ name, data: null }, localOnly);
    return forward.mock.callCount() > 0;
  }
  await rpcServerCalls.subscribePrefixes(['Notes_']);
  assert.equal(await isForwarded('Notes_1'), true);
  assert.equal(await isForwarded('Notes_1', true), false);
  // A prefix counts only at the start of a name, not further inside it.
  assert.equal(await isForwarded('MyNotes_1'), false);

  // Interests are counted: two subscriptions less one leave 1, so the event is still forwarded.
  // The second `unsubscribeEvents` brings the count to 0.
  await rpcServerCalls.subscribeEvents(['shared']);
  await rpcServerCalls.subscribeEvents(['shared']);
  await rpcServerCalls.unsubscribeEvents(['shared']);
  assert.equal(await isForwarded('shared'), true);
  await rpcServerCalls.unsubscribeEvents(['shared']);
  assert.equal(await isForwarded('shared'), false);
});

test('a debounced handler gets the last event after a quiet time', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const typing = new Emitter<string>('typing');
  const heard: string[] = [];
  typing.event.subscribe((text) => heard.push(text), 100);
  for (const text of ['a', 'ab']) {
    await typing.emit(text);
    // The second event comes at 99 ms and restarts the wait of 100. At 198 ms nothing has been
    // heard, though `a` alone would have been due at 100. One more tick reaches 199, and only `ab`
    // arrives.
    t.mock.timers.tick(99);
  }
  assert.deepEqual(heard, []);
  t.mock.timers.tick(1);
  assert.deepEqual(heard, ['ab']);
});

test('a union hears each member, nested ones too', async () => {
  const [a, b, c] = [new Emitter('a'), new Emitter('b'), new Emitter('c')];
  const union = unionEvents(a.event.union(b.event), c.event);
  assert.equal(union.eventName(), 'a|b|c');
  const heard: unknown[] = [];
  union.subscribe((event) => heard.push(event));
  // Both waits must begin before the events are emitted. The union's `next` settles with the first
  // event of any member, here 1 from `b`, and the later 2 does not change it.
  const nexts = Promise.all([union.next(), c.event.next()]);
  await b.emit(1);
  await c.emit(2);
  assert.deepEqual(await nexts, [1, 2]);
  assert.deepEqual(heard, [
    { name: 'b', data: 1 },
    { name: 'c', data: 2 },
  ]);
  // The pipe separates the members in a union's name, so a single emitter may not contain one.
  assert.throws(() => new Emitter('a|b'), /Do not use pipes/);
});

test('a call without a handler warns without its values, and a secret is never "encrypted" to nothing', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  assert.equal(
    await rpcServerCalls.tableMethodCall('me', 'Vars', 'save', { key: 'hunter2' }),
    undefined,
  );
  // Unlike the call above, this one must reject: a caller given undefined could take it for the
  // encrypted value.
  await assert.rejects(rpcServerCalls.encryptData('hunter2'));
  // Joins every argument of every warning, so that a value passed beside the message text would be
  // found too.
  const text = warn.mock.calls.flatMap((call) => call.arguments).join(' ');
  assert.match(text, /^tableMethodCall: rpc fn not set\..*encryptData: rpc fn not set\./s);
  assert.doesNotMatch(text, /hunter2/);
});
