import { LimitedQueue } from '../sdk/util/limited-queue';
import type { IsolateLimits } from './limits';

export type StartQueue = ReturnType<typeof createStartQueue>;

/** Starts the host's packages in the background, a few at a time, so that the machine stays usable. */
export function createStartQueue(limits: IsolateLimits) {
  const starts = new LimitedQueue(limits.backgroundStartsAtOnce);
  let opening: Promise<void> | undefined;
  return (start: () => Promise<unknown>): void => {
    opening ??= new Promise((open) => void setTimeout(open, limits.backgroundStartDelayMs).unref());
    starts.run(() => opening!.then(start)).catch(() => {}); // a start reports its own failure
  };
}
