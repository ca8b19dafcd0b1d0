/*
 * Starts month-long timers twice: on the platform's real clock, to see that none fires at once,
 * and on a mocked clock that is moved through 61 days.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSandboxTimers } from './timers';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

function startLongTimers() {
  const fired: string[] = [];
  const { setTimeout, setInterval, dispose } = createSandboxTimers(console.error);
  setTimeout(() => fired.push('once'), 30 * DAY_MS);
  setInterval(() => fired.push('monthly'), 30 * DAY_MS);
  setInterval(() => fired.push('never'), Number.POSITIVE_INFINITY);
  return { fired, dispose };
}

test("a package's timer of more than 25 days fires when it is due, and not at once", async (t) => {
  const real = startLongTimers();
  await new Promise((resolve) => setTimeout(resolve, 5)); // begun later, and longer than "at once"
  real.dispose();
  assert.deepEqual(real.fired, []);

  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'] });
  const { fired } = startLongTimers();
  // The mocked clock only moves forward, so the days must ascend. A delay of 30 days is longer
  // than one platform timer of about 24.9 days, so it takes two chained steps.
  const firedBy = (day: number) => {
    while (Date.now() < day * DAY_MS) t.mock.timers.tick(HOUR_MS);
    return fired.join();
  };
  assert.deepEqual([29, 31, 59, 61].map(firedBy), [
    '',
    'once,monthly',
    'once,monthly',
    'once,monthly,monthly',
  ]);
});
