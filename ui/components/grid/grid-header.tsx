/*
 * Draws a column's heading, as a button if the column can be sorted, with an arrow for its
 * direction and its rank when several columns sort.
 */
import { isSortable } from './grid-sort';
import type { GridColumn, GridSort } from './grid-types';

export interface GridHeaderProps<Row> {
  column: GridColumn<Row>;
  sort: GridSort;
  onSort(keepsOthers: boolean): void;
}

const DIRECTIONS = {
  asc: { arrow: '↓', state: 'ascending' },
  desc: { arrow: '↑', state: 'descending' },
} as const;

export function GridHeader<Row>({ column, sort, onSort }: GridHeaderProps<Row>) {
  const { label, width, minWidth } = column;
  // Counts from 1, and 0 means unsorted: `findIndex` gives -1, and `sort[-1]` is undefined. A
  // column second of two gets its arrow and a 2, but `aria-sort` goes to the first alone.
  const rank = sort.findIndex(({ columnId }) => columnId === column.id) + 1;
  const entry = sort[rank - 1];
  const direction = entry && DIRECTIONS[entry.direction];
  return (
    <th
      scope="col"
      style={{ width, minWidth }}
      aria-sort={rank === 1 ? direction?.state : undefined}
    >
      {isSortable(column) ? (
        <button
          type="button"
          className="orvel-data-grid-sort"
          title="Sort; Shift-click adds another column"
          onClick={(event) => onSort(event.shiftKey)}
        >
          {label}
          {direction && ` ${direction.arrow}${sort.length > 1 ? rank : ''}`}
        </button>
      ) : (
        label
      )}
    </th>
  );
}
