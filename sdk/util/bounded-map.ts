/** Keeps the newest `limit` values by key. Peers choose the keys, and could fill our memory. */
export class BoundedMap<Key, Value> {
  readonly #limit: number;
  readonly #values = new Map<Key, Value>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  get size(): number {
    return this.#values.size;
  }

  has(key: Key): boolean {
    return this.#values.has(key);
  }

  get(key: Key): Value | undefined {
    return this.#values.get(key);
  }

  /** The kept value, or else the one that `make` gives, kept from now on. */
  getOrMake(key: Key, make: (key: Key) => Value): Value {
    const kept = this.#values.get(key);
    if (kept !== undefined) return kept;
    const made = make(key);
    this.set(key, made);
    return made;
  }

  set(key: Key, value: Value): void {
    this.#values.delete(key); // moves the key to the newest end
    this.#values.set(key, value);
    if (this.#values.size > this.#limit) this.#dropOldest();
  }

  delete(key: Key): boolean {
    return this.#values.delete(key);
  }

  values(): IterableIterator<Value> {
    return this.#values.values();
  }

  clear(): void {
    this.#values.clear();
  }

  #dropOldest(): void {
    const oldest = this.#values.keys().next();
    if (!oldest.done) this.#values.delete(oldest.value);
  }
}
