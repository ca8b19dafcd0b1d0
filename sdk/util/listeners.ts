/** The listeners to one kind of happening. One that throws does not stop the others. */
export class Listeners<Args extends unknown[] = []> {
  readonly #failureText: string;
  readonly #listeners = new Set<(...args: Args) => void>();

  /** `failureText` is logged before the error of a listener that throws. */
  constructor(failureText: string) {
    this.#failureText = failureText;
  }

  add(listener: (...args: Args) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  notify(...args: Args): void {
    this.#call([...this.#listeners], args);
  }

  /** Notifies all and forgets them, for what happens only once, even if a listener makes it happen again. */
  notifyAndClear(...args: Args): void {
    const listeners = [...this.#listeners];
    this.#listeners.clear();
    this.#call(listeners, args);
  }

  #call(listeners: ((...args: Args) => void)[], args: Args): void {
    for (const listener of listeners) {
      try {
        listener(...args);
      } catch (error) {
        console.error(this.#failureText, error);
      }
    }
  }
}
