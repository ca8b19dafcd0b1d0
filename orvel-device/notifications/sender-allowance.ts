import { Allowance } from '../../sdk/util/allowance';

export const RECORDS_PER_MINUTE = 120;

/**
 * Limits how fast each member, and the packages of each group, may hand us notifications. Every one is a popup
 * and a lasting row on all of the user's devices, and even a Reader may send them. Another member's device keeps
 * what we refuse, and offers it again later.
 */
export class SenderAllowance {
  readonly #records = new Allowance(RECORDS_PER_MINUTE, 60_000);

  /** Counts one record, and fails when it is one too many. */
  spend(senderId: string): void {
    if (this.#records.take(senderId)) return;
    throw new Error('Too many notifications from this sender; try again later');
  }
}
