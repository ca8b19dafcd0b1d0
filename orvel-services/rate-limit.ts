import { RateLimiterMemory } from 'rate-limiter-flexible';
import { Refusal } from '../sdk/util/errors';

/** Counts one use under a key, such as an address, and refuses when there have been too many. */
export type RateLimit = (key: string, cost?: number) => Promise<void>;

const SECONDS = { minute: 60, hour: 3600, day: 86_400 };

export function rateLimit(points: number, per: keyof typeof SECONDS): RateLimit {
  const limiter = new RateLimiterMemory({ points, duration: SECONDS[per] });
  return async (key, cost = 1) => {
    await limiter.consume(key, cost).catch(() => {
      throw new Refusal('Too many requests; try again later');
    });
  };
}
