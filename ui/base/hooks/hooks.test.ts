/*
 * Renders the hooks of this folder one at a time and compares what they return after each step.
 * Two helpers give the tests control over time: one holds promises open so that a test picks the
 * order of the answers, the other builds on it a row source whose change and reconnect events are
 * fired by hand. Steps that may cause a render go through settle before hook.current is read. An
 * index given to answer or fail is the position of the call, counted from 0 over the whole test.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { registerHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import { inProcessTransportPair } from '../../../sdk/contracts/transports';
import { observable, type Subscribable } from '../../../sdk/events/observable';
import { captureErrors } from '../../../test/support/console';
import { renderHook, settle } from '../../../test/support/dom';
import { eventually } from '../../../test/support/eventually';
import { useHostValue } from './use-host-value';
import { useObservable, useObservableState } from './use-observable';
import { useOnScreen } from './use-on-screen';
import { usePromise } from './use-promise';
import { type RowSource, useRows } from './use-rows';
import { useSubscription } from './use-subscription';
import { useTool } from './use-tool';

/** A function whose calls stay open until the test answers them, in any order. */
function heldCalls<Value>() {
  // Entries stay here after they are answered, so calls.length is the number of calls made so far
  // and an index keeps its meaning.
  const calls: { args: unknown[]; resolve(value: Value): void; reject(failure: unknown): void }[] =
    [];
  return {
    calls,
    call: (...args: unknown[]) =>
      new Promise<Value>((resolve, reject) => calls.push({ args, resolve, reject })),
    // While the call with this index has not been made, calls[index]! is undefined and the attempt
    // throws, which is why it is wrapped in eventually.
    answer: (index: number, value: Value) =>
      eventually(() => settle(() => calls[index]!.resolve(value))),
    fail: (index: number, failure: unknown) =>
      eventually(() => settle(() => calls[index]!.reject(failure))),
  };
}

/**
 * A row source without a store behind it. A test that passes ready decides itself when the
 * subscription takes effect.
 */
function heldTable(ready?: Promise<boolean>) {
  const lists = heldCalls<string[]>();
  const listeners = new Set<{ onChange(): void; onReconnect(): void }>();
  const table: RowSource<string> = {
    list: lists.call,
    dataChanged: {
      subscribe(onChange, { onReconnect }) {
        // Both callbacks form one new object per subscription, so unsubscribing removes exactly
        // that one, and listeners.size shows whether a hook has let go.
        const listener = { onChange, onReconnect };
        listeners.add(listener);
        return { ready, unsubscribe: () => listeners.delete(listener) };
      },
    },
  };
  // The set is copied first, so a listener that subscribes or unsubscribes while it is told does
  // not disturb the round.
  const tell = (what: 'onChange' | 'onReconnect') =>
    settle(() => [...listeners].map((listener) => listener[what]()));
  return { table, listeners, tell, ...lists };
}

test('useObservable follows its source, writes to it, and lets go of one it no longer shows', async () => {
  const source = observable(1);
  const hook = await renderHook(
    (shown: number | Subscribable<number>) => useObservable(shown),
    source,
  );
  await settle(() => hook.current[1](2));
  // A notification without a change adds no render: the value read back is still 2, so the results
  // stay at [1, 2].
  await settle(() => source.notifySubscribers());
  assert.deepEqual(
    hook.results.map(([value]) => value),
    [1, 2],
  );

  await hook.rerender(7);
  // A plain value has no setter to reach, so this write does nothing: the hook still shows 7, the
  // source keeps its 2, and its subscriber is gone.
  await settle(() => hook.current[1](8));
  assert.deepEqual([hook.current[0], source(), source.subscriberCount()], [7, 2, 0]);
});

test('useObservableState keeps its first observable, and renders on a change unless told not to', async () => {
  for (const doNotSubscribe of [false, true]) {
    const hook = await renderHook(
      (initial: string) => useObservableState(initial, doNotSubscribe),
      'a',
    );
    await hook.rerender('b');
    assert.equal(hook.current, hook.results[0]);
    assert.equal(hook.current(), 'a');
    await settle(() => hook.current('c'));
    // The mount and the rerender account for two results; writing 'c' adds a third only when the
    // component subscribes.
    assert.equal(hook.results.length, doNotSubscribe ? 2 : 3);
  }
});

test('useSubscription tells the first value unless told not to, and nothing after unmounting', async () => {
  for (const skipInitial of [false, true]) {
    const source = observable(1);
    const heard: number[] = [];
    const hook = await renderHook(
      useSubscription<number>,
      source,
      (n) => heard.push(n),
      skipInitial,
    );
    source(2);
    await hook.unmount();
    // Comes after unmounting, so 3 must be missing from both expected lists.
    source(3);
    assert.deepEqual(heard, skipInitial ? [2] : [1, 2]);
  }
});

test('usePromise drops the result of an overtaken task, and does not call a result that is a function', async () => {
  const { call, calls, answer } = heldCalls<unknown>();
  const hook = await renderHook((key: number) => usePromise(() => call(key), 'initial', [key]), 1);
  // The same key starts no task and key 2 does, so three renders leave two calls on record.
  await hook.rerender(1);
  await hook.rerender(2);
  assert.deepEqual(
    calls.map(({ args }) => args),
    [[1], [2]],
  );
  // Key 2 has already replaced key 1, so this late answer must leave the initial value in place.
  await answer(0, 'overtaken');
  assert.equal(hook.current, 'initial');
  // An observable is itself a function. Handed bare to a React state setter it would be called as
  // an updater, and the hook would not return the observable itself.
  const result = observable('inside');
  await answer(1, result);
  assert.equal(hook.current, result);
});

test('a task of usePromise that throws at once fails like any other, and its component stays', async (context) => {
  const runnerListeners = process.listeners('unhandledRejection');
  // The test runner's own listeners would count the expected rejection as a failure, so they are
  // set aside and put back afterwards. The listener of once has to be added after this removal, or
  // it would go too, and before the render that starts the task.
  process.removeAllListeners('unhandledRejection');
  context.after(() => runnerListeners.map((each) => process.on('unhandledRejection', each)));
  const unhandled = once(process, 'unhandledRejection');
  const hook = await renderHook(() => usePromise(() => assert.fail('no table'), 'initial'));
  assert.deepEqual([(await unhandled)[0].message, hook.current], ['no table', 'initial']);
});

test('useRows turns a burst of changes during a list call into one more call', async () => {
  const { table, calls, answer, tell, listeners } = heldTable();
  const hook = await renderHook(useRows<string>, table, { done: false });
  // An equal filter in a new object must not list again; the count of 1 below covers this as well
  // as the five changes.
  await hook.rerender(table, { done: false });
  for (let count = 0; count < 5; count++) await tell('onChange');
  assert.equal(calls.length, 1);
  // Ending the first call releases the one call that stands for all five changes, which is then
  // answered as index 1.
  await answer(0, ['a']);
  await answer(1, ['a', 'b']);
  assert.deepEqual([calls.length, hook.current.rows, hook.current.loading], [2, ['a', 'b'], false]);
  await hook.unmount();
  assert.equal(listeners.size, 0);
});

test('useRows keeps its rows through a failure, and ignores the answer for an earlier filter', async () => {
  const { table, calls, answer, fail } = heldTable();
  const hook = await renderHook(useRows<string>, table, { page: 1 });
  await answer(0, ['a']);
  await settle(hook.current.reload);
  // The failure is a bare string, yet the hook has to offer it as an error with a message, next to
  // the rows of call 0.
  await fail(1, 'store is busy');
  assert.deepEqual([hook.current.rows, hook.current.error?.message], [['a'], 'store is busy']);

  // Call 2 is left open while the filter changes, so it overlaps call 3 for page 2. Answering 3
  // before 2 shows that the older answer cannot overwrite the newer rows.
  await settle(hook.current.reload);
  await hook.rerender(table, { page: 2 });
  assert.deepEqual([calls[3]?.args[0], hook.current.loading], [{ page: 2 }, true]);
  await answer(3, ['new']);
  await answer(2, ['old']);
  assert.deepEqual([hook.current.rows, hook.current.error], [['new'], undefined]);
});

test('useRows lists again after a failure, without being asked', async (t) => {
  // Has to precede the render, so that the timers of the hook are mocked and the wait for the
  // retry takes no real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { table, answer, fail } = heldTable();
  const hook = await renderHook(useRows<string>, table);
  await fail(0, 'the app has yet to start');
  await settle(() => t.mock.timers.tick(2000));
  await answer(1, ['a']);
  assert.deepEqual([hook.current.rows, hook.current.error], [['a'], undefined]);
});

test('useRows tells at once that it has reloaded, and shows a change soon after a list that had to wait', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const now = t.mock.method(performance, 'now', () => 0);
  const { table, calls, answer, tell } = heldTable();
  const hook = await renderHook(useRows<string>, table);
  await answer(0, []);
  const reloaded = hook.current.reload();
  await settle();
  // The reload now seems to have taken 3,600,000 ms, one hour. A pause that grew in step with that
  // time would not end within the 1000 ms ticked below.
  now.mock.mockImplementation(() => 3_600_000); // the computer has slept
  await answer(1, []);
  // No mocked time has passed yet, so this would hang if the promise of reload waited for a timer.
  await reloaded;
  await tell('onChange');
  assert.equal(calls.length, 2);
  await settle(() => t.mock.timers.tick(1000));
  assert.equal(calls.length, 3);
});

test('useRows lists again when its subscription takes effect, and after a reconnection', async () => {
  const subscribing = heldCalls<boolean>();
  // The first list is answered while the subscription is still pending. A change in between would
  // reach no listener, so a second list is needed once it takes effect.
  const { table, calls, answer, tell } = heldTable(subscribing.call());
  await renderHook(useRows<string>, table);
  await answer(0, []);
  await subscribing.answer(0, true);
  await answer(1, []);
  await tell('onReconnect');
  await eventually(() => assert.equal(calls.length, 3));
});

test('useTool shows the latest call only, tells of every call, and is silent after unmounting', async () => {
  const { call, answer, fail } = heldCalls<string>();
  const told: unknown[][] = [];
  const hook = await renderHook(() =>
    useTool(call, {
      onSuccess: (...args) => told.push(args),
      onError: (error, ...args) => told.push([error.message, ...args]),
    }),
  );
  const { run, reset } = hook.current;
  const state = () => [hook.current.pending, hook.current.result, hook.current.error?.message];

  // Each argument equals the index of its call, which makes the entries in told easy to match.
  await settle(() => [run(0), run(1)]);
  assert.deepEqual(state(), [true, undefined, undefined]);
  await answer(1, 'second');
  // The overtaken call is reported to onSuccess but not shown: the result stays 'second', and told
  // holds call 1 before call 0.
  await answer(0, 'first');
  assert.deepEqual(state(), [false, 'second', undefined]);

  await settle(() => run(2));
  // An object without a prototype has no message and cannot even be turned into a string, so the
  // fixed text must appear.
  await fail(2, Object.create(null));
  assert.deepEqual(state(), [false, undefined, 'Tool call failed']);

  // A reset hides the outcome of the open call but does not silence it, so 'after reset' is still
  // told.
  await settle(() => [run(3), reset()]);
  await answer(3, 'after reset');
  assert.deepEqual(state(), [false, undefined, undefined]);

  await settle(() => run(4));
  await hook.unmount();
  await answer(4, 'after unmount');
  assert.deepEqual(told, [
    ['second', 1],
    ['first', 0],
    ['Tool call failed', 2],
    ['after reset', 3],
  ]);
});

test('a failing callback of useTool is logged and does not turn the call into a failure', async (context) => {
  const errors = captureErrors(context);
  const hook = await renderHook(() => useTool(async () => 5, { onSuccess: () => assert.fail() }));
  let outcome: unknown;
  await settle(() => (outcome = hook.current.run()));
  // The callback threw, yet the promise gives 5 and the result shows 5.
  assert.deepEqual([await outcome, hook.current.result], [5, 5]);
  assert.deepEqual(errors(), ['useTool callback failed']);
});

test('useHostValue shows what the host publishes, but nothing while the link is down', async () => {
  const connect = () => registerHostContractTransport(inProcessTransportPair()[0]);
  // The property is added to the observable itself, so the source can still be called to publish a
  // value.
  const source = Object.assign(observable('first'), { loadingPromise: Promise.resolve() });
  const hook = await renderHook(useHostValue<string>, source);
  // The source already holds 'first'; only the missing link keeps it from being shown.
  assert.equal(hook.current, undefined);
  let disconnect = () => {};
  await settle(() => (disconnect = connect()));
  assert.equal(hook.current, 'first');
  await settle(() => disconnect());
  assert.equal(hook.current, undefined);
  await settle(connect);
  await settle(() => source('second'));
  assert.equal(hook.current, 'second');
});

test('useOnScreen follows the newest report on the element it had at mount, until unmount', async (context) => {
  const reportersByElement = new Map<Element, (...states: boolean[]) => void>();
  // The test page has no layout, so nothing in it would ever intersect.
  class IntersectionObserver {
    readonly #report: (...states: boolean[]) => void;
    constructor(listener: (reports: { isIntersecting: boolean }[]) => void) {
      // Takes plain booleans and wraps them as the reports that a real observer would pass in one
      // call.
      this.#report = (...states) => listener(states.map((isIntersecting) => ({ isIntersecting })));
    }
    observe = (element: Element) => reportersByElement.set(element, this.#report);
    disconnect = () => reportersByElement.clear();
  }
  // The hook finds the class by its global name when its effect runs, so it must be in place
  // before the first render.
  Object.assign(globalThis, { IntersectionObserver });
  context.after(() => Reflect.deleteProperty(globalThis, 'IntersectionObserver'));

  await renderHook(useOnScreen, { current: null });
  assert.equal(reportersByElement.size, 0);

  const element = document.createElement('div');
  const hook = await renderHook(useOnScreen, { current: element });
  // Passes another ref object, yet the map still holds one element, and the reports below reach
  // the hook through the first.
  await hook.rerender({ current: document.createElement('p') });
  assert.deepEqual([hook.current, reportersByElement.size], [false, 1]);
  // After a fast scroll, one call holds several reports, oldest first.
  for (const newest of [true, false]) {
    // With newest true the call reports false, then true; the last one has to win.
    await settle(() => reportersByElement.get(element)!(!newest, newest));
    assert.equal(hook.current, newest);
  }
  await hook.unmount();
  assert.equal(reportersByElement.size, 0);
});
