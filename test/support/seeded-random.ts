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

/** Plays a history for each seed of a run. `words` are those by which `npm test` finds the file. */
export async function playSeeds(
  count: number,
  words: string,
  play: (seed: number) => Promise<void>,
): Promise<void> {
  for (const seed of seedsToRun(count)) {
    await play(seed).catch((cause) => {
      throw new Error(`Repeat it with: SEED=${seed} npm test -- ${words}`, { cause });
    });
  }
}

export function seededRandom(seed: number): SeededRandom {
  let state = seed;
  const below = (limit: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
  return { below, pick: (items) => items[below(items.length)]! };
}
