import { platform } from './platform';

/** A look takes half as long as a call to a package, and far longer where the system keeps no name of its zone. */
const LOOK_EVERY_MS = 1000;

let timeZone: string | undefined;
let lookedAtMs = 0;

/**
 * Moves this process to the computer's present time zone, and answers its name. By itself, a process keeps the zone
 * that it first saw, but a laptop travels while Orvel runs.
 */
export function followTimeZone(): string {
  const nowMs = performance.now();
  if (!timeZone || nowMs - lookedAtMs >= LOOK_EVERY_MS) {
    lookedAtMs = nowMs;
    const env = platform.process?.env;
    // Node looks at the system again when this variable is deleted, even if there was none. One that the user has
    // set stays.
    if (env && env.TZ === undefined) delete env.TZ;
    timeZone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
  }
  return timeZone;
}
