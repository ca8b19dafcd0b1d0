/*
 * Checks which devices the planner picks, in which order, and which stores it reports as short of
 * a slot. Each case goes through one helper, which turns short strings into the planner's input
 * and its answer back into a string. The planner keeps nothing between calls, so each case stands
 * alone and needs no network or clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DeviceState, planConnections } from './connection-plan';
import { deviceKeyOf } from './store-directory';

const CONNECTED: DeviceState = { phase: 'connected', failures: 0 };
const DIALLING: DeviceState = { phase: 'dialling', failures: 0 };
/**
 * One failure matters as much as the phase: the ring walk goes on past such a device, but stops at
 * one with none.
 */
const WAITING: DeviceState = { phase: 'waiting', failures: 1 };
const DUE_AGAIN: DeviceState = { phase: 'due', failures: 1 };

/** Each letter is a device, a capital one a Reader's, each text a store; this device is "m". All are the user's own by default. */
function plan(
  stores: string[],
  states: Record<string, DeviceState> = {},
  freeSlots = 9,
  owners: Record<string, string> = {},
) {
  // The set makes one object per letter, however many stores name it. The planner tells devices
  // apart by object, so copies would be dialled twice.
  const devices = [...new Set(stores.join(''))].map((deviceId) => ({
    deviceId,
    userId: owners[deviceId] ?? '',
    publicKey: '',
    storeIds: [],
    addresses: [],
  }));
  const { toDial, limitedStoreIds } = planConnections({
    localDevice: { deviceId: 'm', userId: '' },
    freeSlots,
    stores: stores.map((storeId) => {
      const sharing = devices.filter(({ deviceId }) => storeId.includes(deviceId));
      // Capitals sort up to "Z" and small letters after it, so only small letters are writers.
      const writers = sharing.filter(({ deviceId }) => deviceId > 'Z');
      return { storeId, devices: sharing, writers };
    }),
    stateOf: ({ deviceId }) => states[deviceId] ?? { phase: 'due', failures: 0 },
    // Compares with the constant itself, so a case must pass CONNECTED and not an equal object.
    sharersOf: (storeId) =>
      devices
        .filter(({ deviceId }) => storeId.includes(deviceId) && states[deviceId] === CONNECTED)
        .map(deviceKeyOf),
  });
  // Joined in the order of choice, so "bca" and "abc" are different results.
  return { dialled: toDial.map((device) => device.deviceId).join(''), limitedStoreIds };
}

test('each store is covered twice, and joined to the next device of its ring', () => {
  // With "a" due again, "b" and "c" have fewer failures and cover the store. The ring walk then
  // adds "a" and ends at "b", which gives "bca".
  const cases: [string, string[], Record<string, DeviceState>?][] = [
    ['ab', ['abcd']],
    ['abc', ['ab', 'abc', 'c']],
    ['b', ['abcd'], { a: DIALLING }],
    ['cd', ['abcd'], { a: WAITING, b: WAITING }],
    ['bca', ['abcd'], { a: DUE_AGAIN }],
    ['', ['abcd'], { a: CONNECTED, d: CONNECTED }],
    ['x', ['abxy'], { a: CONNECTED, b: CONNECTED }],
    ['y', ['abxy'], { a: CONNECTED, b: CONNECTED, x: WAITING }],
  ];
  for (const [expected, stores, states] of cases)
    assert.equal(plan(stores, states).dialled, expected);
});

test('links to Readers alone cover no store, and close no ring, as they pass on nothing that others have written', () => {
  const cases: [string, string[], Record<string, DeviceState>?][] = [
    ['a', ['ABCa'], { A: CONNECTED, B: CONNECTED, C: CONNECTED }],
    ['ab', ['XYZabc'], { X: CONNECTED, Y: CONNECTED }],
    ['', ['XYab'], { X: CONNECTED, a: CONNECTED, b: CONNECTED }],
    ['AB', ['ABC']],
  ];
  for (const [expected, stores, states] of cases)
    assert.equal(plan(stores, states).dialled, expected, stores[0]);
});

test('the devices of one person lie side by side in the ring, which joins whom they cover to others', () => {
  const owners = { a: 'Mo', b: 'Mo', n: 'Mo', y: 'Ben', z: 'Cat' };
  // This device has an empty user id and sorts first, so the walk over "abny" runs y, a, b, n.
  const cases: [string, string, Record<string, DeviceState>][] = [
    ['y', 'abny', { a: CONNECTED, b: CONNECTED, n: CONNECTED }],
    ['aby', 'abnyz', {}],
    ['', 'abyz', { y: CONNECTED, z: CONNECTED }],
    ['', 'aby', { a: CONNECTED, b: CONNECTED, y: WAITING }],
    ['ab', 'abn', {}],
  ];
  for (const [expected, store, states] of cases)
    assert.equal(plan([store], states, 9, owners).dialled, expected, store);
});

test('a store that gets no slot is reported, and one whose devices are off is not', () => {
  const states = { a: CONNECTED, d: WAITING };
  // The one slot goes to "b", so "c" is left out. "d" is waiting and offers nobody to dial, and
  // the empty store has no devices.
  const { dialled, limitedStoreIds } = plan(['a', 'b', 'c', 'd', ''], states, 1);
  assert.deepEqual([dialled, limitedStoreIds], ['b', ['c']]);
});

test('a full device dials one more for a store that is in touch with nobody', () => {
  const states = { a: CONNECTED };
  // The extra slot is one for the whole plan: "c" takes it, and "e" gets none.
  assert.equal(plan(['ab', 'cd', 'e'], states, 0).dialled, 'c');
  assert.equal(plan(['ab'], states, 0).dialled, '');
  // A dial under way counts as being in touch, so no extra slot is given.
  assert.equal(plan(['cd'], { c: DIALLING }, 0).dialled, '');
});
