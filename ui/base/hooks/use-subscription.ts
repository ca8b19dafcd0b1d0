import { useEffect } from 'react';
import type { Subscribable } from '../../../sdk/events/observable';

/** A callback that is made anew on each render subscribes anew on each render. */
export function useSubscription<Value>(
  source: Subscribable<Value>,
  callback: (value: Value) => unknown,
  skipInitial?: boolean,
): void {
  useEffect(() => {
    if (!skipInitial) callback(source());
    const subscription = source.subscribe(() => callback(source()));
    return () => subscription.dispose();
  }, [source, callback, skipInitial]);
}
