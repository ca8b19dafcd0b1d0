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

/** Compares by whole characters, as SQLite does. The language puts those above U+FFFF before some others. */
export function compareTexts(a: string, b: string): number {
  const length = Math.min(a.length, b.length);
  let at = 0;
  while (at < length && a.charCodeAt(at) === b.charCodeAt(at)) at++;
  return at === length ? a.length - b.length : rankAt(a, at) - rankAt(b, at);
}

function rankAt(text: string, at: number): number {
  const code = text.charCodeAt(at);
  const isHalfCharacter = code >= 0xd800 && code < 0xe000;
  return isHalfCharacter ? code + 0x10000 : code;
}

function compareValues(a: unknown, b: unknown): number {
  if (a === null || a === undefined) return b === null || b === undefined ? 0 : -1;
  if (b === null || b === undefined) return 1;
  if (typeof a === 'string' && typeof b === 'string') return compareTexts(a, b);
  if (a < b) return -1;
  return a > b ? 1 : 0;
}
