export interface SeededRandom {
  /** From 0 up to, but without, `limit`. */
  below(limit: number): number;
  pick<Item>(items: readonly Item[]): Item;
}

/** The seeds of one run: the one that SEED names, else `count` new ones. */
export function seedsToRun(count: number): number[] {
  if (process.env.SEED) return [Number(process.env.SEED)];
  return Array.from({ length: count }, () => Math.floor(Math.random() * 2 ** 31));
}

export function seededRandom(seed: number): SeededRandom {
  let state = seed;
  const below = (limit: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
  return { below, pick: (items) => items[below(items.length)]! };
}
