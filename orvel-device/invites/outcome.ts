import type { DataBox } from '../../sdk/crypto/boxes';

/** What has become of somebody's message. */
export interface Outcome {
  /** Set when this device cannot judge the message yet, so that whoever has it should keep it. */
  readonly isDeferred?: boolean;
  /** An answer for the sender, sent once at most. A refusal gets no row: strangers could fill the table with them. */
  readonly reply?: DataBox;
}

export const HANDLED: Outcome = {};
export const DEFERRED: Outcome = { isDeferred: true };
