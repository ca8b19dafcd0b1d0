/*
 * Runs the host client against a real provider session over an in-process transport pair and
 * checks what calls, subscriptions and observables do while connections come and go. Most tests
 * take their fixture from hostAndHandle, then use its connect function to register, replace or
 * withdraw the transport. That registration is shared by the whole process, so each one is
 * withdrawn in an after hook, or the next test would start out connected. Waiting for nextTurn
 * gives pending promise steps time to run before a check.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { captureErrors } from '../../../test/support/console';
import { type NotesShape, notesContract } from '../../../test/support/contracts';
import { gate } from '../../../test/support/gate';
import { testUserContext } from '../../../test/support/user-context';
import { contractRef } from '../../define/contract-ref';
import { newid } from '../../util/ids';
import { nextTurn } from '../../util/timers';
import { parseContractCall } from '../call';
import { createContractProviderSession } from '../provider/endpoint';
import { inProcessTransportPair } from '../transports';
import type { ContractCall, ContractResolution } from '../types';
import { hostContractConsumer, invokeHostTool } from './host-consumer';
import { hostContract } from './host-contract';
import { type HostContractOptions, setDefaultHostDataContextId } from './host-contract-link';
import { getHostContractTransport, registerHostContractTransport } from './host-transport';

const LOST = /Host connection for \w+ v1 was lost or replaced/;

/** A host that can be connected to and lost, and a handle on its contract. */
function hostAndHandle(
  t: TestContext,
  overrides?: Partial<ContractResolution>,
  options?: HostContractOptions,
) {
  const contract = notesContract(overrides);
  // The captured messages let a test demand that a failure was logged, or that nothing was.
  const errors = captureErrors(t);
  const calls: ContractCall[] = [];
  // Passing options gives the test a handle of its own, since only handles made without options
  // are shared. The spread comes last, so a test can replace 'store'.
  const handle = hostContract<NotesShape>(contract.contractId, 1, {
    dataContextId: () => 'store',
    ...options,
  });
  t.after(() => handle.dispose());

  /** The provider's side stays up, so whatever the client fails to end is seen to linger. */
  function connect(): () => void {
    // Each connection gets a new pair and a new provider session, so nothing carries over from the
    // last one except the contract itself.
    const [near, far] = inProcessTransportPair();
    createContractProviderSession(contract.resolution, far);
    const withdraw = registerHostContractTransport({
      on: near.on,
      emit(channel, call) {
        // Recorded before it is passed on, so a call counts as sent even when its reply never
        // arrives.
        calls.push(parseContractCall(call));
        return near.emit(channel, call);
      },
    });
    t.after(withdraw);
    // May be called late or twice: once a newer transport is registered, withdrawing an older one
    // does nothing.
    return withdraw;
  }
  return { ...contract, handle, calls, errors, connect };
}

function toolsOf(toolFn: (input: unknown) => unknown): Partial<ContractResolution> {
  return { tools: { echo: { tool: { name: 'echo', accessLevel: 0 }, toolFn } } };
}

// Covers both sides of the 10000 ms limit: the first call gets no host and fails at the limit, the
// second gets one a millisecond before it.
test('a call waits for the host, but not for ever, and sends its argument as it was', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { handle, connect, calls } = hostAndHandle(t, {}, { providerPackageId: 'pkg' });
  const tooEarly = handle.tools.echo();
  // Nothing is awaited between the call and this tick, so the timer must already be set when the
  // call returns; otherwise the tick would miss it and the test would hang.
  t.mock.timers.tick(10_000);
  await assert.rejects(tooEarly, {
    message: 'Timed out waiting for host contract transport after 10000ms',
  });

  const input = { text: 'then' };
  const inTime = handle.tools.echo(input);
  // The argument is copied when the call is made, not when it is sent, so this change must not
  // reach the host.
  input.text = 'now';
  t.mock.timers.tick(9999);
  connect();
  assert.deepEqual(await inTime, { text: 'then' });
  // A Map can't be copied for sending. The tool function is async, so the error arrives as a
  // rejection and not as a throw.
  await assert.rejects(handle.tools.echo(new Map()), TypeError);
  // One entry for three calls: the one that timed out and the one with the Map never got as far as
  // the transport.
  assert.deepEqual(
    calls.map((call) => [call.dataContextId, call.providerPackageId]),
    [['store', 'pkg']],
  );
});

test('calls in flight fail when the connection goes, unless the reply is already there', async (t) => {
  // Each gate holds back the reply to the call that names it. A call without an argument finds no
  // gate and is answered 'fresh'.
  const replies = { now: gate<string>(), never: gate<string>(), broken: gate<Promise<string>>() };
  const { handle, connect, calls } = hostAndHandle(
    t,
    toolsOf((name) => Reflect.get(replies, String(name))?.opened ?? 'fresh'),
  );
  const disconnect = connect();
  const outcomes = Promise.all([
    handle.tools.echo('now'),
    assert.rejects(handle.tools.echo('never'), LOST),
    assert.rejects(handle.tools.echo('broken'), LOST),
  ]);
  // Lets all three calls reach the provider first; without this they would not yet be in flight
  // when the connection goes.
  await nextTurn();
  disconnect();
  // Opened in the same turn as the disconnect, this reply still counts, whereas the error of the
  // broken one gives way to the message about the lost connection.
  replies.now.open('made it');
  replies.broken.open(Promise.reject(new Error('socket closed')));
  assert.equal((await outcomes)[0], 'made it');

  connect();
  assert.equal(await handle.tools.echo(), 'fresh');
  // The transport is replaced before this call has left, so it goes out on the new connection
  // instead of failing.
  const notYetSent = handle.tools.echo();
  connect();
  assert.equal(await notYetSent, 'fresh');
  // Three calls on the first connection, then one 'fresh' and one that was moved: 3 + 1 + 1. A
  // sixth would mean that the moved call was sent twice.
  assert.equal(calls.length, 5);
});

test('subscriptions survive any run of reconnects without doubling', async (t) => {
  const { handle, connect, saved, notes, errors } = hostAndHandle(t);
  const heard: unknown[] = [];
  const onReconnect = () => heard.push('reconnected');
  const event = handle.events.saved.subscribe((value) => heard.push(value), { onReconnect });
  handle.tables.notes.dataChanged.subscribe(({ dataObject }) => heard.push(dataObject.id));
  const withdrawFirst = connect();
  assert.equal(await event.ready, true);
  saved.emit(1);

  // Each connection is lost a little later in the making of the subscriptions than the one before.
  for (let steps = 0; steps < 30; steps++) {
    // Even rounds drop the connection, odd ones leave it to be replaced by the next, so both ways
    // of losing it are met at many points of the set-up.
    const disconnect = connect();
    for (let step = 0; step < steps; step++) await Promise.resolve();
    if (steps % 2 === 0) disconnect();
  }
  // Keeps the 1 from the first connection and forgets the reconnect notices of the loop, whose
  // number is not what is tested.
  heard.length = 1;
  connect();
  // A late withdrawal of the very first transport must not take away the current one.
  withdrawFirst();
  await nextTurn();
  saved.emit(2);
  await handle.tables.notes.save({ id: 'n1' });
  assert.deepEqual(heard, [1, 'reconnected', 2, 'n1']);
  // One handler each on the host's side shows that the abandoned attempts left no subscription
  // behind.
  assert.deepEqual([saved.handlers.size, notes.dataChanged.handlers.size], [1, 1]);

  // Only the first call finds the subscription still registered with the link, so the second
  // reports that there was nothing to end.
  assert.deepEqual([event.unsubscribe(), event.unsubscribe()], [true, false]);
  connect();
  await nextTurn();
  assert.deepEqual([saved.handlers.size, errors()], [0, []]);
});

test('a subscription that failed or was refused is tried again on the next connection', async (t) => {
  // Counts how often the data context is asked for. Connection 1 makes it 1 and throws, connection
  // 2 makes it 2 and is refused, and connection 3 makes it 3, which passes the check.
  let round = 0;
  const { handle, connect, errors } = hostAndHandle(
    t,
    { permissionCheck: () => round > 2 },
    { dataContextId: () => (++round === 1 ? assert.fail('no store') : 'store') },
  );
  const onReconnect = t.mock.fn();
  const { ready } = handle.events.saved.subscribe(() => {}, { onReconnect });
  // The third connection brings the first success, yet it counts as a reconnect, because a failure
  // was already reported before it.
  for (const reconnects of [0, 0, 1]) {
    connect();
    await nextTurn();
    assert.equal(onReconnect.mock.callCount(), reconnects);
  }
  // The promise keeps the first outcome, the failure, although the subscription stands by now.
  assert.equal(await ready, false);
  assert.deepEqual(errors(), ['Host contract subscription failed', 'Contract subscribe failed']);
});

test('a subscription that was refused is tried again, as the app may only start now', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isRunning = false;
  const { handle, connect, saved, title } = hostAndHandle(t, { permissionCheck: () => isRunning });
  const heard: unknown[] = [];
  const onReconnect = () => heard.push('reconnected');
  handle.events.saved.subscribe((value) => heard.push(value), { onReconnect });
  handle.observables.title.subscribe((value) => heard.push(value));
  connect();
  await nextTurn();
  isRunning = true;
  // Exactly the wait before the first retry. The connection stays up throughout, so the timer
  // alone brings the new attempt.
  t.mock.timers.tick(2000);
  await nextTurn();
  saved.emit(1);
  title('new');
  await nextTurn();
  // Sorted, because the order in which two separate subscriptions come back is not part of the
  // promise.
  assert.deepEqual(heard.sort(), [1, 'first', 'new', 'reconnected']);
});

// No timer is moved forward here: the answered call must renew the refused subscriptions long
// before their two-second retry is due.
test('a refused subscription follows at once when a call is answered again', async (t) => {
  let isRunning = false;
  const { handle, connect, saved, title } = hostAndHandle(t, { permissionCheck: () => isRunning });
  const heard: unknown[] = [];
  handle.events.saved.subscribe((value) => heard.push(value));
  handle.observables.title.subscribe((value) => heard.push(value));
  connect();
  await assert.rejects(handle.tables.notes.list());
  isRunning = true;
  await handle.tables.notes.list();
  await nextTurn();
  saved.emit(1);
  title('new');
  await nextTurn();
  assert.deepEqual(heard, ['first', 1, 'new']);
});

test('disposal ends every wait', async (t) => {
  // The data context never arrives, which leaves the call, the subscription and the write all
  // stuck before anything is sent.
  const { handle, connect, calls, errors } = hostAndHandle(
    t,
    {},
    { dataContextId: () => gate<string>().opened },
  );
  const disposed = /Host contract \w+ v1 is disposed/;
  connect();
  const call = handle.tables.notes.list();
  const { ready } = handle.events.saved.subscribe(() => {});
  const { title } = handle.observables;
  title('unsent');
  await nextTurn();
  handle.dispose();

  await assert.rejects(call, disposed);
  assert.equal(await ready, false);
  // Disposal settles the loading promise too, so a screen that awaits it does not hang.
  await title.loadingPromise;
  assert.throws(() => title('late'), disposed);
  assert.throws(() => handle.events.saved.subscribe(() => {}), disposed);
  // The queued write is dropped in silence: after disposal, its failure is not logged.
  assert.deepEqual([calls, errors()], [[], []]);
});

test('an observable catches up with what changed while the host was away', async (t) => {
  const { handle, connect, title, calls } = hostAndHandle(t);
  const seen: unknown[] = [];
  handle.observables.title.subscribe((value) => seen.push(value));
  for (const whileAway of ['first', 'second', undefined]) {
    title(whileAway);
    const disconnect = connect();
    // Holds up the first round only, as this promise settles once. In later rounds the next turn
    // gives the new value time to arrive.
    await handle.observables.title.loadingPromise;
    await nextTurn();
    disconnect();
  }
  assert.deepEqual(seen, ['first', 'second', undefined]);
  // Showing a value that came from the host must not write it back.
  assert.ok(calls.every(({ operation }) => operation !== 'set'));
});

test("writes go out in order; the host's answer corrects the last, and its value a failed one", async (t) => {
  let stored = 'first';
  const written: unknown[] = [];
  // Stores capitals and never announces a change, so the client can learn the stored value only
  // from an answer or by reading it again.
  const silentTitle = (...values: string[]) => {
    written.push(...values);
    stored = values[0]?.toUpperCase() ?? stored;
    return stored;
  };
  const { handle, connect, errors } = hostAndHandle(t, {
    observables: { title: Object.assign(silentTitle, { subscribe: () => ({ dispose() {} }) }) },
    permissionCheck: ({ args }) => args[0] !== 'bad',
  });
  connect();
  const { title } = handle.observables;
  await title.loadingPromise;
  const seen: unknown[] = [];
  title.subscribe((value) => seen.push(value));

  title('a');
  title('b');
  await nextTurn();
  title('bad');
  await nextTurn();
  assert.deepEqual(written, ['a', 'b']);
  // 'a' and 'b' show at once. The answer 'A' is passed over because a newer write exists, and 'B'
  // replaces 'b'. The refused 'bad' shows until the value is read again, which gives 'B'.
  assert.deepEqual(seen, ['a', 'b', 'B', 'bad', 'B']);
  assert.deepEqual(errors(), ['Contract observable set failed']);
});

test('handles without options are shared, and go to the active store', async (t) => {
  const { contractId, connect, calls } = hostAndHandle(t);
  const shared = hostContract<NotesShape>(contractId, 1);
  assert.equal(hostContract(contractRef(contractId, 1)), shared);
  // Even empty options make a separate handle.
  assert.notEqual(hostContract(contractId, 1, {}), shared);
  assert.throws(() => hostContract(contractId, 1, { providerPackageId: ' ' }), /non-empty package/);
  assert.throws(() => Reflect.apply(hostContract, null, [{ contractId }]), /hostContract takes/);

  const userContext = await testUserContext({ isSingleton: true });
  const groupId = newid();
  for (const prepare of [
    () => {},
    () => setDefaultHostDataContextId(() => 'chosen'),
    () => {
      // Without an argument the default is restored, so the active group decides again.
      setDefaultHostDataContextId();
      userContext.currentlyActiveGroupId(groupId);
    },
  ]) {
    prepare();
    // Every round calls on a new connection, and the same shared handle must pick up the context
    // that holds by then.
    connect();
    await shared.tools.echo();
  }
  assert.deepEqual(
    calls.map(({ dataContextId }) => dataContextId),
    [userContext.userId, 'chosen', groupId],
  );
  shared.dispose();
  // A disposed handle must leave the shared map, or later callers would be given one that no
  // longer works.
  assert.notEqual(hostContract(contractId, 1), shared);
});

test('a rebuilt consumer is one for each transport, even when that changes in mid-build', async (t) => {
  // Holds the first build open, so that the transport can be replaced in the middle of it.
  const permission = gate<boolean>();
  const { definition, connect, title } = hostAndHandle(t, {
    permissionCheck: () => permission.opened,
  });
  const rebuilt = hostContractConsumer<NotesShape>(definition);
  const both = Promise.all([rebuilt.get(), rebuilt.get()]);
  connect();
  await nextTurn();
  const disconnect = connect();
  permission.open(true);
  const [first, second] = await both;
  assert.equal(first, second);
  // A count of one shows that the build on the replaced transport left no subscription on the
  // host.
  assert.deepEqual([first.observables.title(), title.subscriberCount()], ['first', 1]);

  disconnect();
  await assert.rejects(first.tools.echo(), /is disposed/);
  const waiting = rebuilt.get();
  rebuilt.dispose();
  await assert.rejects(waiting, /Host contract consumer \w+ v1 is disposed/);
});

test('a single tool can be run without a handle, on this device only', async (t) => {
  const { contractId, connect, calls } = hostAndHandle(t);
  const target = { contractId, version: 1, toolName: 'echo', dataContextId: 'group' };
  // Nothing may be left registered by earlier tests, or the call below would not have to wait for
  // its connection.
  assert.equal(getHostContractTransport(), undefined);
  // Refused while no host is connected, so the device is checked without waiting for one.
  await assert.rejects(invokeHostTool({ ...target, targetDeviceId: 'other' }), /cannot target/);
  const run = invokeHostTool(target, 'hi');
  connect();
  assert.deepEqual([await run, calls[0]?.dataContextId], ['hi', 'group']);
});

test('what is typed while earlier letters are on their way stays, until somebody else writes', async (t) => {
  const { handle, title: stored, resolution } = hostAndHandle(t);
  const [near, far] = inProcessTransportPair();
  createContractProviderSession(resolution, far);
  const turns = async (count: number) => {
    for (let turn = 0; turn < count; turn++) await nextTurn();
  };
  t.after(
    registerHostContractTransport({
      on: near.on,
      async emit(...message) {
        // Three turns of delay against one letter per turn means that several letters are typed
        // before an earlier write is answered.
        await turns(3);
        const answer = await near.emit(...message);
        // Makes the answer out of date on arrival: it says 'milk, bread' while the host already
        // holds 'tea'. The client must notice the update in between and read the value again.
        if (stored() === 'milk, bread') stored('tea'); // before our answer is back
        return answer;
      },
    }),
  );
  const { title } = handle.observables;
  await title.loadingPromise;
  const seen: unknown[] = [];
  title.subscribe((value) => seen.push(value));
  title('');
  for (const letter of 'milk, bread') {
    // Builds on what the observable shows, so an echo of an earlier write would lose letters for
    // good.
    title(`${title()}${letter}`);
    await nextTurn();
  }
  // The twelve writes go one after another and each is held for three turns, which takes at least
  // 36 turns, with the final reading on top.
  await turns(100);
  assert.deepEqual(seen.slice(-2), ['milk, bread', 'tea']);
  assert.equal(stored(), 'tea');
});
