import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HybridLogicalClock } from './hybrid-logical-clock';
import { getTimestamp } from './timestamp';

test('stamps rise while the wall clock stands or goes back', () => {
  const wall = [1000, 1000, 500, 5000, 5000];
  const clock = new HybridLogicalClock({ now: () => wall.shift()! });
  assert.deepEqual([clock.tick(), clock.tick(), clock.tick()], [1000, 1001, 1002]);
  assert.equal(clock.tick(), 5000);
  clock.seed(9_000_000);
  clock.seed(NaN);
  assert.equal(clock.tick(), 9_000_001);
});

test('a remote stamp moves the clock only forward, and only within the skew limit', () => {
  const clock = new HybridLogicalClock({ now: () => 1000 });
  for (const time of [601_001, NaN, Infinity, '2000']) assert.equal(clock.observe(time), false);
  assert.equal(clock.value, 0);
  assert.ok(clock.observe(601_000) && clock.observe(5));
  assert.equal(clock.tick(), 601_001);
  assert.ok(new HybridLogicalClock({ maxSkewMs: Infinity }).observe(1e300));
});

test('a timestamp is later than the one before, until the wall clock is set back', (t) => {
  const readAt = (wallMs: number) => {
    t.mock.method(Date, 'now', () => wallMs);
    const timestamp = getTimestamp();
    t.mock.restoreAll();
    return timestamp;
  };
  const start = Date.now() + 50_000;
  const [first, second, third, later, setBack] = [0, 0, -500, 10, -10_000].map((ms) =>
    readAt(start + ms),
  );
  assert.deepEqual([first, later, setBack], [start, start + 10, start - 10_000]);
  assert.ok(start < second! && second! < third! && third! < start + 1);
});
