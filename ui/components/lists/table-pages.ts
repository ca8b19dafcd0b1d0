import type { Cursor } from '../../../sdk/orm/query/cursor';
import type { Table } from '../../../sdk/orm/table/table';
import type { DataFilter, Row, SortBy } from '../../../sdk/orm/types';
import type { LoadMore } from './use-pages';

export interface TableSearch<T extends Row> {
  table: Table<T>;
  searchText: string;
  sortBy?: SortBy;
  /** Turns the text into a filter. When absent, every word of the text must occur in some field. */
  getFilter?(searchText: string): DataFilter | undefined;
}

const PAGE_SIZE = 10;
const SEARCH_PAGE_SIZE = 6;

/** Reads the rows that a search finds, page by page from one cursor. */
export function tablePages<T extends Row>(
  search: TableSearch<T>,
  plainPageSize = PAGE_SIZE,
): LoadMore<T> {
  const { table, searchText, getFilter } = search;
  const pageSize = searchText ? SEARCH_PAGE_SIZE : plainPageSize;
  const hasNames = table.metaData.fields.some(({ name }) => name === 'name');
  let cursor: Cursor<T> | undefined;

  return async (listedRows) => {
    const listedKeys = new Set(listedRows.map((row) => row[table.primaryKeyName]));
    // Kept only by a page that succeeds: a failed one has passed rows that nobody was given.
    const reading = cursor ?? openCursor(search);
    cursor = undefined;
    const page: T[] = [];
    while (page.length < pageSize) {
      const row = await reading.next();
      if (!row) break;
      if (!listedKeys.has(row[table.primaryKeyName])) page.push(row);
    }
    if (page.length > 0) cursor = reading;
    return searchText && hasNames && !getFilter ? rankByName(page, searchText) : page;
  };
}

function openCursor<T extends Row>({ table, searchText, sortBy, getFilter }: TableSearch<T>) {
  const filter = getFilter?.(searchText);
  return table.cursor(filter ?? {}, filter ? { sortBy } : { sortBy, textSearch: searchText });
}

/** Rows whose name holds more of the words come first. */
function rankByName<T extends Row>(rows: T[], searchText: string): T[] {
  const words = searchText.toLowerCase().split(' ');
  const countWords = (row: Row) => {
    const name = String(row.name ?? '').toLowerCase();
    return words.filter((word) => name.includes(word)).length;
  };
  return rows.toSorted((a, b) => countWords(a) - countWords(b)).reverse();
}
