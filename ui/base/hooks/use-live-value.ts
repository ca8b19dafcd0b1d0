import { useEffect, useReducer } from 'react';
import { isSubscribable, type Subscribable } from '../../../sdk/events/observable';
import { useObservable } from './use-observable';

/** A property that is given as a plain value or as an observable. */
export type Live<Value> = Value | Subscribable<Value>;

/** Like `useObservable`, but renders also when the value was changed in place. `revision` counts notifications. */
export function useLiveValue<Value>(source: Live<Value>): { value: Value; revision: number } {
  const [value] = useObservable(source);
  const [revision, countNotification] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const subscription = isSubscribable(source)
      ? source.subscribe(() => countNotification())
      : undefined;
    return () => subscription?.dispose();
  }, [source]);
  return { value, revision };
}
