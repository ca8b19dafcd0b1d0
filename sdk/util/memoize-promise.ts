import { unrefTimer } from './timers';

/** Shares one call among all who ask with the same arguments, until `cacheTtl` ms after it ends. */
export function memoizePromise<Args extends unknown[], Result>(
  fn: (...args: Args) => Promise<Result>,
  { cacheTtl }: { cacheTtl?: number } = {},
): (...args: Args) => Promise<Result> {
  const callsByKey = new Map<string, Promise<Result>>();
  return (...args) => {
    const key = JSON.stringify(args);
    const shared = callsByKey.get(key);
    if (shared !== undefined) return shared;

    const call = fn(...args);
    callsByKey.set(key, call);
    const forget = () => callsByKey.delete(key);
    const onSettled = () => (cacheTtl ? unrefTimer(setTimeout(forget, cacheTtl)) : forget());
    call.then(onSettled, onSettled);
    return call;
  };
}
