import { useEffect, useLayoutEffect, useMemo, useReducer, useState } from 'react';
import { onReconnect } from '../../../sdk/events/outages';
import { type ConsoleLog, ConsoleLogs } from '../../../sdk/logging/console-logs-table';
import { filterToSkipPastValue } from '../../../sdk/orm/query/filter-skip-past';
import type { DataFilter } from '../../../sdk/orm/types';
import { coalesce } from '../../../sdk/util/coalesce';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { windowHeight } from '../../base/window-size';
import { usePages } from '../../components/lists/use-pages';
import { isMatch, type LogQuery, queryToFilter } from './log-query';

const PAGE_SIZE = 50;
const NEWEST_FIRST = ['-timestamp', '-logId'];
const ESTIMATED_ROW_HEIGHT_PX = 30;

/** The rows that match a query, newest first. `beforeLiveRow` is called before one that was just written is added. */
export function useLogFeed({ level, process, searchText }: LogQuery, beforeLiveRow: () => void) {
  const table = usePromise(ConsoleLogs);
  const [height] = useObservable(windowHeight);
  const [total, setTotal] = useState(0);
  const [startCount, restart] = useReducer((count: number) => count + 1, 0);
  useEffect(() => onReconnect(restart), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: clearing and an outage start the list anew
  const query = useMemo(
    () => ({ level, process, searchText }),
    [level, process, searchText, startCount],
  );
  const { pages, shownItems, status } = usePages<ConsoleLog>({
    loadMore: (logs) => readPageAfter(logs.at(-1), queryToFilter(query)),
    fillCount: table ? Math.max(1, height / ESTIMATED_ROW_HEIGHT_PX) : 0,
    resetTrigger: query,
  });

  // Subscribes before the effect that loads the first page: a row that came between the two would be missing.
  useLayoutEffect(() => {
    if (!table) return;
    let hasEnded = false;
    const recount = coalesce(async () => {
      const count = await table.count(queryToFilter(query)).catch(() => undefined);
      if (count !== undefined && !hasEnded) setTotal(count);
    });
    void recount();
    const subscription = table.dataChanged.subscribe(({ op, dataObject: log }) => {
      void recount();
      const { items } = pages.state();
      const isLate =
        items.length > PAGE_SIZE && items.every((row) => log.timestamp < row.timestamp);
      if (op !== 'insert' || !isMatch(query, log) || isLate) return;
      beforeLiveRow();
      pages.prepend(log);
    });
    return () => {
      hasEnded = true;
      subscription.unsubscribe();
    };
  }, [table, query, pages, beforeLiveRow]);

  async function clearAll(): Promise<void> {
    try {
      await (await ConsoleLogs()).deleteOldLogs(Date.now());
      restart();
    } catch (error) {
      console.error('Failed to clear logs:', error);
    }
  }

  const rows = useMemo(() => newestFirst(shownItems), [shownItems]);
  return { rows, total, status, loadOlder: () => void pages.loadNext(), clearAll };
}

/** The next older page. It goes on by time and id together: within one millisecond, ids are in no order. */
async function readPageAfter(row: ConsoleLog | undefined, filter: DataFilter) {
  const table = await ConsoleLogs();
  const { fields } = table.metaData;
  return table.list(row ? filterToSkipPastValue(filter, NEWEST_FIRST, row, fields) : filter, {
    pageSize: PAGE_SIZE,
    sortBy: NEWEST_FIRST,
  });
}

/** Each row once, though a page may bring what had come live. */
function newestFirst(logs: readonly ConsoleLog[]): ConsoleLog[] {
  const logsById = new Map(logs.map((log) => [log.logId, log]));
  return [...logsById.values()].sort((a, b) => b.timestamp - a.timestamp);
}
