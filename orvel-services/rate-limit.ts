import { Refusal } from '../sdk/util/errors';

/** Counts one use under a key, such as an address, and refuses when there have been too many. */
export type RateLimit = (key: string, cost?: number) => Promise<void>;

const PERIODS_MS = { minute: 60_000, hour: 3_600_000, day: 86_400_000 };

/**
 * All keys begin their next period together, and are forgotten with the last one. Until then none is:
 * with a bound on them, a caller could wipe a count out by making up others.
 */
export function rateLimit(limit: number, per: keyof typeof PERIODS_MS): RateLimit {
  const usesByKey = new Map<string, number>();
  let endsAt = 0;
  return async (key, cost = 1) => {
    if (performance.now() >= endsAt) {
      usesByKey.clear();
      endsAt = performance.now() + PERIODS_MS[per];
    }
    const uses = (usesByKey.get(key) ?? 0) + cost;
    usesByKey.set(key, uses);
    if (uses > limit) throw new Refusal('Too many requests; try again later');
  };
}
