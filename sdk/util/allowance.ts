import { BoundedMap } from './bounded-map';

const MOST_KEYS = 10_000;

/** Lets each key do something so many times in a period. The count starts anew when that is over. */
export class Allowance {
  readonly #limit: number;
  readonly #periodMs: number;
  readonly #periodsByKey = new BoundedMap<string, { endsAt: number; count: number }>(MOST_KEYS);

  constructor(limit: number, periodMs: number) {
    this.#limit = limit;
    this.#periodMs = periodMs;
  }

  /** Counts one, and answers whether it is still allowed. */
  take(key: string): boolean {
    const now = performance.now();
    const last = this.#periodsByKey.get(key);
    const period = last && last.endsAt > now ? last : { endsAt: now + this.#periodMs, count: 0 };
    this.#periodsByKey.set(key, period);
    return ++period.count <= this.#limit;
  }
}
