/*
 * Registers one test per history, drawn from seeds, recorded texts or STEPS, and fails it with the
 * faults, the story so far and a command that plays it again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silenceConsole } from '../../support/console';
import { seedsToRun } from '../../support/seeded-random';
import { play, type Step, shortened, stepsOf, stepsToText, textToSteps } from './history';
import { recordedHistories } from './recorded';

/**
 * Share numbers start at 1: number 2 plays the histories at 1, 5, 9 and so on, so a number above 4
 * would play none.
 */
const FILE_COUNT = 4;
const { NEW_SEEDS, SEED, STEPS } = process.env;

/** The files run side by side, each with its share of the histories. STEPS names the steps of a single one. */
export function playShare(fileNumber: number): void {
  for (const { name, steps } of historiesToPlay().filter(
    (_, at) => at % FILE_COUNT === fileNumber - 1,
  )) {
    test(`what the people of history ${name} meant stands`, async () => {
      silenceConsole();
      const outcome = await play(steps);
      if (outcome.faults.length === 0) return;
      const { faults, lines, steps: left } = SEED ? await shortened(outcome) : outcome;
      // Names of recorded histories become NaN, which is not above 0, so these print their steps
      // at once, while a seed is first to be run alone and shortened.
      const isLong = !SEED && Number(name) > 0;
      const hint = isLong ? `Shorter: SEED=${name}` : `Again: STEPS='${stepsToText(left)}'`;
      assert.fail([...faults, ...lines, `${hint} npm test -- last-word`].join('\n'));
    });
  }
}

function historiesToPlay(): { name: string; steps: readonly Step[] }[] {
  if (STEPS) return [{ name: 'of these steps', steps: textToSteps(STEPS) }];
  const ofSeeds = seedsToRun(16).map((seed) => ({ name: `${seed}`, steps: stepsOf(seed) }));
  if (SEED || NEW_SEEDS) return ofSeeds;
  const recorded = Object.entries(recordedHistories);
  return [...ofSeeds, ...recorded.map(([name, text]) => ({ name, steps: textToSteps(text) }))];
}
