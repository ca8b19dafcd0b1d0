import { type DependencyList, useCallback, useState, useSyncExternalStore } from 'react';
import {
  isSubscribable,
  type Observable,
  observable,
  type Subscribable,
  unwrapObservable,
} from '../../../sdk/events/observable';

/** The value of an observable, kept current, and its setter. A plain value passes through. */
export function useObservable<Value>(
  source: Value | Subscribable<Value>,
  dependencies: DependencyList = [],
): [Value, (value: Value) => void] {
  const subscribe = useCallback(
    (notify: () => void) => {
      const subscription = isSubscribable(source) ? source.subscribe(notify) : undefined;
      return () => subscription?.dispose();
    },
    [source, ...dependencies],
  );
  const read = useCallback(() => unwrapObservable(source), [source, ...dependencies]);
  const write = useCallback(
    (value: Value) => {
      const target: unknown = source;
      if (isSubscribable(target)) target(value);
    },
    [source],
  );
  return [useSyncExternalStore(subscribe, read), write];
}

/** An observable that lives as long as the component, which renders again when it changes. */
export function useObservableState<Value>(
  initial: Value,
  doNotSubscribe?: boolean,
): Observable<Value>;
export function useObservableState<Value = undefined>(): Observable<Value | undefined>;
export function useObservableState(initial?: unknown, doNotSubscribe?: boolean): Observable {
  const [state] = useState(() => observable(initial));
  useObservable(doNotSubscribe ? undefined : state);
  return state;
}
