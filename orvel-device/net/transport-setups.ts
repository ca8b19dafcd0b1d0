import { unrefTimer } from '../../sdk/util/timers';

export const MAX_INCOMING_SETUPS = 16;
export const SETUP_TIMEOUT_MS = 30_000;

/** Bounds the sockets that have connected but not yet proven who they are. */
export class TransportSetups {
  /** Oldest first. */
  readonly #cancellations = new Set<() => void>();

  /** Takes a slot and answers its release. `cancel` is called when the slot is taken away. */
  incoming(cancel: () => void): () => void {
    // The oldest goes, not the newest: idle sockets could otherwise lock every device out.
    const [cancelOldest] = this.#cancellations;
    if (this.#cancellations.size >= MAX_INCOMING_SETUPS) cancelOldest?.();

    const release = () => {
      clearTimeout(timer);
      this.#cancellations.delete(releaseAndCancel);
    };
    const releaseAndCancel = () => {
      release();
      cancel();
    };
    const timer = unrefTimer(setTimeout(releaseAndCancel, SETUP_TIMEOUT_MS));
    this.#cancellations.add(releaseAndCancel);
    return release;
  }

  dispose(): void {
    for (const cancel of this.#cancellations) cancel();
  }
}
