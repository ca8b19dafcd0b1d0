/** Hands out first whichever of its items comes first by `compare`, however many there are. */
export class PriorityQueue<Item> {
  readonly #compare: (a: Item, b: Item) => number;
  /** A binary heap: no item comes before the one at half its place. */
  readonly #heap: Item[] = [];

  constructor(compare: (a: Item, b: Item) => number) {
    this.#compare = compare;
  }

  add(item: Item): void {
    let place = this.#heap.length;
    while (place > 0) {
      const parentPlace = (place - 1) >> 1;
      const parent = this.#heap[parentPlace]!;
      if (this.#compare(parent, item) <= 0) break;
      this.#heap[place] = parent;
      place = parentPlace;
    }
    this.#heap[place] = item;
  }

  /** Whatever would be taken next. */
  get first(): Item | undefined {
    return this.#heap[0];
  }

  take(): Item | undefined {
    const [first] = this.#heap;
    const last = this.#heap.pop();
    if (last !== undefined && this.#heap.length > 0) this.#sink(last);
    return first;
  }

  /** Puts the item in at the top, and below whatever comes before it. */
  #sink(item: Item): void {
    const heap = this.#heap;
    let place = 0;
    for (;;) {
      const left = 2 * place + 1;
      const right = left + 1;
      const isRightFirst = right < heap.length && this.#compare(heap[right]!, heap[left]!) < 0;
      const childPlace = isRightFirst ? right : left;
      if (childPlace >= heap.length || this.#compare(item, heap[childPlace]!) <= 0) break;
      heap[place] = heap[childPlace]!;
      place = childPlace;
    }
    heap[place] = item;
  }
}
