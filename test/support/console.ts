import type { TestContext } from 'node:test';
import { format } from 'node:util';

/** Keeps the console quiet for one test, and answers a reader of what was written to it. */
export function captureConsole(t: TestContext): () => string {
  const calls: unknown[][] = [];
  for (const method of ['log', 'warn', 'error'] as const) {
    t.mock.method(console, method, (...args: unknown[]) => void calls.push(args));
  }
  return () => calls.map((args) => format(...args)).join('\n');
}

/** Silences `console.error` alone, and answers what lists the first argument of each call so far. */
export function captureErrors(t: TestContext): () => unknown[] {
  const { mock } = t.mock.method(console, 'error', () => {});
  return () => mock.calls.map((call) => call.arguments[0]);
}

/**
 * For the rest of the process, so for a file that plays histories. The runner's mocks keep every call with its stack,
 * and so all the stores of every history.
 */
export function silenceConsole(): void {
  for (const method of ['log', 'warn', 'error'] as const) console[method] = () => {};
}
