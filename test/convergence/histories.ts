import { test } from 'node:test';
import { silenceConsole } from '../support/console';
import { seedsToRun } from '../support/seeded-random';
import { World } from './world';

const FILE_COUNT = 4;

/** The files run side by side, each with its share of the histories. */
export function testHistories(fileNumber: number): void {
  const seeds = seedsToRun(1000).filter((_, at) => at % FILE_COUNT === fileNumber - 1);

  test(`${seeds.length} random histories converge with nothing lost`, async (t) => {
    const { random } = Math;
    t.after(() => {
      Math.random = random;
    });
    silenceConsole(); // injected faults are logged, as real ones would be
    for (const seed of seeds) {
      const world = new World(seed);
      Math.random = () => world.below(2 ** 32) / 2 ** 32;
      await world.run().catch((cause) => {
        const command = `SEED=${seed} npm test -- convergence-1`;
        throw new Error(`History ${seed} failed. Repeat it with: ${command}`, { cause });
      });
    }
  });
}
