import { cpus, freemem, totalmem } from 'node:os';

/** How busy the whole computer is, from 0 to 100. */
export interface SystemLoad {
  cpuPercent: number;
  memPercent: number;
}

// Several graphs ask at the same moment, and over a few milliseconds every processor is idle or full.
const SHORTEST_SAMPLE_MS = 1000;

let sample = { takenAt: Number.NEGATIVE_INFINITY, busyMs: 0, totalMs: 0, cpuPercent: 0 };

/** The processors' load is that since the previous reading; the first is since the computer started. */
export function readSystemLoad(): SystemLoad {
  const takenAt = performance.now();
  if (takenAt - sample.takenAt >= SHORTEST_SAMPLE_MS) {
    let [busyMs, totalMs] = [0, 0];
    for (const { times } of cpus()) {
      const workMs = times.user + times.nice + times.sys + times.irq;
      busyMs += workMs;
      totalMs += workMs + times.idle;
    }
    const cpuPercent = percentOf(busyMs - sample.busyMs, totalMs - sample.totalMs);
    sample = { takenAt, busyMs, totalMs, cpuPercent };
  }
  return { cpuPercent: sample.cpuPercent, memPercent: 100 - percentOf(freemem(), totalmem()) };
}

function percentOf(part: number, whole: number): number {
  return whole > 0 ? Math.min(100, Math.max(0, (100 * part) / whole)) : 0;
}
