import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import type { UserContext } from '../../../sdk/context/user-context';
import { onReconnect } from '../../../sdk/events/outages';
import { coalesce } from '../../../sdk/util/coalesce';
import { errorMessage } from '../../../sdk/util/errors';
import { useLatest } from './use-latest';

type LiveSubscription = { unsubscribe(): unknown } | { dispose(): unknown };

export interface LiveQuery<Value, Context = UserContext> {
  read(context: Context): Promise<Value>;
  /** Subscribes `reload` to whatever the value depends on. */
  watch?(context: Context, reload: () => void): LiveSubscription[];
}

export interface LiveQueryState<Value> {
  /** Absent until the first read has succeeded. A failed read leaves it as it was. */
  value?: Value;
  error?: Error;
  reload(): Promise<void>;
}

/** A value read from the stores, and again at each watched change and after a lost link. Reads never overlap. */
export function useLiveQuery<Value>(
  query: LiveQuery<Value>,
  dependencies: DependencyList = [],
): LiveQueryState<Value> {
  return useQueryIn(getUserContext, query, dependencies);
}

/** Like `useLiveQuery`, for a value that only the host's tools are asked for. */
export function useHostQuery<Value>(
  query: LiveQuery<Value, void>,
  dependencies: DependencyList = [],
): LiveQueryState<Value> {
  return useQueryIn(async () => {}, query, dependencies);
}

function useQueryIn<Value, Context>(
  getContext: () => Promise<Context>,
  query: LiveQuery<Value, Context>,
  dependencies: DependencyList,
): LiveQueryState<Value> {
  const [state, setState] = useState<Omit<LiveQueryState<Value>, 'reload'>>({});
  const latest = useLatest({ getContext, query });
  const currentReload = useRef<() => Promise<void>>(undefined);

  useEffect(() => {
    const { getContext, query } = latest.current;
    let hasEnded = false;
    let subscriptions: LiveSubscription[] | undefined;
    const reload: () => Promise<void> = coalesce(async () => {
      try {
        const context = await getContext();
        if (hasEnded) return;
        subscriptions ??= query.watch?.(context, () => void reload()) ?? [];
        const value = await query.read(context);
        if (!hasEnded) setState({ value });
      } catch (failure) {
        if (!hasEnded)
          setState(({ value }) => ({ value, error: new Error(errorMessage(failure)) }));
      }
    });
    currentReload.current = reload;
    const stopWatchingLink = onReconnect(reload);
    void reload();
    return () => {
      hasEnded = true;
      stopWatchingLink();
      for (const subscription of subscriptions ?? []) {
        if ('dispose' in subscription) subscription.dispose();
        else subscription.unsubscribe();
      }
      setState({});
    };
  }, [latest, ...dependencies]);

  const reload = useCallback(async () => currentReload.current?.(), []);
  return { ...state, reload };
}
