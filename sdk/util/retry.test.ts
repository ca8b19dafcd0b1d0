/*
 * Drives `retryOnErrorOrTimeout` through scripted attempts that hang, fail or answer late, and
 * checks the outcome and the connection's averages. `run` mocks the timers, hands each attempt the
 * next step and moves the clock on until the call settles. No test really waits for a time-out.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { type RetryOptions, retryOnErrorOrTimeout } from './retry';

const never = () => new Promise<never>(() => {});
const failure = new Error('refused');
const fail = () => Promise.reject(failure);

/** Runs one call on mocked time, a second at a step; `steps` are its attempts in order. */
async function run(t: TestContext, steps: (() => Promise<unknown>)[], opts?: RetryOptions) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const warn = t.mock.method(console, 'warn', () => {});
  const connection = { latencyMs: 100, errorRate: 0, closed: false };
  let attempts = 0;
  let outcome: unknown;
  // `this` is the connection, so a step can close it while it runs.
  const fn = () => steps[attempts++]!.call(connection);
  const keep = (value: unknown) => {
    outcome = value;
  };
  retryOnErrorOrTimeout({ fn, connection, opts }).then(keep, keep);
  // An outcome of `undefined` would keep this loop going for ever, so the steps have to end in
  // another value. `setImmediate` is not mocked and lets pending promises run before each tick.
  while (outcome === undefined) {
    await new Promise(setImmediate);
    t.mock.timers.tick(1000);
  }
  const warnings = warn.mock.calls.map((call) => call.arguments[0]);
  return { outcome, attempts, connection, warnings };
}

test('a silent peer is given three waits, and then counts as slow and unreliable', async (t) => {
  const { outcome, connection, warnings } = await run(t, [never, never, never]);
  assert.deepEqual(outcome, new Error('Timeout after 3 retries waiting for 3000ms'));
  // Three time-outs weigh 3 * 0.1 = 0.3: latency is 100 * 0.7 + 3000 * 0.3 = 970, and the error
  // rate 0.3.
  assert.deepEqual(
    [Math.round(connection.latencyMs), connection.errorRate.toFixed(3)],
    [970, '0.300'],
  );
  assert.equal(
    warnings[0],
    'Call failed, retrying: timeout is 3000ms, errorCount: 0 of 2, timeoutCount: 1 of 3. Last error:',
  );
});

test('errors and time-outs have a budget each, and the last error is passed on', async (t) => {
  const logFailure = t.mock.fn();
  // The third error exceeds the two retries allowed, while two time-outs are still within theirs.
  const { outcome, attempts } = await run(t, [fail, never, fail, never, fail], { logFailure });
  assert.deepEqual([outcome === failure, attempts], [true, 5]);
  assert.deepEqual(logFailure.mock.calls[0]?.arguments, [
    'Retry failed after 3 errors and 2 timeouts. Last error:',
    failure,
  ]);
});

test('the late answer of an attempt that timed out is taken, even a falsy one', async (t) => {
  const late = () => new Promise((resolve) => setTimeout(resolve, 4000, 0));
  const { outcome, attempts, connection } = await run(t, [late, never]);
  // The answer comes at 4000 ms but is seen when the second attempt times out at 6000: 100 * 0.9 +
  // 6000 * 0.1 = 690.
  assert.deepEqual([outcome, attempts, Math.round(connection.latencyMs)], [0, 2, 690]);
});

test('an error that must not be retried ends the call at once', async (t) => {
  const { outcome, attempts } = await run(t, [fail], { shouldRetry: () => false });
  assert.deepEqual([outcome === failure, attempts], [true, 1]);
});

test('a closed connection is not tried again', async (t) => {
  function closeAndHang(this: { closed: boolean }) {
    this.closed = true;
    return never();
  }
  const { outcome, connection } = await run(t, [closeAndHang]);
  assert.deepEqual([outcome, connection.errorRate], [new Error('connection has been closed'), 0.1]);
});
