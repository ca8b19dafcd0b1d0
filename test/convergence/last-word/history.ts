import { GroupMemberRole } from '../../../sdk/system/levels';
import { seededRandom } from '../../support/seeded-random';
import { role, setRole } from './deeds/roles';
import { list, note, page, setting, startLists } from './deeds/texts';
import { clock, restart, rotate } from './deeds/troubles';
import { Team } from './team';

/** What people decide about. A new deed belongs here, or below, and nowhere else. */
const DECISIONS = { note, page, setting, list, role };
/** What happens to them meanwhile. */
const TROUBLES = { restart, rotate, clock };
const DEEDS = { ...DECISIONS, ...TROUBLES };

type DeedName = keyof typeof DEEDS;

/** Names no outcome of an earlier one, so a history can be played again without some of them. */
export interface Step {
  readonly what: DeedName | 'meet';
  readonly afterMs: number;
  readonly by: number;
  /** Whom they meet. */
  readonly other: number;
  readonly choice: number;
}

export interface Outcome {
  readonly steps: readonly Step[];
  /** What stands against somebody's will. */
  readonly faults: readonly string[];
  readonly lines: readonly string[];
}

const [MINUTE_MS, HOUR_MS, DAY_MS] = [60_000, 3_600_000, 86_400_000];

/** A history has few topics and troubles, so that they meet often. */
export function stepsOf(seed: number): Step[] {
  const { below, pick } = seededRandom(Math.imul(seed, 0x9e3779b1)); // neighbours would begin alike
  const namesOf = <Deeds extends object>(deeds: Deeds) => Object.keys(deeds) as (keyof Deeds)[];
  const topics = [pick(namesOf(DECISIONS)), pick(namesOf(DECISIONS))];
  const troubles = namesOf(TROUBLES).filter(() => below(2) > 0);
  const trouble = () => pick<DeedName>(troubles.length > 0 ? troubles : topics);
  return Array.from({ length: 20 + below(30) }, () => ({
    what: pick([...topics, ...topics, trouble(), 'meet', 'meet', 'meet'] as const),
    afterMs: pick([MINUTE_MS, HOUR_MS, DAY_MS, 20 * DAY_MS]) * (1 + below(3)),
    by: pick([0, 0, 1, 1, 2, 3, 4, 5]),
    other: pick([0, 0, 1, 1, 2, 3, 4, 5]),
    choice: below(1000),
  }));
}

export async function play(steps: readonly Step[]): Promise<Outcome> {
  const team = new Team();
  const refusals: string[] = [];
  try {
    await team.found();
    await setRole(team, team.devices[0]!, team.guests[0]!, GroupMemberRole.Reader);
    await team.letHappen();
    await startLists(team);
    await team.begin();
    for (const { what, afterMs, by, other, choice } of steps) {
      if (afterMs >= 10 * DAY_MS || choice % 3 === 0) await team.letHappen();
      team.time += afterMs;
      const device = team.devices[by]!;
      if (choice % 2 > 0) await device.run(() => device.keepUp());
      const deed =
        what === 'meet'
          ? team.meet(device, team.devices[other]!)
          : DEEDS[what](team, device, choice);
      // Everybody has the role for all that they do here.
      await deed.catch((error) => {
        refusals.push(`${team.tell(device, 'is refused')}: ${error.message}`);
      });
    }
    await team.letHappen();
    return { steps, faults: [...refusals, ...(await team.end())], lines: team.lines };
  } finally {
    await team.scrap();
  }
}

/** Leaves out whatever the first fault does not need. */
export async function shortened(outcome: Outcome): Promise<Outcome> {
  const outlineOf = (fault = '') => fault.replace(/text \d+/g, 'text').split(':')[0];
  const outline = outlineOf(outcome.faults[0]);
  let shortest = outcome;
  for (let size = outcome.steps.length >> 1; size > 0; size >>= 1) {
    for (let from = 0; from < shortest.steps.length; ) {
      const shorter = await play(shortest.steps.toSpliced(from, size));
      if (shorter.faults.some((fault) => outlineOf(fault) === outline)) shortest = shorter;
      else from += size;
    }
  }
  return shortest;
}
