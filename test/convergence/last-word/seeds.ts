import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../support/console';
import { seedsToRun } from '../../support/seeded-random';
import { play, shortened, stepsOf, stepsToText, textToSteps } from './history';

const FILE_COUNT = 4;
const { SEED, STEPS } = process.env;

/** The files run side by side, each with its share of the histories. STEPS names the steps of a single one. */
export function playShare(fileNumber: number): void {
  const histories = STEPS
    ? [{ name: 'of these steps', steps: textToSteps(STEPS) }]
    : seedsToRun(16).map((seed) => ({ name: `${seed}`, steps: stepsOf(seed) }));
  for (const { name, steps } of histories.filter((_, at) => at % FILE_COUNT === fileNumber - 1)) {
    test(`what the people of history ${name} meant stands`, async () => {
      silenceConsole();
      const outcome = await play(steps);
      if (outcome.faults.length === 0) return;
      const { faults, lines, steps: left } = SEED ? await shortened(outcome) : outcome;
      const hint = SEED || STEPS ? `Again: STEPS='${stepsToText(left)}'` : `Shorter: SEED=${name}`;
      assert.fail([...faults, ...lines, `${hint} npm test -- last-word`].join('\n'));
    });
  }
}
