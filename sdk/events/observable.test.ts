/*
 * Checks when observables and computeds notify, by comparing the values their subscribers received
 * with an expected list. Every test builds its own sources, so none depends on another having run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  computed,
  linkObservables,
  observable,
  type Subscribable,
  unwrapObservable,
} from './observable';

/**
 * The array keeps filling after the return. The current value is not in it, since subscribing
 * calls nobody.
 */
function record<Value>(source: Subscribable<Value>): Value[] {
  const values: Value[] = [];
  source.subscribe((value) => values.push(value));
  return values;
}

test('only a write of another value notifies', () => {
  const same = {};
  const value = observable<unknown>(same);
  const heard = record(value);
  // NaN counts as a change each time because `!==` finds it unequal to itself.
  for (const next of [same, 1, 1, Number.NaN, Number.NaN, undefined]) value(next);
  assert.deepEqual(heard, [1, Number.NaN, Number.NaN, undefined]);
  assert.deepEqual([unwrapObservable(observable(3)), unwrapObservable(4)], [3, 4]);
});

test('a subscriber that leaves takes nobody else along', (t) => {
  const value = observable(0);
  const subscriber = t.mock.fn();
  const leaving = value.subscribe(() => leaving.dispose());
  const first = value.subscribe(subscriber);
  value.subscribe(subscriber);
  value(1);
  assert.equal(subscriber.mock.callCount(), 2);
  first.dispose();
  // Must do nothing: both registrations share one function, so a second removal would take the
  // other's.
  first.dispose();
  assert.equal(value.subscriberCount(), 1);
});

test('a computed is lazy until somebody listens, and then tells only of changes', (t) => {
  const count = observable(1);
  const read = t.mock.fn(() => count() > 2);
  const isMany = computed(read);
  count(2);
  count(3);
  assert.equal(read.mock.callCount(), 1);
  assert.equal(isMany(), true);
  // The outer computed subscribes to `isMany`, which now recomputes on each write: 4 keeps it true
  // and silent, 0 turns it false.
  const heard = record(computed(() => (isMany() ? 'many' : 'few')));
  count(4);
  count(0);
  assert.deepEqual(heard, ['few']);
});

test('a computed follows only what its first run touched', () => {
  const [isOn, hidden] = [observable(false), observable('a')];
  const heard = record(computed(() => (isOn() ? hidden() : 'off')));
  isOn(true);
  hidden('b');
  assert.deepEqual(heard, ['a']);
});

test('a computed writes through, or refuses', () => {
  const half = observable(1);
  const whole = computed({ read: () => half() * 2, write: (value) => half(value / 2) });
  assert.deepEqual([whole(10), half()], [10, 5]);
  const readOnly = computed<number | undefined>(() => half());
  // For a computed, an undefined argument is a read, so nothing throws.
  assert.equal(readOnly(undefined), 5);
  assert.throws(() => readOnly(1), /Computed value is readonly/);
});

test('linked observables follow each other from the next write until the link ends', () => {
  const [a, b] = [observable(1), observable(2)];
  const link = linkObservables(a, b);
  const [heardOfA, heardOfB] = [record(a), record(b)];
  a(3);
  // `a` takes the NaN and offers it back, where `Object.is` ends the exchange.
  b(Number.NaN);
  link.dispose();
  a(4);
  assert.deepEqual(heardOfA, [3, Number.NaN, 4]);
  assert.deepEqual(heardOfB, [3, Number.NaN]);
});
