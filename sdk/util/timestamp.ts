const MAX_LEAD_MS = 1000;
const STEP_MS = 1 / 1024;

let latest = 0;

/** The wall clock, but each time later than the last, unless it has been set back by more than a second. */
export function getTimestamp(): number {
  const now = Date.now();
  latest = latest > now + MAX_LEAD_MS ? now : Math.max(now, latest + STEP_MS);
  return latest;
}
