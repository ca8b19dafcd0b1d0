import { DEFAULT_PAGE_SIZE } from '../sql/query';
import type { CursorOptions, DataFilter, Field, ICursor, ListSource } from '../types';
import { filterToSkipPastValue } from './filter-skip-past';
import { totalOrder } from './sort-order';

/** Reads the page that follows a record, or the first page. */
export type PageReader<T> = (anchor: T | undefined) => Promise<T[]>;

/** Pages by key, so that the last page of a large table costs no more than the first. */
export function pageReader<T extends object>(
  source: ListSource<T>,
  filter: DataFilter | undefined,
  { pageSize, sortBy: keys, textSearch }: CursorOptions<T>,
): PageReader<T> {
  const sortBy = totalOrder(keys, source.primaryKeyName);
  const fields = enforcedFields(source);
  // Always from the caller's filter: continued again and again, one grows too deep for SQLite.
  return async (anchor) =>
    source.list(anchor ? filterToSkipPastValue(filter, sortBy, anchor, fields) : (filter ?? {}), {
      page: 1,
      pageSize,
      sortBy,
      textSearch,
    });
}

/** The fields whose rules the source enforces. A table over an array lacks values even in required fields. */
function enforcedFields<T>(source: ListSource<T>): Field[] {
  return source.dataSource ? enforcedFields(source.dataSource) : (source.metaData?.fields ?? []);
}

/** Holds one page, and asks for the next while the caller works through it. */
export class ReadAheadCursor<T extends object> implements ICursor<T> {
  value: T | null = null;
  readonly #readPage: PageReader<T>;
  #anchor: T | undefined;
  /** Last record first. */
  #buffer: T[] = [];
  #nextPage: Promise<T[]> | undefined;
  #hasEnded = false;

  constructor(source: ListSource<T>, filter: DataFilter | undefined, options: CursorOptions<T>) {
    const pageSize = options.pageSize || DEFAULT_PAGE_SIZE;
    this.#readPage = pageReader(source, filter, { ...options, pageSize });
    this.#anchor = options.skipPast;
  }

  async next(skipPast?: T): Promise<T | null> {
    if (this.#hasEnded) return null;
    if (skipPast) {
      this.#anchor = skipPast;
      this.#buffer = [];
      this.#nextPage = undefined;
    }
    if (this.#buffer.length === 0) await this.#turnPage();
    this.value = this.#buffer.pop() ?? null;
    this.#hasEnded = this.value === null;
    return this.value;
  }

  async #turnPage(): Promise<void> {
    const request = this.#nextPage ?? this.#readPage(this.#anchor);
    this.#nextPage = undefined; // so that a failed request is made anew by the next call
    this.#buffer = (await request).toReversed();
    this.#anchor = this.#buffer[0];
    if (!this.#anchor) return;
    this.#nextPage = this.#readPage(this.#anchor);
    // The caller may stop before that page. One who goes on gets the failure when awaiting it.
    this.#nextPage.catch(() => {});
  }
}
