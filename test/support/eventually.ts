import { setTimeout as sleep } from 'node:timers/promises';

// Not a measure of speed: far above what a loaded machine needs, it only turns a hang into a failure.
const GIVE_UP_MS = 120_000;
const POLL_MS = 10;

/** Repeats `attempt` until it stops throwing, and answers what it gave. */
export async function eventually<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  const deadline = performance.now() + Number(process.env.ORVEL_TEST_GIVE_UP_MS ?? GIVE_UP_MS);
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (performance.now() > deadline) throw error;
      await sleep(POLL_MS);
    }
  }
}
