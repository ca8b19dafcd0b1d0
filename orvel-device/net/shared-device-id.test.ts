/*
 * Runs the introduction between machines in memory, with their `answer` functions in place of
 * connections. It checks that two holders of one id and key find each other, and that nobody else
 * is taken for the second one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newKeys } from '../../sdk/crypto/keys';
import { Device } from '../../sdk/device-links/device';
import { introduceMachines, type SealedIdStatement } from '../../sdk/services/shared-device-id';
import { newid } from '../../sdk/util/ids';
import { type NewDeviceIds, SharedDeviceId } from './shared-device-id';

const [userId, deviceId, keys] = [newid(), newid(), newKeys()];

/** A machine as it is between two starts. */
function startMachine(device = new Device(userId, deviceId, keys)) {
  // Each instance draws its own next id, so two calls with equal devices stand for two machines.
  const shared = new SharedDeviceId(device);
  const found: NewDeviceIds[] = [];
  shared.onFound((ids) => found.push(ids));
  return { found, answer: async (said: SealedIdStatement) => shared.answer(said) };
}

test('two machines under one id learn the ids that both take', async () => {
  const [a, b] = [startMachine(), startMachine()];
  assert.equal(await introduceMachines(a.answer, b.answer), true);
  // An empty `found` fails here, through the default value.
  const [{ ownId, otherId } = assert.fail()] = a.found;
  assert.deepEqual(b.found, [{ ownId: otherId, otherId: ownId }]);
  assert.equal(new Set([deviceId, ownId, otherId]).size, 3);
});

test('whoever stands between cannot make up the other machine', async () => {
  const a = startMachine();
  // Properly sealed, but it repeats an id that `a` never told, so `a` answers it without reporting
  // a find.
  const kept = await startMachine().answer(await startMachine().answer(undefined));
  for (const [name, other] of Object.entries({
    'the machine itself': a,
    'another device of its user': startMachine(new Device(userId, newid(), keys)),
    "a stranger's device": startMachine(new Device(userId, deviceId)),
    'what it said before a restart': { answer: async () => kept },
  })) {
    // Either side may begin, so both orders are tried.
    await introduceMachines(a.answer, other.answer);
    await introduceMachines(other.answer, a.answer);
    assert.deepEqual(a.found, [], name);
  }
});
