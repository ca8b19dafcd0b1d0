const NIGHT_END_HOUR = 5;
const MORNING_HOUR = 8;

/** An age in one unit, rounded: "now", "5m", "3h", "2d". */
export function timeAgo(date: Date, now = Date.now()): string {
  const seconds = Math.round((now - date.getTime()) / 1000);
  if (seconds < 60) return 'now';
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.round(hours / 24)}d`;
}

/** What "tomorrow morning" means: in the small hours, the morning of the same date. */
export function nextMorning(now = new Date()): Date {
  const day = now.getDate() + (now.getHours() < NIGHT_END_HOUR ? 0 : 1);
  return new Date(now.getFullYear(), now.getMonth(), day, MORNING_HOUR);
}
