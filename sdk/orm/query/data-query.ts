import type { DataFilter, ListSource, QueryOptions, Row, SortBy } from '../types';
import { type Cursor, cursorOver } from './cursor';
import { pageReader } from './cursor-paging';
import { totalOrder } from './sort-order';

export interface DataQueryOptions extends QueryOptions {
  filter?: DataFilter;
}

/** A question to one data source, which can be adjusted and asked again. */
export class DataQuery<T extends object = Row> {
  readonly table: ListSource<T>;
  page?: number;
  pageSize?: number;
  sortBy?: SortBy;
  filter?: DataFilter;
  textSearch?: string;
  textSearchExact?: boolean;

  constructor(table: ListSource<T>, options: DataQueryOptions = {}) {
    this.table = table;
    this.page = options.page;
    this.pageSize = options.pageSize;
    this.sortBy = options.sortBy;
    this.filter = options.filter;
    this.textSearch = options.textSearch;
    this.textSearchExact = options.textSearchExact;
  }

  async list(): Promise<T[]> {
    const { table, page, pageSize, textSearch } = this;
    if (!table.list) throw new Error('table does not support list');
    const sortBy = totalOrder(this.sortBy, table.primaryKeyName);
    return table.list({ ...this.filter }, { page, pageSize, sortBy, textSearch });
  }

  /** Reads a page only when it is needed, and heeds a record to skip past only between pages. */
  cursor(): Cursor<T> {
    const readPage = pageReader(this.table, this.filter, this);
    let lastFirst: T[] = [];
    let anchor: T | undefined;
    return cursorOver(async (skipPast) => {
      if (lastFirst.length === 0) lastFirst = (await readPage(skipPast ?? anchor)).toReversed();
      anchor = lastFirst.pop();
      return anchor ?? null;
    });
  }
}
