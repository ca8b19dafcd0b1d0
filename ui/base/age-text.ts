/** The age of a time: "just now", "5m ago", "3h ago" or "12d ago", rounded down, and its date from 30 days on. */
export function ageText(time: Date): string {
  const minutes = Math.floor((Date.now() - time.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return 'just now';
  if (hours < 1) return `${minutes}m ago`;
  if (days < 1) return `${hours}h ago`;
  return days < 30 ? `${days}d ago` : time.toLocaleDateString();
}
