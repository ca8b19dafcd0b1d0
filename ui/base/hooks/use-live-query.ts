import { type DependencyList, useEffect, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import type { UserContext } from '../../../sdk/context/user-context';
import { onReconnect } from '../../../sdk/events/outages';
import { coalesce } from '../../../sdk/util/coalesce';
import { errorMessage } from '../../../sdk/util/errors';
import { useLatest } from './use-latest';

export interface LiveQuery<Value> {
  read(userContext: UserContext): Promise<Value>;
  /** Subscribes `reload` to whatever the value depends on. */
  watch(userContext: UserContext, reload: () => void): { unsubscribe(): unknown }[];
}

export interface LiveQueryState<Value> {
  /** Absent until the first read has succeeded. A failed read leaves it as it was. */
  value?: Value;
  error?: Error;
}

/**
 * A value read from the stores, and read again at each watched change and after a lost link. Reads
 * never overlap: a burst of changes costs one more. Other `dependencies` start it afresh.
 */
export function useLiveQuery<Value>(
  query: LiveQuery<Value>,
  dependencies: DependencyList = [],
): LiveQueryState<Value> {
  const [state, setState] = useState<LiveQueryState<Value>>({});
  const latestQuery = useLatest(query);

  useEffect(() => {
    const { read, watch } = latestQuery.current;
    let hasEnded = false;
    let subscriptions: ReturnType<typeof watch> | undefined;
    const reload: () => Promise<void> = coalesce(async () => {
      try {
        const userContext = await getUserContext();
        if (hasEnded) return;
        subscriptions ??= watch(userContext, () => void reload());
        const value = await read(userContext);
        if (!hasEnded) setState({ value });
      } catch (failure) {
        if (!hasEnded)
          setState(({ value }) => ({ value, error: new Error(errorMessage(failure)) }));
      }
    });
    const stopWatchingLink = onReconnect(reload);
    void reload();
    return () => {
      hasEnded = true;
      stopWatchingLink();
      for (const subscription of subscriptions ?? []) subscription.unsubscribe();
      setState({});
    };
  }, [latestQuery, ...dependencies]);

  return state;
}
