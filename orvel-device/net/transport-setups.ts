import { groupBy } from '../../sdk/util/group-by';
import { unrefTimer } from '../../sdk/util/timers';

/** The incoming sockets that are set up at once. With fewer, silent ones from each address of a home network could take all slots. */
export const MAX_INCOMING_SETUPS = 256;
/** The connections of other people that are looked up at once. Each may have sent megabytes by then. */
export const MAX_ADMISSIONS = 16;
export const SETUP_TIMEOUT_MS = 30_000;

interface Setup {
  readonly source: string;
  readonly cancel: () => void;
}

/** Bounds the sockets that have connected but are no link yet. */
export class TransportSetups {
  readonly #maxCount: number;
  /** Oldest first. */
  readonly #setups = new Set<Setup>();

  constructor(maxCount = MAX_INCOMING_SETUPS) {
    this.#maxCount = maxCount;
  }

  /**
   * Takes a slot and answers its release. `cancel` is called when the slot is taken away. `source`
   * is whatever tells callers apart before they say who they are, such as their address.
   */
  incoming(cancel: () => void, source = ''): () => void {
    const release = () => {
      clearTimeout(timer);
      this.#setups.delete(setup);
    };
    const setup: Setup = {
      source,
      cancel: () => {
        release();
        cancel();
      },
    };
    const timer = unrefTimer(setTimeout(setup.cancel, SETUP_TIMEOUT_MS));
    this.#setups.add(setup);
    if (this.#setups.size > this.#maxCount) this.#oldestOfBusiestSource()?.cancel();
    return release;
  }

  dispose(): void {
    for (const { cancel } of this.#setups) cancel();
  }

  /** Idle sockets, or one neighbour who opens hundreds a second, could otherwise lock everybody out. */
  #oldestOfBusiestSource(): Setup | undefined {
    const groups = [...groupBy(this.#setups, ({ source }) => source).values()];
    return groups.reduce((busiest, group) => (group.length > busiest.length ? group : busiest))[0];
  }
}
