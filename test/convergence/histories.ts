import { test } from 'node:test';
import { World } from './world';

const SEEDS_IN_A_FILE = 250;

/** The files run side by side. With SEED set, each runs just that history. */
export function testHistories(fileNumber: number): void {
  const first = (fileNumber - 1) * SEEDS_IN_A_FILE + 1;
  const seeds = process.env.SEED
    ? [Number(process.env.SEED)]
    : Array.from({ length: SEEDS_IN_A_FILE }, (_, index) => first + index);

  test(`random histories ${seeds[0]} to ${seeds.at(-1)} converge with nothing lost`, async (t) => {
    // Not by the runner's mocks, which keep every call with its stack, and so every world.
    const [{ log, warn, error }, { random }] = [console, Math];
    t.after(() => {
      Object.assign(console, { log, warn, error });
      Math.random = random;
    });
    // Injected faults are logged, as real ones would be.
    for (const level of ['log', 'warn', 'error'] as const) console[level] = () => {};
    for (const seed of seeds) {
      const world = new World(seed);
      Math.random = () => world.below(2 ** 32) / 2 ** 32;
      await world.run().catch((cause) => {
        const command = `SEED=${seed} node scripts/test.mjs convergence-${fileNumber}`;
        throw new Error(`History ${seed} failed. Repeat it with: ${command}`, { cause });
      });
    }
  });
}
