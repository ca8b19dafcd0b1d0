const FIRST_DELAY_MS = 1000;
const LONGEST_DELAY_MS = 5 * 60_000;
// Devices that lost each other at the same moment should not all dial at the same moment.
const JITTER = 0.2;
/** A link that ends sooner counts as a failure: else it would be dialled every second for ever. */
export const STABLE_LINK_MS = 10_000;

/** When to try again: a second after the first failure, doubling to five minutes or another limit. */
export class Backoff {
  failures = 0;
  readonly #longestDelayMs: number;
  /** On the monotonic clock, so that setting the time back does not put the next try off. */
  #dueAt = 0;

  constructor(longestDelayMs = LONGEST_DELAY_MS) {
    this.#longestDelayMs = longestDelayMs;
  }

  get remainingMs(): number {
    return Math.max(0, this.#dueAt - performance.now());
  }

  fail(): void {
    const delayMs = Math.min(FIRST_DELAY_MS * 2 ** this.failures++, this.#longestDelayMs);
    this.#dueAt = performance.now() + delayMs * (1 - JITTER * Math.random());
  }

  reset(): void {
    this.failures = 0;
    this.#dueAt = 0;
  }
}
