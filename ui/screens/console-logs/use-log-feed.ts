import { useCallback, useEffect, useReducer, useRef, useState } from 'react';
import { onReconnect } from '../../../sdk/events/outages';
import { ConsoleLogs } from '../../../sdk/logging/console-logs-table';
import { usePromise } from '../../base/hooks/use-promise';
import { windowHeight } from '../../base/window-size';
import { LogFeed, type LogFeedState } from './log-feed';
import type { LogQuery } from './log-query';

const ESTIMATED_ROW_HEIGHT_PX = 30;

/** One feed for each query, so that no answer to an earlier query reaches the list. */
export function useLogFeed(
  { level, process, searchText }: LogQuery,
  beforeLiveRow: () => void,
): LogFeedState & { loadOlder(): void; clearAll(): Promise<void> } {
  const table = usePromise(ConsoleLogs);
  const feed = useRef<LogFeed>(undefined);
  const [state, setState] = useState<LogFeedState>({
    rows: [],
    total: 0,
    hasReachedOldest: false,
    isLoadingOlder: false,
  });
  const [startCount, restart] = useReducer((count: number) => count + 1, 0);
  useEffect(() => onReconnect(restart), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: clearing and an outage start the list anew
  useEffect(() => {
    if (!table) return;
    const current = new LogFeed(
      table,
      { level, process, searchText },
      {
        wantedRowCount: () => windowHeight() / ESTIMATED_ROW_HEIGHT_PX,
        show: (change) => setState((shown) => ({ ...shown, ...change })),
        beforeLiveRow,
      },
    );
    feed.current = current;
    // A window that grows past its rows has nothing left to scroll, and so no way to ask for more.
    const resizes = windowHeight.subscribe(() => current.fill());
    return () => {
      resizes.dispose();
      current.dispose();
    };
  }, [table, level, process, searchText, beforeLiveRow, startCount]);

  const loadOlder = useCallback(() => void feed.current?.loadOlder(), []);

  async function clearAll(): Promise<void> {
    try {
      await (await ConsoleLogs()).deleteOldLogs(Date.now());
    } catch (error) {
      console.error('Failed to clear logs:', error);
      return;
    }
    setState((shown) => ({ ...shown, rows: [], total: 0 }));
    restart();
  }

  return { ...state, loadOlder, clearAll };
}
