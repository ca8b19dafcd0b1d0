/*
 * Checks the recovery queue from first failure to clearing: failures of one record merge, parking
 * and retry times change its state, and clearing depends on having seen the latest failure. The
 * last test needs no database, as it calls the two stuck functions with fixed times.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../../../test/support/database';
import { isStuckSyncRecoveryEntry, nextStuckSyncRecoveryAt } from './recovery-entry';
import { SyncRecoveryQueueTable, syncRecoveryQueueTable } from './recovery-queue-table';

const record = { tableName: 'Notes', recordId: 'one' };

test('failures of a record merge into one entry that keeps the last ten', async () => {
  const db = await openTestDatabase();
  const asynchronous = { get: db.get.bind(db), all: db.all.bind(db), exec: db.exec.bind(db) };
  // One database behind two queues, with and without synchronous execution. The loop below
  // alternates between them, so both must merge into the same entry.
  const queues = [syncRecoveryQueueTable(db), new SyncRecoveryQueueTable(asynchronous)] as const;
  const first = await queues[0].recordFailure({ ...record, error: new Error('x'.repeat(2000)) });
  assert.equal(first.failures[0]?.error.length, 1000);
  assert.equal(await queues[0].noteUnresolvedSweep('Notes', 'one'), 1);
  assert.equal(await queues[0].noteUnresolvedSweep('Notes', 'other'), undefined);
  for (let count = 2; count <= 11; count++) {
    await queues[count % 2]!.recordFailure({ ...record, error: count, sourceDeviceId: 'd' });
  }
  // Eleven failures were counted but ten are kept, so the first, cut to 1000 characters, has
  // dropped out. The sweep count of 1 is gone too, since a new failure resets it.
  const [entry, ...others] = await queues[0].list();
  assert.deepEqual(
    [others, entry?.syncRecoveryId, entry?.firstFailedAt, entry?.attemptCount, entry?.sweepCount],
    [[], first.syncRecoveryId, first.firstFailedAt, 11, undefined],
  );
  assert.equal(entry?.failures.map(({ error }) => error).join(), '2,3,4,5,6,7,8,9,10,11');
  assert.throws(() => queues[1].recordFailureSync({ ...record, error: '' }), {
    message: 'Synchronous database operations are required for recovery queue updates',
  });
});

test('parking keeps its first time through new reasons and failures, until it is undone', async () => {
  const queue = syncRecoveryQueueTable(await openTestDatabase());
  const state = async () => {
    const entry = await queue.findRecord('Notes', 'one');
    return [entry?.parkedAt, entry?.parkedReason, entry?.nextAttemptAt];
  };
  await queue.recordFailure({ ...record, error: 'first' });
  await queue.setNextAttempt('Notes', 'one', 7);
  await queue.park('Notes', 'one', 'schema');
  const [parkedAt] = await state();
  assert.ok(parkedAt);
  await queue.park('Notes', 'one', 'authorization');
  await queue.recordFailure({ ...record, error: 'second' });
  // The second park changes the reason but not the time, and neither it nor the new failure
  // touches the next attempt at 7.
  assert.deepEqual(await state(), [parkedAt, 'authorization', 7]);
  await queue.unpark('Notes', 'one');
  assert.deepEqual(await state(), [undefined, undefined, undefined]);
});

test('an entry is not cleared by somebody who has not seen its latest failure', async () => {
  const queue = syncRecoveryQueueTable(await openTestDatabase());
  const { syncRecoveryId } = await queue.recordFailure({ ...record, error: 'first' });
  await queue.recordFailure({ ...record, error: 'second' });
  // Two failures put the entry at generation 2, so a caller who knows of 1 is refused and the
  // entry stays.
  assert.throws(() => queue.clearGenerationSync(syncRecoveryId, 1), {
    message: 'Recovery entry changed',
  });
  queue.clearGenerationSync(syncRecoveryId, 2);
  assert.equal(await queue.count(), 0);
});

test('an entry is stuck when parked, or after five attempts over ten minutes', () => {
  const fewAttempts = { attemptCount: 4, firstFailedAt: 0 };
  const aging = { attemptCount: 5, firstFailedAt: 100 };
  const parked = { attemptCount: 5, firstFailedAt: 50, parkedAt: 60 };
  const stuckAt = (now: number) =>
    [fewAttempts, aging, parked].map((entry) => isStuckSyncRecoveryEntry(entry, now));
  assert.deepEqual(stuckAt(600_099), [false, false, true]);
  assert.deepEqual(stuckAt(600_100), [false, true, true]);
  // The parked entry would come first, at 50 + 600,000, if it were not left out. At 600,100 the
  // aging one is already stuck, so nothing lies ahead.
  assert.equal(nextStuckSyncRecoveryAt([fewAttempts, parked, aging], 100), 600_100);
  assert.equal(nextStuckSyncRecoveryAt([fewAttempts, parked, aging], 600_100), undefined);
});
