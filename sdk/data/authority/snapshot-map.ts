import { simpleHash } from '../../util/simple-hash';

const BUCKET_COUNT = 256;

type Bucket<Value> = Map<string, Value> | undefined;

/** A map that hands out frozen views of itself without copying: a write copies only the one bucket it falls into. */
export class SnapshotMap<Value> {
  readonly #buckets: Bucket<Value>[] = new Array(BUCKET_COUNT);
  /** The buckets that no view has seen, which may be changed in place. */
  readonly #unsharedIndexes = new Set<number>();

  get(key: string): Value | undefined {
    return this.#buckets[bucketIndex(key)]?.get(key);
  }

  set(key: string, value: Value): void {
    this.#writableBucket(key).set(key, value);
  }

  delete(key: string): void {
    if (this.get(key) !== undefined) this.#writableBucket(key).delete(key);
  }

  /** The entries of this moment as `show` presents them, without those it has no answer for. */
  snapshot<Shown>(
    show: (value: Value) => Shown | undefined,
    compare?: (a: Value, b: Value) => number,
  ): ReadonlyMap<string, Shown> {
    this.#unsharedIndexes.clear();
    return new Snapshot(this.#buckets.slice(), show, compare);
  }

  #writableBucket(key: string): Map<string, Value> {
    const index = bucketIndex(key);
    const current = this.#buckets[index];
    if (current && this.#unsharedIndexes.has(index)) return current;
    const copy = new Map(current);
    this.#buckets[index] = copy;
    this.#unsharedIndexes.add(index);
    return copy;
  }
}

/** Answers look-ups from the buckets, and gathers and sorts them only for a caller who walks it. */
class Snapshot<Value, Shown> implements ReadonlyMap<string, Shown> {
  readonly #buckets: readonly Bucket<Value>[];
  readonly #show: (value: Value) => Shown | undefined;
  readonly #compare: ((a: Value, b: Value) => number) | undefined;
  #gathered: Map<string, Shown> | undefined;

  constructor(
    buckets: readonly Bucket<Value>[],
    show: (value: Value) => Shown | undefined,
    compare?: (a: Value, b: Value) => number,
  ) {
    this.#buckets = buckets;
    this.#show = show;
    this.#compare = compare;
  }

  get(key: string): Shown | undefined {
    const value = this.#buckets[bucketIndex(key)]?.get(key);
    return value === undefined ? undefined : this.#show(value);
  }

  has(key: string): boolean {
    return this.get(key) !== undefined;
  }

  get size(): number {
    return this.#gather().size;
  }

  keys() {
    return this.#gather().keys();
  }

  values() {
    return this.#gather().values();
  }

  entries() {
    return this.#gather().entries();
  }

  [Symbol.iterator]() {
    return this.entries();
  }

  forEach(visit: (value: Shown, key: string, map: ReadonlyMap<string, Shown>) => void): void {
    for (const [key, value] of this) visit(value, key, this);
  }

  #gather(): Map<string, Shown> {
    if (this.#gathered) return this.#gathered;
    const entries = this.#buckets.flatMap((bucket) => [...(bucket ?? [])]);
    const compare = this.#compare;
    if (compare) entries.sort(([, a], [, b]) => compare(a, b));
    this.#gathered = new Map();
    for (const [key, value] of entries) {
      const shown = this.#show(value);
      if (shown !== undefined) this.#gathered.set(key, shown);
    }
    return this.#gathered;
  }
}

function bucketIndex(key: string): number {
  return simpleHash(key) & (BUCKET_COUNT - 1);
}
