/** Callers that wait for one thing, each with a time limit of its own. */
export class Waiters {
  readonly #awaited: string;
  readonly #settlers = new Set<(error?: unknown) => void>();

  constructor(awaited: string) {
    this.#awaited = awaited;
  }

  wait(timeoutMs: number): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (error?: unknown) => {
        clearTimeout(timer);
        this.#settlers.delete(settle);
        if (error === undefined) resolve();
        else reject(error);
      };
      const timer = setTimeout(
        () => settle(new Error(`Timed out waiting for ${this.#awaited}`)),
        timeoutMs,
      );
      this.#settlers.add(settle);
    });
  }

  /** Ends every wait. Given an error, they all fail with it. */
  settle(error?: unknown): void {
    for (const settle of [...this.#settlers]) settle(error);
  }
}
