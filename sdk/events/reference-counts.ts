/** How many holders each key has. A key that nobody holds takes no room. */
export class ReferenceCounts {
  readonly #countsByKey = new Map<string, number>();

  has(key: string): boolean {
    return this.#countsByKey.has(key);
  }

  keys(): Iterable<string> {
    return this.#countsByKey.keys();
  }

  raise(key: string): void {
    this.#countsByKey.set(key, (this.#countsByKey.get(key) ?? 0) + 1);
  }

  lower(key: string): void {
    const count = this.#countsByKey.get(key) ?? 0;
    if (count > 1) this.#countsByKey.set(key, count - 1);
    else this.#countsByKey.delete(key);
  }
}
