import { useCallback, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../base/hooks/use-latest';

export const POLL_MS = 5000;

export interface Polled<Value> {
  /** The last value that was found. It stays through loads that fail or find nothing. */
  value?: Value;
  isLoading: boolean;
  /** The latest load failed, or found nothing. */
  isMissing: boolean;
  reload(): Promise<void>;
}

/** Loads at once, and then at each interval, if there is one. Failures are logged after `logText`. */
export function usePolled<Value>(
  load: () => Promise<Value | undefined>,
  logText: string,
  intervalMs?: number,
): Polled<Value> {
  const [state, setState] = useState<Omit<Polled<Value>, 'reload'>>({
    isLoading: true,
    isMissing: false,
  });
  const latestLoad = useLatest(load);
  const runs = useRef({ started: 0, shown: 0 });

  const reload = useCallback(async () => {
    const run = ++runs.current.started;
    const found = await latestLoad.current().catch((error) => void console.error(logText, error));
    // Compared with the run on show, not with the latest: answers slower than the interval count too.
    if (run < runs.current.shown) return;
    runs.current.shown = run;
    setState(({ value }) => ({ value: found ?? value, isLoading: false, isMissing: !found }));
  }, [latestLoad, logText]);

  useEffect(() => {
    void reload();
    const timer = intervalMs ? setInterval(reload, intervalMs) : undefined;
    return () => clearInterval(timer);
  }, [reload, intervalMs]);

  return { ...state, reload };
}
