/** Runs the tasks of one key one after another. A failure reaches its own caller only. */
export class KeyedQueue<Key = string> {
  readonly #tailsByKey = new Map<Key, Promise<void>>();

  run<Result>(key: Key, task: () => Result | PromiseLike<Result>): Promise<Result> {
    const result = (this.#tailsByKey.get(key) ?? Promise.resolve()).then(task);
    const release = () => {
      if (this.#tailsByKey.get(key) === tail) this.#tailsByKey.delete(key);
    };
    const tail = result.then(release, release);
    this.#tailsByKey.set(key, tail);
    return result;
  }

  /** Completes when everything queued so far has settled. */
  async idle(): Promise<void> {
    await Promise.all(this.#tailsByKey.values());
  }
}
