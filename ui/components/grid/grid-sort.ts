/*
 * Orders grid rows and works out the next sort state after a click on a column. Sorting resolves
 * each entry to a column and a sign once, then compares rows entry by entry until one differs. The
 * functions return new arrays and leave the rows and the sort given to them unchanged.
 */
import type { GridColumn, GridSort } from './grid-types';

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

export function isSortable<Row>(column: GridColumn<Row>): boolean {
  return column.sortable !== false && Boolean(column.getValue ?? column.sortValue);
}

/** Rows that tie keep the order in which they were given. */
export function sortRows<Row>(
  rows: readonly Row[],
  sort: GridSort,
  columns: readonly GridColumn<Row>[],
): Row[] {
  // An entry whose column is no longer among `columns` is dropped, and the remaining ones still
  // sort.
  const keys = sort.flatMap(({ columnId, direction }) => {
    const column = columns.find(({ id }) => id === columnId);
    return column ? [{ column, sign: direction === 'desc' ? -1 : 1 }] : [];
  });
  return rows.toSorted((a, b) => {
    for (const { column, sign } of keys) {
      const difference = compareValues(sortValueOf(a, column), sortValueOf(b, column));
      // Zero falls through to the next entry, and so does NaN, which a subtraction gives for a NaN
      // value.
      if (difference) return sign * difference;
    }
    return 0;
  });
}

/** Rows whose key is not among `keys` come last. */
export function keepOrder<Row>(
  rows: readonly Row[],
  keys: readonly string[],
  rowKey: (row: Row) => string,
): Row[] {
  const positionsByKey = new Map(keys.map((key, position) => [key, position]));
  // With keys ['b', 'a'], b gets 0, a gets 1 and any other row 2.
  const positionOf = (row: Row) => positionsByKey.get(rowKey(row)) ?? keys.length;
  return rows.toSorted((a, b) => positionOf(a) - positionOf(b));
}

/** A column goes from unsorted to ascending, to descending, and back. */
export function sortAfterClick(sort: GridSort, columnId: string, keepsOthers: boolean): GridSort {
  const direction = sort.find((entry) => entry.columnId === columnId)?.direction;
  const others = keepsOthers ? sort.filter((entry) => entry.columnId !== columnId) : [];
  if (direction === 'desc') return others;
  // The clicked column moves to the end: with others kept, a click on a in [a asc, b asc] gives [b
  // asc, a desc].
  return [...others, { columnId, direction: direction ? 'desc' : 'asc' }];
}

function sortValueOf<Row>(row: Row, column: GridColumn<Row>): unknown {
  return column.sortValue?.(row) ?? column.getValue?.(row) ?? '';
}

function compareValues(a: unknown, b: unknown): number {
  // Only two numbers are subtracted. Any other pair is compared as text, where "item 2" still
  // precedes "item 10" and case makes no difference.
  if (typeof a === 'number' && typeof b === 'number') return a - b;
  return collator.compare(String(a), String(b));
}
