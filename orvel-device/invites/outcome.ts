import type { DataBox } from '../../sdk/crypto/boxes';

/** What has become of somebody's message. */
export interface Outcome {
  /** This device cannot judge the message yet, so whoever has it should keep it. */
  readonly isDeferred?: boolean;
  /** For the sender, tried once. A refusal gets no row: strangers could fill the table with them. */
  readonly reply?: DataBox;
}

export const HANDLED: Outcome = {};
export const DEFERRED: Outcome = { isDeferred: true };
