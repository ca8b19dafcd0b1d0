import type { IsolateLimits } from './limits';

/** Starts the host's packages in the background, a few at a time, so that the machine stays usable. */
export class StartQueue {
  readonly #limits: IsolateLimits;
  readonly #waiting: (() => Promise<unknown>)[] = [];
  #opening?: NodeJS.Timeout;
  #freeSlots = 0;

  constructor(limits: IsolateLimits) {
    this.#limits = limits;
  }

  /** A start reports its own failure. */
  add(start: () => Promise<unknown>): void {
    this.#waiting.push(start);
    this.#opening ??= setTimeout(
      () => this.#free(this.#limits.backgroundStartsAtOnce),
      this.#limits.backgroundStartDelayMs,
    ).unref();
    this.#free(0);
  }

  #free(slots: number): void {
    const starts = this.#waiting.splice(0, this.#freeSlots + slots);
    this.#freeSlots += slots - starts.length;
    const next = () => this.#free(1);
    for (const start of starts) start().then(next, next);
  }
}
