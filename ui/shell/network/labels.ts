/**
 * Turns names, ids and times into the short texts of the network popover. Neither function touches
 * shared state, and the current time can be passed in.
 */
export interface IdentityLabel {
  text: string;
  isId: boolean;
  tooltip: string;
}

const NOW_SECONDS = 45;
const UNITS = [
  ['year', 365 * 86_400],
  ['month', 30 * 86_400],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** A user or a device by its name, else by the two ends of its id. */
export function connectionIdentityLabel(name: string | undefined, id: string): IdentityLabel {
  const text = name?.trim();
  if (text) return { text, isId: false, tooltip: text };
  return {
    text: id.length > 9 ? `${id.slice(0, 4)}…${id.slice(-4)}` : id,
    isId: true,
    tooltip: id,
  };
}

export function formatRelativeSyncTime(time: number | string, nowMs = Date.now()): string {
  const then = new Date(time);
  const seconds = Math.floor((nowMs - then.getTime()) / 1000);
  if (seconds < NOW_SECONDS) return 'now';

  const yesterday = new Date(nowMs);
  yesterday.setDate(yesterday.getDate() - 1);
  // Tested before the units, so at 02:00 a time three hours back is "yesterday".
  if (then.toDateString() === yesterday.toDateString()) return 'yesterday';

  // The fallback serves 45 to 59 seconds, which round to one minute; 5400 seconds round to 2
  // hours.
  const [unit, length] = UNITS.find(([, unitSeconds]) => seconds >= unitSeconds) ?? ['minute', 60];
  return new Intl.RelativeTimeFormat('en').format(-Math.round(seconds / length), unit);
}
