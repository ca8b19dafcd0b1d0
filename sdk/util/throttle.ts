import { unrefTimer } from './timers';

/** Runs at once after a quiet time, and then at most once in each interval. No request is lost. */
export class Throttle {
  readonly #run: () => void;
  readonly #intervalMs: number;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isRequested = false;

  constructor(run: () => void, intervalMs: number) {
    this.#run = run;
    this.#intervalMs = intervalMs;
  }

  request(): void {
    this.#isRequested = this.#timer !== undefined;
    if (this.#isRequested) return;
    this.#timer = unrefTimer(
      setTimeout(() => {
        this.#timer = undefined;
        if (this.#isRequested) this.request();
      }, this.#intervalMs),
    );
    this.#run();
  }

  dispose(): void {
    clearTimeout(this.#timer);
  }
}
