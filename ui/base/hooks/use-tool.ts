import { useCallback, useEffect, useRef, useState } from 'react';
import { toError } from '../../../sdk/util/errors';
import { useLatest } from './use-latest';

export interface ToolOptions<Args extends unknown[], Result> {
  onSuccess?(result: Result, ...args: Args): unknown;
  onError?(error: Error, ...args: Args): unknown;
}

export interface ToolState<Result> {
  pending: boolean;
  result?: Result;
  error?: Error;
}

export interface ToolControls<Args extends unknown[], Result> {
  /** Calls the tool. Never fails: a failed call answers nothing. */
  run(...args: Args): Promise<Result | undefined>;
  /** Clears the state, which calls still running then leave alone. */
  reset(): void;
}

/** Calls a tool, and keeps the state of the latest call. Earlier ones still end, and reach the callbacks. */
export function useTool<Args extends unknown[], Result>(
  call: (...args: Args) => Promise<Result>,
  options?: ToolOptions<Args, Result>,
): ToolState<Result> & ToolControls<Args, Result> {
  const [state, setState] = useState<ToolState<Result>>({ pending: false });
  const latest = useLatest({ call, options });
  const callCount = useRef(0);
  // True from the start: a child's effect runs before ours, and may already call `run`.
  const isMounted = useRef(true);

  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);

  const run = useCallback(
    async (...args: Args) => {
      const callNumber = ++callCount.current;
      function finish(outcome: Omit<ToolState<Result>, 'pending'>, tell: () => unknown): void {
        if (!isMounted.current) return;
        if (callNumber === callCount.current) setState({ pending: false, ...outcome });
        void callGuarded(tell);
      }

      if (isMounted.current) setState({ pending: true });
      try {
        const result = await latest.current.call(...args);
        finish({ result }, () => latest.current.options?.onSuccess?.(result, ...args));
        return result;
      } catch (failure) {
        const error = toError(failure, 'Tool call failed');
        finish({ error }, () => latest.current.options?.onError?.(error, ...args));
        return undefined;
      }
    },
    [latest],
  );

  const reset = useCallback(() => {
    callCount.current++;
    if (isMounted.current) setState({ pending: false });
  }, []);

  return { ...state, run, reset };
}

async function callGuarded(callback: () => unknown): Promise<void> {
  try {
    await callback();
  } catch (failure) {
    console.error('useTool callback failed', failure);
  }
}
