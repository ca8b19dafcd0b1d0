import { useCallback, useEffect, useRef, useState } from 'react';
import type { DataFilter, QueryOptions } from '../../../sdk/orm/types';
import { coalesce } from '../../../sdk/util/coalesce';
import { toError } from '../../../sdk/util/errors';
import { sleep } from '../../../sdk/util/timers';
import { useLatest } from './use-latest';

/** A table of the data layer, or of a host contract. */
export interface RowSource<Row> {
  list(filter?: DataFilter, options?: QueryOptions): Promise<Row[]>;
  dataChanged: {
    subscribe(handler: () => void, options: { onReconnect(): void }): ChangeSubscription;
  };
}

interface ChangeSubscription {
  ready?: Promise<boolean>;
  unsubscribe(): unknown;
}

export interface RowsState<Row> {
  rows: Row[];
  loading: boolean;
  error?: Error;
}

/** The pause after a failure. Nothing tells when an app runs again whose user was let back into its group. */
const RETRY_MS = 2000;
/** A list that took longer may only have waited for its app to start. */
const LONGEST_PAUSE_MS = 1000;

/** The matching rows, listed again whenever the table changes, and after a failure until it has passed. */
export function useRows<Row>(
  table: RowSource<Row>,
  filter?: DataFilter,
  options?: QueryOptions,
): RowsState<Row> & { reload(): Promise<void> } {
  const [state, setState] = useState<RowsState<Row>>({ rows: [], loading: true });
  const query = useLatest({ filter, options });
  const queryKey = JSON.stringify([filter ?? {}, options ?? {}]);
  const currentReload = useRef<() => Promise<void>>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the query's content
  useEffect(() => {
    let isDisposed = false;
    let subscription: ChangeSubscription | undefined;
    let retry: ReturnType<typeof setTimeout> | undefined;
    /** The next list waits as long as the last one took. In a long table, each of many saves would else wait for one. */
    let pausedUntil = 0;

    const reload = coalesce(async () => {
      const pauseMs = pausedUntil - performance.now();
      if (pauseMs > 0) await sleep(pauseMs);
      if (isDisposed) return;
      clearTimeout(retry);
      try {
        subscription ??= subscribe();
        const startedAt = performance.now();
        const rows = await table.list(query.current.filter, query.current.options);
        const listedAt = performance.now();
        pausedUntil = listedAt + Math.min(listedAt - startedAt, LONGEST_PAUSE_MS);
        if (!isDisposed) setState({ rows: Array.isArray(rows) ? rows : [], loading: false });
      } catch (failure) {
        if (isDisposed) return;
        setState(({ rows }) => ({ rows, loading: false, error: toError(failure) }));
        retry = setTimeout(reload, RETRY_MS);
      }
    });

    function subscribe(): ChangeSubscription {
      const request = () => void reload();
      const made = table.dataChanged.subscribe(request, { onReconnect: request });
      // Lists the rows once more: a change before the subscription took effect was not heard.
      void made.ready?.then((isAccepted) => isAccepted && request());
      return made;
    }

    setState((shown) => (shown.loading ? shown : { ...shown, loading: true }));
    currentReload.current = reload;
    void reload();
    return () => {
      isDisposed = true;
      clearTimeout(retry);
      subscription?.unsubscribe();
    };
  }, [table, queryKey]);

  const reload = useCallback(async () => currentReload.current?.(), []);
  return { ...state, reload };
}
