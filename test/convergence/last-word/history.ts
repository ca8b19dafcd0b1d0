import { GroupMemberRole } from '../../../sdk/system/levels';
import { scatteredRandom } from '../../support/seeded-random';
import type { Deed } from './deeds/deed';
import {
  brokenOff,
  guest,
  letLettersArrive,
  link,
  role,
  setRole,
  settle,
} from './deeds/memberships';
import { picture, startPictures, weeks } from './deeds/pictures';
import { describe, release, startReleases, withdraw } from './deeds/releases';
import { list, note, page, secret, setting, shade, startList } from './deeds/texts';
import { backup, clock, loss, recovery, restart, rotate } from './deeds/troubles';
import { type Device, keepFilesOfActing } from './device';
import { Team } from './team';

/** What people decide about, and the deeds by which they do. A new deed belongs here, or below. */
const TOPICS = {
  note: { note },
  page: { page },
  setting: { setting },
  list: { list },
  secret: { secret },
  shade: { shade },
  releases: { release, describe, withdraw },
  pictures: { picture, weeks },
  role: { role },
  members: { role, brokenOff, link, settle, guest },
};
/** What happens to them meanwhile. */
const TROUBLES = { restart, rotate, clock, backup, loss, recovery };
const DEEDS = Object.assign({}, TROUBLES, ...Object.values(TOPICS)) as Record<string, Deed>;

/** Names no outcome of an earlier one, so a history can be played again without some of them. */
export interface Step {
  /** The name of a deed, or 'meet'. */
  readonly what: string;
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

/** TOPICS=members,list tries only these. */
const topicNames = process.env.TOPICS?.split(',') ?? Object.keys(TOPICS);
const troubleNames = process.env.TROUBLES?.split(',') ?? Object.keys(TROUBLES);

/** A history has few topics and troubles, so that they meet often. */
export function stepsOf(seed: number): Step[] {
  const { below, pick } = scatteredRandom(seed);
  const topics = [pick(topicNames), pick(topicNames)].map((name) =>
    Object.keys(TOPICS[name as keyof typeof TOPICS]),
  );
  const troubles = troubleNames.filter(() => below(2) > 0);
  return Array.from({ length: 20 + below(30) }, () => {
    const decision = pick(pick(topics));
    const trouble = troubles.length > 0 ? pick(troubles) : decision;
    return {
      what: pick([decision, decision, decision, decision, trouble, 'meet', 'meet', 'meet']),
      afterMs: pick([MINUTE_MS, HOUR_MS, DAY_MS, 20 * DAY_MS]) * (1 + below(3)),
      by: pick([0, 0, 1, 1, 2, 3, 4, 5]),
      other: pick([0, 0, 1, 1, 2, 3, 4, 5]),
      choice: below(1000),
    };
  });
}

/** Such as "note 60 0 1 653": by whom, with whom and with which choice, after so many minutes. */
export function stepsToText(steps: readonly Step[]): string {
  return steps
    .map(({ what, afterMs, by, other, choice }) =>
      [what, afterMs / MINUTE_MS, by, other, choice].join(' '),
    )
    .join(', ');
}

export function textToSteps(text: string): Step[] {
  return text.split(', ').map((step) => {
    const [what = '', ...numbers] = step.split(' ');
    const [minutes = 0, by = 0, other = 0, choice = 0] = numbers.map(Number);
    return { what, afterMs: minutes * MINUTE_MS, by, other, choice };
  });
}

export async function play(steps: readonly Step[]): Promise<Outcome> {
  const team = new Team();
  keepFilesOfActing();
  const refusals: string[] = [];
  try {
    await team.found();
    await setRole(team, team.devices[0]!, team.guests[0]!, GroupMemberRole.Reader);
    await letLettersArrive(team, 2);
    for (const human of team.humans) await startList(human);
    await startReleases(team);
    startPictures(team);
    await team.begin();
    // Everybody has the role for all that they do here. Only whoever has heard of an Admin's new key, and not yet
    // of what that has signed anew, is out until then.
    const attempt = (deed: Promise<void>, by?: Device) =>
      deed.catch(async (error) => {
        if (by && !(await by.counts(by))) return void team.tell(by, 'is out for now');
        refusals.push(`somebody is refused: ${error.message}, after ${team.lines.at(-1)}`);
      });
    for (const { what, afterMs, by, other, choice } of steps) {
      const isTimeForLetters = afterMs >= 10 * DAY_MS || choice % 3 === 0;
      if (isTimeForLetters) await attempt(letLettersArrive(team, choice));
      team.time += afterMs;
      const device = team.devices[by]!;
      if (choice % 2 > 0) await device.run(() => device.keepUp());
      const isMeeting = what === 'meet';
      await attempt(
        isMeeting ? team.meet(device, team.devices[other]!) : DEEDS[what]!(team, device, choice),
        device,
      );
    }
    await attempt(letLettersArrive(team, 2));
    await team.comeToRest();
    // Some letters had come to a device that had not heard yet of what they answer.
    if (!team.post.isEmpty) {
      await attempt(letLettersArrive(team, 2));
      await team.comeToRest();
    }
    const faults = [...refusals, ...(await team.strangers()), ...(await team.faults())];
    return { steps, faults, lines: team.lines };
  } finally {
    await team.scrap();
  }
}

/** Leaves out whatever the first fault does not need. */
export async function shortened(outcome: Outcome): Promise<Outcome> {
  const outlineOf = (fault = '') => fault.replace(/(text|picture) \d+/g, '$1').split(':')[0];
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
