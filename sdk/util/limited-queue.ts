/** Runs tasks in their order, at most `limit` at a time. A failure reaches its own caller only. */
export class LimitedQueue {
  readonly #starts = new Set<() => void>();
  #room: number;

  constructor(limit: number) {
    this.#room = limit;
  }

  get waitingCount(): number {
    return this.#starts.size;
  }

  async run<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.#room > 0) this.#room--;
    else await new Promise<void>((start) => this.#starts.add(start));
    try {
      return await task();
    } finally {
      this.#passOn();
    }
  }

  #passOn(): void {
    const [start] = this.#starts;
    if (!start) {
      this.#room++;
      return;
    }
    this.#starts.delete(start);
    start();
  }
}
