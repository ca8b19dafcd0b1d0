import { AsyncLocalStorage } from 'node:async_hooks';

interface Clock {
  readonly now: () => number;
  /** Which no wrong clock changes, and by which a host knows how long it has run. */
  readonly trueTime: () => number;
}

const clocks = new AsyncLocalStorage<Clock>();
const RealDate = Date;
const readRealTimer = performance.now.bind(performance);
const startedAt = readRealTimer();
const startedOn = RealDate.now();

/** Inside `work`, and in all that it leaves running, the time is what the clock says. */
export function withClock<Result>(clock: Clock, work: () => Result): Result {
  globalThis.Date = FollowedDate;
  performance.now = readTimer;
  return clocks.run(clock, work);
}

/** What the work takes here is no time of the trial's, and would show two devices with one wrong clock another error. */
const readTimer = () => {
  const clock = clocks.getStore();
  return clock ? startedAt + clock.trueTime() - startedOn : readRealTimer();
};

const readClock = () => Math.floor(clocks.getStore()?.now() ?? RealDate.now());

const FollowedDate = new Proxy(RealDate, {
  construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [readClock()]),
  get: (target, name) => (name === 'now' ? readClock : Reflect.get(target, name)),
});
