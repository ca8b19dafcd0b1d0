import { type DependencyList, useEffect, useState } from 'react';
import { repeatAfterOutage } from '../../../sdk/events/outages';
import { useLatest } from './use-latest';

type Task<Value> = PromiseLike<Value> | (() => PromiseLike<Value> | Value);

/** The task's result. Runs again when `dependencies` change or the link was lost, so it must change nothing. */
export function usePromise<Value>(
  task: Task<Value>,
  initial: Value,
  dependencies?: DependencyList,
): Value;
export function usePromise<Value>(
  task: Task<Value>,
  initial?: undefined,
  dependencies?: DependencyList,
): Value | undefined;
export function usePromise(
  task: Task<unknown>,
  initial?: unknown,
  dependencies: DependencyList = [],
): unknown {
  // Boxed, since React would call a value that is a function, such as an observable.
  const [{ value }, setResult] = useState({ value: initial });
  const latestTask = useLatest(task);
  useEffect(() => {
    let hasEnded = false;
    const { current } = latestTask;
    // Asynchronous also for a task that throws at once: thrown in here, it would unmount the window.
    const start = () => (typeof current === 'function' ? current() : current);
    void repeatAfterOutage(start).then((value) => {
      if (!hasEnded) setResult((last) => (Object.is(last.value, value) ? last : { value }));
    });
    return () => {
      hasEnded = true;
    };
  }, [latestTask, ...dependencies]);
  return value;
}
