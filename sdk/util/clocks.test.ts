/*
 * Checks the two sources of time with hand-fed readings, so that no result hangs on the real time.
 * `HybridLogicalClock` gets its readings through `now`; `getTimestamp` is called without one, so
 * its tests replace `Date.now` and `performance.now`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HybridLogicalClock } from './hybrid-logical-clock';
import { getTimestamp } from './timestamp';

test('stamps rise while the wall clock stands or goes back', () => {
  const wall = [1000, 1000, 500, 5000, 5000];
  // Each tick uses up one reading: at 500 the clock still gives 1001 + 1 = 1002. Seeding uses
  // none.
  const clock = new HybridLogicalClock({ now: () => wall.shift()! });
  assert.deepEqual([clock.tick(), clock.tick(), clock.tick()], [1000, 1001, 1002]);
  assert.equal(clock.tick(), 5000);
  clock.seed(9_000_000);
  clock.seed(NaN);
  assert.equal(clock.tick(), 9_000_001);
});

test('a remote stamp moves the clock only forward, and only within the skew limit', () => {
  const clock = new HybridLogicalClock({ now: () => 1000 });
  // At time 1000 the default limit ends at 601_000. The text '2000' is refused for its type,
  // though its number would fit.
  for (const time of [601_001, NaN, Infinity, '2000']) assert.equal(clock.observe(time), false);
  assert.equal(clock.value, 0);
  assert.ok(clock.observe(601_000) && clock.observe(5));
  assert.equal(clock.tick(), 601_001);
  assert.ok(new HybridLogicalClock({ maxSkewMs: Infinity }).observe(1e300));
});

test('the timestamp follows the monotonic clock until the wall clock jumps', (t) => {
  const readAt = (wallMs: number, monotonicMs: number) => {
    t.mock.method(Date, 'now', () => wallMs);
    t.mock.method(performance, 'now', () => monotonicMs);
    const timestamp = getTimestamp();
    t.mock.restoreAll();
    return timestamp;
  };
  // A wall clock that falls back by 500 is passed over, and the 0.25 of the monotonic clock is
  // added; the far larger fall to 40_000 is followed.
  assert.deepEqual(
    [readAt(50_000, 10), readAt(49_500, 10.25), readAt(40_000, 11), readAt(40_000, 11.5)],
    [50_000, 50_000.25, 40_000, 40_000.5],
  );
});

test('a process that is held up as it first reads the time does not lag behind from then on', (t) => {
  let nowMs = 60_000;
  let holdUpsMs = [200, 70];
  t.mock.method(performance, 'now', () => nowMs);
  t.mock.method(Date, 'now', () => {
    // Taken before the hold-up, so the reading is already 200 or 70 ms old when the caller gets
    // it.
    const readMs = nowMs;
    nowMs += holdUpsMs.shift() ?? 0;
    return readMs;
  });
  getTimestamp();
  holdUpsMs = [];
  assert.equal(getTimestamp(), nowMs);
});
