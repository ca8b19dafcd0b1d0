import { AsyncLocalStorage } from 'node:async_hooks';

const clocks = new AsyncLocalStorage<() => number>();
const RealDate = Date;

/** Inside `work`, and in all that it leaves running, the time is what `now` says. */
export function withClock<Result>(now: () => number, work: () => Result): Result {
  globalThis.Date = FollowedDate;
  return clocks.run(now, work);
}

const readClock = () => Math.floor(clocks.getStore()?.() ?? RealDate.now());

const FollowedDate = new Proxy(RealDate, {
  construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [readClock()]),
  get: (target, name) => (name === 'now' ? readClock : Reflect.get(target, name)),
});
