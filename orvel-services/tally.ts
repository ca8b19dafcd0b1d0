/** Counts what each key holds at the moment, up to a limit. */
export class Tally {
  readonly #limit: number;
  readonly #countsByKey = new Map<string, number>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Answers the function that gives the place back, or nothing when the key has its fill. */
  take(key: string): (() => void) | undefined {
    const count = this.#countsByKey.get(key) ?? 0;
    if (count >= this.#limit) return undefined;
    this.#countsByKey.set(key, count + 1);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      const rest = this.#countsByKey.get(key)! - 1;
      if (rest > 0) this.#countsByKey.set(key, rest);
      else this.#countsByKey.delete(key);
    };
  }
}
