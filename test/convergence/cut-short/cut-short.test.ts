/*
 * Cuts a person's action short after some number of disk writes and checks that it can still be
 * finished. The actions are gathered from three modules by export name, and tryCut registers one
 * test for each cut. In it, play gives the action a team of its own, cuts it, restarts the device,
 * looks, repeats the action if it is not there, and has it proved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scatteredRandom, seedsToRun } from '../../support/seeded-random';
import { Team } from '../last-word/team';
import type { Action } from './action';
import * as groups from './groups';
import * as invites from './invites';
import * as packages from './packages';

interface Cut {
  /** How many writes still reach the disk. */
  readonly writes: number;
  readonly how: 'killed' | 'on a full disk';
  /** Whether the person goes on at another of their devices, if they have one. */
  readonly isElsewhere: boolean;
}

/**
 * Keeps the exports that have an act. The export name is the key, so it has to be unique across
 * the three modules.
 */
const actions = new Map<string, Action>(
  [invites, groups, packages].flatMap((module) =>
    Object.entries(module).filter((entry): entry is [string, Action] => 'act' in entry[1]),
  ),
);
/** ACTIONS=founding,leaving tries only these. */
const names = process.env.ACTIONS?.split(',') ?? [...actions.keys()];

/** These have left something half before. */
for (const [name, writes] of [
  ['founding', 7],
  ['invitingAFormerMember', 1],
  ['revokingAllLinks', 2],
] as const) {
  // Tried whatever ACTIONS says.
  tryCut(name, { writes, how: 'killed', isElsewhere: false });
}

for (const seed of seedsToRun(40)) {
  const { below, pick } = scatteredRandom(seed);
  // Seeds in a row take the names in turn: with three names, seeds 4 and 5 take those at index 1
  // and 2.
  const name = names[seed % names.length]!;
  const how = pick(['killed', 'on a full disk'] as const);
  const cut = {
    writes: below(actions.get(name)!.mostWrites ?? 12),
    how,
    isElsewhere: below(3) === 0,
  };
  tryCut(name, cut, seed);
}

function tryCut(name: string, cut: Cut, seed?: number): void {
  const { writes, how, isElsewhere } = cut;
  const story = `${name}, ${how} after ${writes} writes${isElsewhere ? ', then elsewhere' : ''}`;
  test(`nothing stays half of ${story}`, async (t) => {
    for (const level of ['log', 'warn', 'error'] as const) t.mock.method(console, level, () => {});
    await play(actions.get(name)!, cut).catch((cause) => {
      // The seed picks an action by its place in the list, so the command must repeat ACTIONS to
      // pick the same one.
      const only = process.env.ACTIONS ? `ACTIONS=${process.env.ACTIONS} ` : '';
      const again = `${only}${seed === undefined ? '' : `SEED=${seed} `}npm test -- cut-short`;
      throw new Error(`${story}: ${cause.message}\nAgain: ${again}`, { cause });
    });
  });
}

/** What was acknowledged is there. Whatever is not can be done again by the same call, and then works. */
async function play(action: Action, { writes, how, isElsewhere }: Cut): Promise<void> {
  const { by, isLocal, prepare, act, isDone, prove } = action;
  const team = new Team();
  try {
    await team.found();
    await team.begin();
    await prepare?.(team);
    const device = by(team);
    const fate = how === 'killed' ? 'die' : 'fail';
    const isAcknowledged = await device.cutShort(() => act(team, device), writes, fate);
    await device.restart();

    // Stays on the same device if the action shows only there, or if the person has no second one.
    const next = (isElsewhere && !isLocal && device.human.devices[1]) || device;
    // Another device can show the work only after the two have met. They meet again below, so that
    // a repeat reaches the first device too.
    await team.meet(device, next);
    const isThere = await isDone(team, next);
    assert.ok(isThere || !isAcknowledged, 'it was acknowledged, and is gone');
    if (!isThere) await act(team, next);
    await team.meet(device, next);
    assert.ok(await isDone(team, next), 'it was done again, and is not there');
    await prove?.(team);
  } finally {
    await team.scrap();
  }
}
