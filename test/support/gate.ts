import { deferred } from '../../sdk/util/deferred';

/** Holds whoever awaits `opened` until the test says so. */
export function gate<Value = void>() {
  const { promise: opened, resolve: open } = deferred<Value>();
  return { opened, open };
}
