import { setTimeout as sleep } from 'node:timers/promises';

/** Not a measure of speed: it only turns a hang into a failure. A busy machine has taken two minutes to make a package. */
export const GIVE_UP_MS = Number(process.env.ORVEL_TEST_GIVE_UP_MS ?? 300_000);
const POLL_MS = 10;

/** Repeats `attempt` until it stops throwing, and answers what it gave. */
export async function eventually<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  const deadline = performance.now() + GIVE_UP_MS;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (performance.now() > deadline) throw error;
      await sleep(POLL_MS);
    }
  }
}
