/**
 * Turns byte counts, rates and times into display text and grades latency and error rate by tone.
 * Units step by 1024.
 */
const KB = 1024;
const MB = 1024 * KB;
const GB = 1024 * MB;

export type HealthTone = 'success' | 'warning' | 'danger';

/**
 * A missing count reads `0 B`; 1536 gives `1.5 KB`.
 */
export function formatTraffic(bytes = 0): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`;
  if (bytes < GB) return `${(bytes / MB).toFixed(1)} MB`;
  return `${(bytes / GB).toFixed(2)} GB`;
}

/**
 * Below 0.1 it switches to KB: 0.05 gives `51.2 KB/s`.
 */
export function formatRate(megabytesPerSecond?: number): string {
  if (!megabytesPerSecond) return '0 KB/s';
  if (megabytesPerSecond < 0.1) return `${(megabytesPerSecond * KB).toFixed(1)} KB/s`;
  return `${megabytesPerSecond.toFixed(2)} MB/s`;
}

/** The local date and time. Whatever has not happened yet has no time, or 0. */
export function formatTime(time: Date | number = 0): string {
  const date = new Date(time);
  return date.getTime() > 0 ? date.toLocaleString() : 'Never';
}

/**
 * Limits belong to the worse tone: 200 is a warning, 600 a danger.
 */
export function latencyTone(latencyMs: number): HealthTone {
  if (latencyMs < 200) return 'success';
  return latencyMs < 600 ? 'warning' : 'danger';
}

/**
 * Takes a fraction, not a percentage: 0.05 already warns.
 */
export function errorRateTone(errorRate: number): HealthTone {
  if (errorRate < 0.05) return 'success';
  return errorRate < 0.2 ? 'warning' : 'danger';
}
