import type { TestContext } from 'node:test';

/** Makes this process's wall clock run ahead, or with a negative offset behind. Timers keep time. */
export function shiftClock(offsetMs: number): void {
  const RealDate = Date;
  const now = () => RealDate.now() + offsetMs;
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [now()]),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
}

const MINUTE_MS = 60_000;
const NEVER_MS = 2 ** 31 - 1;
const callbacksByTimer = new Map<unknown, () => void>();

/** From now on, an interval of one minute runs only when `passMinute` is called. */
export function holdMinuteIntervals(): void {
  const real = { setInterval, clearInterval };
  Object.assign(globalThis, {
    setInterval(callback: () => void, delayMs: number) {
      const timer = real.setInterval(callback, delayMs === MINUTE_MS ? NEVER_MS : delayMs);
      if (delayMs === MINUTE_MS) callbacksByTimer.set(timer, callback);
      return timer;
    },
    clearInterval(timer: NodeJS.Timeout) {
      callbacksByTimer.delete(timer);
      real.clearInterval(timer);
    },
  });
}

export function passMinute(): void {
  for (const callback of callbacksByTimer.values()) callback();
}

/**
 * Holds the clock that nobody sets, so that what a test's work costs does not depend on the machine. It goes on by what
 * `pass` says, and by itself once `release` is called.
 */
export function holdSteadyClock(t: TestContext): { pass(ms: number): void; release(): void } {
  const realNow = performance.now.bind(performance);
  let heldAt = realNow();
  let isHeld = true;
  t.mock.method(performance, 'now', () => (isHeld ? heldAt : Math.max(heldAt, realNow())));
  return {
    pass(ms) {
      heldAt += ms;
    },
    release() {
      isHeld = false;
    },
  };
}
