export interface SeededRandom {
  /** From 0 up to, but without, `limit`. */
  below(limit: number): number;
  pick<Item>(items: readonly Item[]): Item;
}

/**
 * The seeds of one run: the same `count` each time, so that a run tells of the change that is tested. SEED names
 * a single one, and NEW_SEEDS how many new ones to look for faults with.
 */
export function seedsToRun(count: number): number[] {
  const { SEED, NEW_SEEDS } = process.env;
  if (SEED) return [Number(SEED)];
  if (!NEW_SEEDS) return Array.from({ length: count }, (_, index) => index + 1);
  return Array.from({ length: Number(NEW_SEEDS) }, () => Math.floor(Math.random() * 2 ** 31));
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

/** Of `seededRandom`, the draws at an even distance resemble each other. Here none has to do with any other. */
export function scatteredRandom(seed: number): SeededRandom {
  let count = 0;
  const below = (limit: number) => {
    let bits = Math.imul(seed, 0x9e3779b1) + Math.imul(++count, 0x85ebca6b);
    for (const factor of [0x7feb352d, 0x846ca68b]) {
      bits = Math.imul(bits ^ (bits >>> 16), factor);
    }
    return Math.floor((((bits ^ (bits >>> 15)) >>> 0) / 2 ** 32) * limit);
  };
  return { below, pick: (items) => items[below(items.length)]! };
}
