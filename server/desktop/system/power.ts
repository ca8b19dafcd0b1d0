import { EventEmitter } from 'node:events';
import type { StandingPage } from '../browser/hidden-page';
import type { PowerEvents, PowerMonitor } from '../types';
import { Bus } from './bus';
import { IdleWatch } from './idle-watch';

const TICK_MS = 5000;
// The gap between two ticks that tells of a sleep. The host blocks itself for much less, at start-up.
const SLEEP_GAP_MS = 30_000;
const SLEEP_SIGNAL = {
  sender: 'org.freedesktop.login1',
  interface: 'org.freedesktop.login1.Manager',
  member: 'PrepareForSleep',
};

export function watchPower(page: StandingPage): PowerMonitor {
  const power = new EventEmitter<PowerEvents>();
  const idle = new IdleWatch(page, (isLocked) => power.emit(isLocked ? 'lock' : 'unlock'));
  watchSleep((isAsleep) => power.emit(isAsleep ? 'suspend' : 'resume'));
  return Object.assign(power, {
    getIdleState: (thresholdSeconds: number) => idle.state(thresholdSeconds),
    getIdleSeconds: () => idle.seconds(),
  });
}

/** Tells when the machine sleeps and wakes. Linux announces it; elsewhere the gap between two ticks shows it later. */
function watchSleep(tell: (isAsleep: boolean) => void): void {
  let lastTick = Date.now();
  let isAsleep = false;
  function note(isAsleepNow: boolean): void {
    lastTick = Date.now();
    if (isAsleepNow === isAsleep) return; // on waking, the signal and the gap both tell
    isAsleep = isAsleepNow;
    tell(isAsleep);
  }
  setInterval(() => {
    const hasSlept = Date.now() - lastTick >= SLEEP_GAP_MS;
    if (hasSlept) note(true);
    note(isAsleep && !hasSlept);
  }, TICK_MS).unref();

  // Connects a little later: loading the bus library would hold up the window.
  setTimeout(() => {
    Bus.connect('system')
      .then((bus) => bus?.listen(SLEEP_SIGNAL, (isStarting) => note(isStarting === true)))
      .catch(() => {}); // the gap still tells
  }, TICK_MS / 2).unref();
}
