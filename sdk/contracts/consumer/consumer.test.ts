/*
 * Drives the contract consumers over an in-process transport pair. Some tests put a real provider
 * behind the consumer and check what both ends hold afterwards. The others let a script answer, so
 * that a gate can hold a reply back while notifications or an unsubscribe go ahead, and then
 * compare the calls it received with those the consumer should have sent. Failures of work that
 * nobody awaits are read from the captured console errors, because the consumer logs them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captureErrors } from '../../../test/support/console';
import { type NotesShape, notesContract } from '../../../test/support/contracts';
import { gate } from '../../../test/support/gate';
import { nextTurn } from '../../util/timers';
import { parseContractCall } from '../call';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../channels';
import { inProcessTransportPair } from '../transports';
import type { ContractCall, ContractResolution } from '../types';
import { createContractConsumer } from './consumer';
import { createLocalContractConsumer } from './local';
import { createRemoteContractConsumer } from './remote';

/**
 * Spreads the contract fixture beside the consumer, so that a test can change the provider's
 * `title` or emit `saved` itself and watch the consumer follow.
 */
function localConsumer(overrides?: Partial<ContractResolution>) {
  const contract = notesContract(overrides);
  const consumer = createLocalContractConsumer<NotesShape>(
    contract.definition,
    contract.resolution,
  );
  return { ...contract, consumer };
}

/** A provider's side of which the test plays every move. */
function scriptedProvider(answer: (call: ContractCall) => unknown = () => {}) {
  const [transport, far] = inProcessTransportPair();
  const calls: ContractCall[] = [];
  far.on(CONTRACT_REQUEST_CHANNEL, (message) => {
    const call = parseContractCall(message);
    // Recorded before answering, so a call whose answer is held back or fails is in the list
    // already.
    calls.push(call);
    return answer(call);
  });
  const notify = (subscriptionId: unknown, value: unknown) =>
    far.emit(CONTRACT_NOTIFY_CHANNEL, { subscriptionId, value });
  return { transport, calls, notify };
}

test('a consumer reaches every kind of member, and lets go of all when disposed', async () => {
  const { consumer, title, saved, notes } = localConsumer();
  const heard: unknown[] = [];
  await consumer.events.saved.subscribe((value) => heard.push(value)).ready;
  await consumer.tables.notes.dataChanged.subscribe(({ op }) => heard.push(op)).ready;
  await consumer.loadingPromise;
  assert.deepEqual([consumer.observables.title(), consumer.observables.size()], ['first', 3]);

  assert.deepEqual(await consumer.tools.echo({ text: 'hi' }), { text: 'hi' });
  await assert.rejects(consumer.tools.echo({ text: 1 }), /validation failed for echo/);
  await consumer.tables.notes.save({ id: 'n1' });
  assert.deepEqual(await consumer.tables.notes.list(), [{ id: 'n1' }]);
  saved.emit('saved');
  title('second');
  // No await stands between the emit and this line, so both notifications must have arrived
  // synchronously. 'insert' comes first because the save ran earlier.
  assert.deepEqual([...heard, consumer.observables.title()], ['insert', 'saved', 'second']);
  assert.throws(() => consumer.observables.size(4), { message: "Observable 'size' is read-only" });

  consumer.dispose();
  // An unsubscribe goes out only once the subscription's `ready` has settled, which takes a
  // promise step even when it was accepted long ago. The provider's handlers are therefore counted
  // a turn later.
  await nextTurn();
  const listening = saved.handlers.size + notes.dataChanged.handlers.size + title.subscriberCount();
  assert.equal(listening, 0);
  // Tool calls run through an async method and reject; subscribing and writing check first and
  // throw at once.
  await assert.rejects(consumer.tools.echo(), /Contract consumer \w+ v1 is disposed/);
  assert.throws(() => consumer.events.saved.subscribe(() => {}), /is disposed/);
  assert.throws(() => consumer.observables.title('late'), /is disposed/);
});

test('writes show at once and reach the provider in order, also past a failed one', async (t) => {
  const errors = captureErrors(t);
  const { consumer, title } = localConsumer({ permissionCheck: ({ args }) => args[0] !== 'bad' });
  const written: unknown[] = [];
  title.subscribe((value) => written.push(value));
  // The second 'b' equals the local value and is not sent. The provider gets 'a', 'bad' and 'b'
  // and refuses the middle one, so `written` ends as ['a', 'b'] with a single logged error.
  for (const value of ['a', 'bad', 'b', 'b'])
    assert.equal(consumer.observables.title(value), value);
  // Read after the writes, since the getter answers the end of the queue as it is at that moment.
  await consumer.loadingPromise;
  assert.deepEqual([written, consumer.observables.title()], [['a', 'b'], 'b']);
  assert.deepEqual(errors(), ['Contract observable set failed']);
});

test('a notification may overtake the reply, and wins over the first load', async () => {
  const reply = gate();
  const { transport, calls, notify } = scriptedProvider(() => reply.opened.then(() => 'old'));
  const options = { dataContextId: 'group', providerPackageId: 'pkg' };
  const consumer = createContractConsumer<NotesShape>(
    notesContract().definition,
    transport,
    options,
  );
  // The subscribe of `title` is still unanswered here. Its handler counts one change, so the 'old'
  // of the later get is dropped; `size` has heard nothing and takes 'old'.
  await notify(calls[0]?.subscriptionId, 'new');
  await notify('unknown', 'stray');
  reply.open();
  await consumer.loadingPromise;

  assert.deepEqual([consumer.observables.title(), consumer.observables.size()], ['new', 'old']);
  assert.deepEqual(
    calls.map((call) => `${call.operation} ${call.dataContextId} ${call.providerPackageId}`),
    ['subscribe', 'subscribe', 'get', 'get'].map((operation) => `${operation} group pkg`),
  );
});

test('an unsubscribe is sent once, and only after the provider has accepted', async (t) => {
  const errors = captureErrors(t);
  const reply = gate();
  const { transport, calls, notify } = scriptedProvider(async ({ member }) => {
    await reply.opened;
    if (member === 'table') throw new Error('refused');
  });
  // Without observables nothing is sent on creation, so calls[0] is the event's subscribe and
  // calls[1] the table's.
  const definition = { ...notesContract().definition, observables: [] };
  const { events, tables } = createContractConsumer<NotesShape>(definition, transport);
  const accepted = events.saved.subscribe(() => assert.fail('unsubscribed'));
  const refused = tables.notes.dataChanged.subscribe(() => {});
  assert.deepEqual([accepted.unsubscribe(), accepted.unsubscribe()], [true, false]);
  await notify(calls[0]?.subscriptionId, 1);
  // Still just the two subscribes: the unsubscribe is waiting for the gate.
  assert.equal(calls.length, 2);

  reply.open();
  assert.deepEqual([await accepted.ready, await refused.ready], [true, false]);
  // The refusal has already taken this subscription out, so there is nothing left to end.
  assert.equal(refused.unsubscribe(), false);
  await nextTurn();
  assert.deepEqual(calls.slice(2), [{ ...calls[0], operation: 'unsubscribe' }]);
  assert.deepEqual(errors(), ['Contract subscribe failed']);
});

test('a remote consumer runs tools on the device it is asked for, and nothing else', async () => {
  const { transport } = scriptedProvider((call) => [call.targetDeviceId, call.dataContextId]);
  const remote = createRemoteContractConsumer<NotesShape>(notesContract().definition, transport, {
    dataContextId: 'group',
  });
  const laptop = remote.device('laptop');
  assert.equal(remote.device('laptop'), laptop);
  assert.deepEqual(await laptop.tools.echo(), ['laptop', 'group']);
  // Awaiting an object looks up `then`. If the proxy threw for it as for other names, this line
  // would reject.
  assert.equal(await laptop.tables, laptop.tables);
  assert.throws(() => laptop.tables.notes, /table 'notes' is not remotely accessible yet/);
  assert.throws(() => remote.device(' '), /requires a non-empty device id/);

  laptop.dispose();
  const again = remote.device('laptop');
  // The old handle is disposed a second time and must not end the consumer that has taken its
  // place.
  laptop.dispose();
  await assert.rejects(laptop.tools.echo(), /for device laptop is disposed/);
  await again.tools.echo();
  remote.dispose();
  await assert.rejects(again.tools.echo(), /for device laptop is disposed/);
  assert.throws(() => remote.device('laptop'), /v1 is disposed/);
});
