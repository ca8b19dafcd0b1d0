import { EventEmitter } from 'node:events';
import type { PowerEvents } from '../types';

const TICK_MS = 5000;
// Well above the longest that the host blocks itself, at start-up.
const SLEEP_GAP_MS = 30_000;

/** Knows of a sleep by the gap that it leaves between two ticks, and so only afterwards. */
export function watchPower(): EventEmitter<PowerEvents> {
  const power = new EventEmitter<PowerEvents>();
  let lastTick = Date.now();
  setInterval(() => {
    const gapMs = Date.now() - lastTick;
    lastTick = Date.now();
    if (gapMs < SLEEP_GAP_MS) return;
    power.emit('suspend');
    power.emit('resume');
  }, TICK_MS).unref();
  return power;
}
