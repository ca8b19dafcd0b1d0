import { BoundedMap } from '../../sdk/util/bounded-map';

export const RECORDS_PER_MINUTE = 120;
const MINUTE_MS = 60_000;
const MOST_SENDERS = 10_000;

/**
 * Limits how fast each member may hand us notifications. Every one is a popup and a lasting row on
 * all of the user's devices, and even a Reader may send them. A sender keeps what we refuse, and
 * offers it again later.
 */
export class SenderAllowance {
  readonly #minutesByUserId = new BoundedMap<string, { endsAt: number; count: number }>(
    MOST_SENDERS,
  );

  /** Counts one record, and fails when it is one too many. */
  spend(userId: string): void {
    const now = performance.now();
    const last = this.#minutesByUserId.get(userId);
    const minute = last && last.endsAt > now ? last : { endsAt: now + MINUTE_MS, count: 0 };
    this.#minutesByUserId.set(userId, minute);
    if (++minute.count > RECORDS_PER_MINUTE) {
      throw new Error('Too many notifications from this sender; try again later');
    }
  }
}
