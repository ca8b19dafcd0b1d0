import type { Subscription } from '../../../sdk/events/events';
import type { ConsoleLog, ConsoleLogsTable } from '../../../sdk/logging/console-logs-table';
import { filterToSkipPastValue } from '../../../sdk/orm/query/filter-skip-past';
import type { DataChangedEvent, DataFilter } from '../../../sdk/orm/types';
import { coalesce } from '../../../sdk/util/coalesce';
import { isMatch, type LogQuery, queryToFilter } from './log-query';

export interface LogFeedState {
  /** Oldest first. */
  rows: readonly ConsoleLog[];
  total: number;
  hasReachedOldest: boolean;
  isLoadingOlder: boolean;
}

export interface LogFeedView {
  /** Pages are loaded unasked until there are this many rows. */
  wantedRowCount(): number;
  show(change: Partial<LogFeedState>): void;
  beforeLiveRow(): void;
}

const PAGE_SIZE = 50;
const NEWEST_FIRST = ['-timestamp', '-logId'];

/**
 * The rows that match one query: older ones page by page, new ones as they are written.
 * A failed read is not logged, since its own row would set off the next read.
 */
export class LogFeed {
  readonly #table: ConsoleLogsTable;
  readonly #query: LogQuery;
  readonly #filter: DataFilter;
  readonly #view: LogFeedView;
  readonly #subscription: Subscription;
  readonly #shownIds = new Set<string>();
  #rows: readonly ConsoleLog[] = [];
  /** Where the next page begins. The oldest row shown may be a live one, older than rows yet to come. */
  #lastPagedRow: ConsoleLog | undefined;
  #hasReachedOldest = false;
  #isLoading = false;
  #isDisposed = false;

  constructor(table: ConsoleLogsTable, query: LogQuery, view: LogFeedView) {
    this.#table = table;
    this.#query = query;
    this.#filter = queryToFilter(query);
    this.#view = view;
    this.#subscription = table.dataChanged.subscribe((change) => this.#handleChange(change));
    this.#show({ rows: [], hasReachedOldest: false, isLoadingOlder: false });
    void this.#recount();
    this.fill();
  }

  fill(): void {
    if (this.#rows.length < Math.max(1, this.#view.wantedRowCount())) void this.loadOlder();
  }

  async loadOlder(): Promise<void> {
    if (this.#isLoading || this.#hasReachedOldest || this.#isDisposed) return;
    this.#isLoading = true;
    this.#show({ isLoadingOlder: true });
    const page = await this.#readPageAfter(this.#lastPagedRow).catch(() => undefined);
    this.#isLoading = false;
    this.#hasReachedOldest = page?.length === 0;
    this.#show({ isLoadingOlder: false, hasReachedOldest: this.#hasReachedOldest });
    if (!page) return;
    this.#lastPagedRow = page.at(-1);
    this.#merge(page.toReversed());
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#subscription.unsubscribe();
  }

  /** The next older page. It goes on by time and id together: within one millisecond, ids are in no order. */
  #readPageAfter(row: ConsoleLog | undefined): Promise<ConsoleLog[]> {
    const { fields } = this.#table.metaData;
    const filter = row
      ? filterToSkipPastValue(this.#filter, NEWEST_FIRST, row, fields)
      : this.#filter;
    return this.#table.list(filter, { pageSize: PAGE_SIZE, sortBy: NEWEST_FIRST });
  }

  #handleChange({ op, dataObject: log }: DataChangedEvent<ConsoleLog>): void {
    void this.#recount();
    if (op !== 'insert' || !isMatch(this.#query, log) || this.#isLateArrival(log)) return;
    this.#view.beforeLiveRow();
    this.#merge([log]);
  }

  #isLateArrival({ timestamp }: ConsoleLog): boolean {
    return this.#rows.length > PAGE_SIZE && timestamp < this.#rows[0]!.timestamp;
  }

  readonly #recount = coalesce(async () => {
    if (this.#isDisposed) return;
    const total = await this.#table.count(this.#filter).catch(() => undefined);
    if (total !== undefined) this.#show({ total });
  });

  #merge(logs: readonly ConsoleLog[]): void {
    const unseen = logs.filter(({ logId }) => !this.#shownIds.has(logId));
    for (const { logId } of unseen) this.#shownIds.add(logId);
    this.#rows = [...this.#rows, ...unseen].sort((a, b) => a.timestamp - b.timestamp);
    this.#show({ rows: this.#rows });
    this.fill();
  }

  #show(change: Partial<LogFeedState>): void {
    if (!this.#isDisposed) this.#view.show(change);
  }
}
