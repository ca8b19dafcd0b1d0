import type { SortBy } from '../types';

export interface SortKey {
  name: string;
  isDescending: boolean;
}

/** Negative when `a` goes first. As in SQLite, null is lower than every value. */
export function sortLikeSQL(sortBy: SortBy, a: object, b: object): number {
  for (const key of sortBy) {
    const { name, isDescending } = parseSortKey(key);
    const order = compareValues(Reflect.get(a, name), Reflect.get(b, name));
    if (order !== 0) return isDescending ? -order : order;
  }
  return 0;
}

export function parseSortKey(key: string): SortKey {
  const isDescending = key.startsWith('-');
  return { name: isDescending ? key.slice(1) : key, isDescending };
}

/** Ends the list with the primary key: only in an order without ties can a page follow a row. */
export function totalOrder(sortBy: SortBy | undefined, primaryKeyName: string): SortBy {
  const keys = sortBy ?? [];
  const hasPrimaryKey = keys.some((key) => parseSortKey(key).name === primaryKeyName);
  return hasPrimaryKey ? keys : [...keys, primaryKeyName];
}

function compareValues(a: unknown, b: unknown): number {
  if (a === null || a === undefined) return b === null || b === undefined ? 0 : -1;
  if (b === null || b === undefined) return 1;
  if (a < b) return -1;
  return a > b ? 1 : 0;
}
