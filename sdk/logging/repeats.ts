const REPEAT_WINDOW_MS = 5000;
const MAX_REPEATS = 10;

const LEADING_NOISE = /^(?:(?:\[[^\]]*\]|\d{4}-\d\d-\d\d[T ]\d\d:\d\d:\d\d\S*|error:)\s*)+/i;

/** In order of first sighting, so that the expired ones are always at the front. */
const sightingsByKey = new Map<string, { count: number; firstSeenAt: number }>();

/** Counts the message, and tells whether it has come too often lately: a logging loop would fill the store. */
export function isRepeatedTooOften(level: string, message: string, source: string): boolean {
  const now = Date.now();
  for (const [key, { firstSeenAt }] of sightingsByKey) {
    // Compared both ways: an entry from before the clock was set back would hold up all behind it.
    if (Math.abs(now - firstSeenAt) <= REPEAT_WINDOW_MS) break;
    sightingsByKey.delete(key);
  }
  const key = `${level}:${extractCoreMessage(message)}:${source}`;
  const sighting = sightingsByKey.get(key) ?? { count: 0, firstSeenAt: now };
  sightingsByKey.set(key, sighting);
  return ++sighting.count > MAX_REPEATS;
}

/** The message without the tags, times and "Error:" that others have put in front of it. */
export function extractCoreMessage(text: string): string {
  return text.replace(LEADING_NOISE, '').trim();
}
