import { AsyncLocalStorage } from 'node:async_hooks';

const clocks = new AsyncLocalStorage<() => number>();
const RealDate = Date;
const readRealTimer = performance.now.bind(performance);
const startedAt = readRealTimer();

/** Inside `work`, and in all that it leaves running, the time is what `now` says. */
export function withClock<Result>(now: () => number, work: () => Result): Result {
  globalThis.Date = FollowedDate;
  performance.now = readTimer;
  return clocks.run(now, work);
}

/** What the work takes here is no time of the trial's, and would show two devices with one wrong clock another error. */
const readTimer = () => (clocks.getStore() ? startedAt : readRealTimer());

const readClock = () => Math.floor(clocks.getStore()?.() ?? RealDate.now());

const FollowedDate = new Proxy(RealDate, {
  construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [readClock()]),
  get: (target, name) => (name === 'now' ? readClock : Reflect.get(target, name)),
});
