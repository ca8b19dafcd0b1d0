/*
 * Repeats a call over a connection, with separate budgets for errors and time-outs, and feeds the
 * result into the connection's averages. Unless the caller sets a time-out, it follows from the
 * latency average, so slow peers get longer waits. Attempts start one after another, but one that
 * timed out stays pending and can still supply the answer during a later attempt.
 */
import { CONNECTION_CLOSED_MESSAGE, PeerDeviceConsts } from './peer-device-consts';

export interface ConnectionHealth {
  latencyMs: number;
  errorRate: number;
  readonly closed?: boolean;
}

export interface RetryOptions {
  timeout?: number;
  retriesOnError?: number;
  retriesOnTimeout?: number;
  shouldRetry?: (error: unknown) => boolean;
  logFailure?: (message: string, error: unknown) => void;
}

export interface RetriedCall<Result> {
  fn: () => Promise<Result>;
  connection: ConnectionHealth;
  opts?: RetryOptions;
}

type Failure = { error: unknown };

/** How much one call counts in a connection's moving averages. */
const SAMPLE_WEIGHT = 0.1;

/** Calls `fn` until it answers or a budget is spent, and keeps the connection's averages. */
export async function retryOnErrorOrTimeout<Result>({
  fn,
  connection,
  opts = {},
}: RetriedCall<Result>): Promise<Result> {
  const { RETRY_COUNT } = PeerDeviceConsts;
  const { retriesOnError = RETRY_COUNT, retriesOnTimeout = RETRY_COUNT } = opts;
  const timeoutMs = Math.round(opts.timeout ?? latencyToTimeoutMs(connection.latencyMs));
  const startedAtMs = Date.now();
  // An attempt that timed out is not cancelled, and its answer is as good as a later one's.
  const answers: Result[] = [];
  let errorCount = 0;
  let timeoutCount = 0;

  for (;;) {
    // Counting `answers` instead of testing the value lets a falsy answer through; `async` also
    // turns a throw inside `fn` into a rejection.
    const failure = await attempt(async () => answers.push(await fn()), timeoutMs);
    // Looked at before the failure, so a late answer wins even if the newest attempt failed.
    if (answers.length > 0) {
      connection.latencyMs = blend(connection.latencyMs, Date.now() - startedAtMs);
      connection.errorRate = blend(connection.errorRate, 0);
      return answers[0]!;
    }

    if (failure) errorCount++;
    else timeoutCount++;
    // A time-out on an open connection is not counted here: its share is added in one step when
    // the budget is spent, and is dropped if an answer comes.
    if (failure || connection.closed) connection.errorRate = blend(connection.errorRate, 1);
    // Without `shouldRetry` this compares `undefined` with `false`, so the error goes on to the
    // budget check.
    if (failure && opts.shouldRetry?.(failure.error) === false) throw failure.error;
    if (connection.closed) throw new Error(CONNECTION_CLOSED_MESSAGE);

    if (failure && errorCount > retriesOnError) {
      const message = `Retry failed after ${errorCount} errors and ${timeoutCount} timeouts. Last error:`;
      (opts.logFailure ?? console.error)(message, failure.error);
      throw failure.error;
    }
    if (timeoutCount > retriesOnTimeout) {
      const weight = SAMPLE_WEIGHT * timeoutCount;
      connection.errorRate = blend(connection.errorRate, 1, weight);
      connection.latencyMs = blend(connection.latencyMs, timeoutMs, weight);
      throw new Error(`Timeout after ${timeoutCount} retries waiting for ${timeoutMs}ms`);
    }
    console.warn(
      `Call failed, retrying: timeout is ${timeoutMs}ms, errorCount: ${errorCount} of ${retriesOnError}, timeoutCount: ${timeoutCount} of ${retriesOnTimeout + 1}. Last error:`,
      failure?.error,
    );
  }
}

function latencyToTimeoutMs(latencyMs: number): number {
  const { TIMEOUT_MIN, TIMEOUT_MAX } = PeerDeviceConsts;
  // Latency 100 gives 1000, raised to 3000; 500 gives 5000; 4000 gives 40,000, cut to 30,000.
  return Math.min(Math.max(latencyMs * 10, TIMEOUT_MIN), TIMEOUT_MAX);
}

/** Waits for `run` or for the time-out, and answers the failure if there was one. */
function attempt(run: () => Promise<unknown>, timeoutMs: number): Promise<Failure | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(undefined), timeoutMs);
    // After a time-out a late call changes nothing, as the promise is already resolved, and a late
    // rejection still counts as handled.
    const finish = (failure?: Failure) => {
      clearTimeout(timer);
      resolve(failure);
    };
    run().then(
      () => finish(),
      (error) => finish({ error }),
    );
  });
}

function blend(average: number, sample: number, weight = SAMPLE_WEIGHT): number {
  return average * (1 - weight) + sample * weight;
}
