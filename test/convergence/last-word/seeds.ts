import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seedsToRun } from '../../support/seeded-random';
import { play, shortened, stepsOf } from './history';

const FILE_COUNT = 4;

/** The files run side by side, each with its share of the seeds. */
export function playShare(fileNumber: number): void {
  const seeds = seedsToRun(16).filter((_, index) => index % FILE_COUNT === fileNumber - 1);
  for (const seed of seeds) {
    test(`what the people of history ${seed} meant stands`, async (t) => {
      for (const level of ['log', 'warn', 'error'] as const)
        t.mock.method(console, level, () => {});
      const outcome = await play(stepsOf(seed));
      if (outcome.faults.length === 0) return;
      const { faults, lines } = process.env.SEED ? await shortened(outcome) : outcome;
      const hint = `A shorter history: SEED=${seed} npm test -- last-word`;
      assert.fail([...faults, ...lines, hint].join('\n'));
    });
  }
}
