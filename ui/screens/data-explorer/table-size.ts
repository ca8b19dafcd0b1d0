const UNITS = ['B', 'KB', 'MB', 'GB'];
const KB = 1024;
const MB = KB * KB;

export function sizeText(bytes?: number): string {
  if (bytes === undefined) return '-';
  const power = Math.max(
    0,
    UNITS.findLastIndex((_unit, index) => bytes >= KB ** index),
  );
  return `${Math.round(bytes / KB ** power)} ${UNITS[power]}`;
}

/** The colour of a table's size, which calls for more attention the larger it is. */
export function sizeClassName(bytes = 0): string {
  if (bytes < 10 * KB) return 'text-body-secondary';
  if (bytes < 10 * MB) return 'text-primary-emphasis';
  return bytes < 100 * MB ? 'text-warning-emphasis' : 'text-danger';
}
