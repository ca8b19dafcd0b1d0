/*
 * Draws the owner's rows as a table of editors and reports edits, sort clicks and requests for a
 * new row through callbacks. `useRowOrder` decides the order that is drawn: sorted while the focus
 * is elsewhere, held still once it comes in, and sorted again by a click on a header. `GridRow`
 * marks its cells with their row and column indexes, by which both the key handling and the focus
 * on a new row find them. Adding a row can span several renders: the known keys are noted, the
 * owner is called, and an effect waits for a key it does not know.
 */
import { type FocusEvent, useEffect, useMemo, useRef, useState } from 'react';
import { classNames } from '../../base/class-names';
import { type Live, useLiveValue } from '../../base/hooks/use-live-value';
import { CellEditor } from './cell-editor';
import { GridHeader } from './grid-header';
import { focusAndSelect, moveBetweenCells } from './grid-keys';
import { keepOrder, sortAfterClick, sortRows } from './grid-sort';
import type { GridCellValue, GridColumn, GridSort } from './grid-types';

export interface DataGridProps<Row> {
  rows: Live<readonly Row[]>;
  columns: readonly GridColumn<Row>[];
  /**
   * Has to be unique and to stay the same through edits. It identifies the row to React, in the
   * frozen order and in the search for an added row.
   */
  rowKey(row: Row): string;
  /** Names the row to assistive technology and in its error line. Without it, the key does. */
  rowLabel?(row: Row): string;
  /**
   * A text is drawn in a line below the row and marks all of the row's editors as invalid. An
   * empty one counts as no error.
   */
  getRowError?(row: Row): string | null | undefined;
  /**
   * Read at the first render only; a later change has no effect.
   */
  defaultSort?: GridSort;
  /** The sort, if the owner decides it. */
  sort?: Live<GridSort | undefined>;
  /**
   * Called for each sort click, whether or not `sort` is given.
   */
  onSortChange?(sort: GridSort): void;
  /** The grid keeps no copy of an edit: the owner puts it into `rows`. */
  onCellChange(row: Row, columnId: string, value: GridCellValue): void;
  /** Called by a button in the footer, which is there only if this is given. */
  onAddRow?(): void;
  addRowLabel?: string;
  disabled?: boolean;
  /** The table's accessible name. */
  label?: string;
  className?: string;
}

/**
 * For a column with neither a `minWidth` nor a numeric `width`.
 */
const COLUMN_MIN_WIDTH_PX = 80;

/**
 * An editable table that sorts by several columns and is worked by keyboard like a spreadsheet.
 *
 * @example
 * <DataGrid
 *   rows={items}
 *   rowKey={(item) => item.id}
 *   columns={[{ id: 'name', label: 'Name', editable: true, getValue: (item) => item.name }]}
 *   onCellChange={(item, id, value) => save({ ...item, [id]: value }, { editedFields: [id] })}
 * />
 */
export function DataGrid<Row>(props: DataGridProps<Row>) {
  const { columns, rowKey, onAddRow } = props;
  const { rows, shownRows, sort, sortBy, setIsFrozen } = useRowOrder(props);
  const body = useRef<HTMLTableSectionElement>(null);
  const addRowButton = useRef<HTMLButtonElement>(null);
  // The row keys from before the last press of the add button, or undefined while no new row is
  // awaited.
  const keysBeforeAdding = useRef<Set<string>>(undefined);

  // Has no dependency list, because the owner may deliver the row in any later render. With the
  // known keys a and b and the shown rows a, c, b, the index is 1 and the first enabled input of
  // that row gets the focus. Until an unknown key appears, the wait goes on.
  useEffect(() => {
    const knownKeys = keysBeforeAdding.current;
    const index = knownKeys ? shownRows.findIndex((row) => !knownKeys.has(rowKey(row))) : -1;
    if (index < 0) return;
    // Ends the wait even if the row has no enabled input, so later renders don't pull the focus
    // away from the user.
    keysBeforeAdding.current = undefined;
    const input = body.current?.querySelector<HTMLElement>(
      `[data-grid-row="${index}"] input:enabled`,
    );
    if (input) focusAndSelect(input);
  });

  function addRow(): void {
    // Taken before the owner is called, or a row put into the same array at once would count as
    // known.
    keysBeforeAdding.current = new Set(rows.map((row) => rowKey(row)));
    onAddRow?.();
  }

  // React's blur event bubbles, so this also runs when the focus goes from one cell to the next.
  // The order thaws only when the new place is outside the table.
  function thawOnLeaving({ currentTarget, relatedTarget }: FocusEvent): void {
    // A cell stays the active element while the user is in another window.
    if (!currentTarget.contains(relatedTarget ?? document.activeElement)) setIsFrozen(false);
  }

  return (
    <div className={classNames('table-responsive', props.className)}>
      <table
        className="orvel-data-grid orvel-table-surface table table-sm table-striped table-hover align-middle mb-0"
        style={{ minWidth: `calc(${columns.map(minWidthOf).join(' + ')})` }}
        aria-label={props.label}
        onFocus={() => setIsFrozen(true)}
        onBlur={thawOnLeaving}
      >
        <thead>
          <tr>
            {columns.map((column) => (
              <GridHeader
                key={column.id}
                column={column}
                sort={sort}
                onSort={(keepsOthers) => sortBy(column.id, keepsOthers)}
              />
            ))}
          </tr>
        </thead>
        <tbody
          ref={body}
          onKeyDown={(event) =>
            moveBetweenCells(event, {
              // An `editable` function counts as true here, since it needs a row to decide. Where
              // it refuses a row, the search passes over a cell that holds no control.
              isColumnEditable: (index) => Boolean(columns[index]?.editable),
              addRowButton: addRowButton.current,
            })
          }
        >
          {shownRows.map((row, index) => (
            <GridRow key={rowKey(row)} grid={props} row={row} index={index} />
          ))}
        </tbody>
        {(onAddRow || columns.some(hasFooter)) && (
          <tfoot>
            {columns.some(hasFooter) && (
              <tr className="fw-bold">
                {columns.map((column) => (
                  <td key={column.id} style={{ textAlign: alignmentOf(column) }}>
                    {column.footer?.(rows)}
                  </td>
                ))}
              </tr>
            )}
            {onAddRow && (
              <tr>
                <td colSpan={columns.length}>
                  <button
                    ref={addRowButton}
                    type="button"
                    className="btn btn-sm btn-link text-decoration-none"
                    disabled={props.disabled}
                    onClick={addRow}
                  >
                    <i className="bi bi-plus-lg me-1" aria-hidden />
                    {props.addRowLabel || 'Add row'}
                  </button>
                </td>
              </tr>
            )}
          </tfoot>
        )}
      </table>
    </div>
  );
}

/** The rows in their order, which is frozen while the focus is in the table: no row moves away under an edit. */
function useRowOrder<Row>(props: DataGridProps<Row>) {
  const { columns, rowKey } = props;
  const liveRows = useLiveValue(props.rows);
  const liveSort = useLiveValue(props.sort);
  // Used while the owner gives no `sort`.
  const [ownSort, setOwnSort] = useState(props.defaultSort ?? []);
  const [isFrozen, setIsFrozen] = useState(false);
  // The keys in the order last drawn. A ref is enough, as they are only read when the order is
  // worked out again.
  const shownKeys = useRef<string[]>(undefined);
  const [rows, sort] = [liveRows.value, liveSort.value ?? ownSort];

  // biome-ignore lint/correctness/useExhaustiveDependencies: the revisions tell of changes in place
  const shownRows = useMemo(() => {
    // Coming into the table switches from sorting to the last drawn order. If a name in the first
    // row is changed from Ann to Zoe, the row stays first until the focus leaves, and only then
    // moves down.
    const ordered =
      isFrozen && shownKeys.current
        ? keepOrder(rows, shownKeys.current, rowKey)
        : sortRows(rows, sort, columns);
    // Stored after a frozen pass too, so rows that arrived meanwhile keep their place in the next
    // one.
    shownKeys.current = ordered.map((row) => rowKey(row));
    return ordered;
  }, [rows, sort, columns, rowKey, isFrozen, liveRows.revision, liveSort.revision]);

  function sortBy(columnId: string, keepsOthers: boolean): void {
    const next = sortAfterClick(sort, columnId, keepsOthers);
    // The clicked header button is inside the table, so its focus may have frozen the order.
    // Without this, the new sort would not show until the focus left.
    setIsFrozen(false);
    // Has no visible effect while the owner's `sort` is set, which goes first.
    setOwnSort(next);
    props.onSortChange?.(next);
  }

  return { rows, shownRows, sort, sortBy, setIsFrozen };
}

/**
 * `index` is the place in the shown order, not in the owner's `rows`. The error line has no cell
 * marked with it, so arrow keys and Enter pass over that line.
 */
function GridRow<Row>({ grid, row, index }: { grid: DataGridProps<Row>; row: Row; index: number }) {
  const error = grid.getRowError?.(row);
  // Only null or undefined falls back to the key; an empty label stays empty.
  const rowLabel = grid.rowLabel?.(row) ?? grid.rowKey(row);
  return (
    <>
      <tr className={error ? 'orvel-data-grid-failing' : undefined}>
        {grid.columns.map((column, columnIndex) => (
          <td
            key={column.id}
            data-grid-row={index}
            data-grid-col={columnIndex}
            style={{ textAlign: alignmentOf(column) }}
          >
            {isEditable(column, row) ? (
              <CellEditor
                column={column}
                value={column.getValue?.(row)}
                label={`${column.label} — ${rowLabel}`}
                disabled={grid.disabled}
                invalid={Boolean(error)}
                onChange={(value) => grid.onCellChange(row, column.id, value)}
              />
            ) : (
              (column.renderCell?.(row) ?? String(column.getValue?.(row) ?? ''))
            )}
          </td>
        ))}
      </tr>
      {error && (
        <tr className="orvel-data-grid-failing">
          <td colSpan={grid.columns.length} role="alert" className="small text-danger-emphasis">
            <i className="bi bi-exclamation-octagon-fill me-2" aria-hidden />
            {rowLabel}: {error}
          </td>
        </tr>
      )}
    </>
  );
}

/**
 * Decides for one row, so the same column can hold editors in some rows and plain text in others.
 */
function isEditable<Row>({ editable }: GridColumn<Row>, row: Row): boolean {
  return typeof editable === 'function' ? editable(row) : Boolean(editable);
}

function hasFooter<Row>({ footer }: GridColumn<Row>): boolean {
  return Boolean(footer);
}

/**
 * A given `align` wins, even for numbers.
 */
function alignmentOf<Row>({ align, type }: GridColumn<Row>) {
  return align ?? (type === 'number' ? 'right' : undefined);
}

/**
 * `minWidth` goes first, then a numeric `width`: 120 becomes "120px". A `width` given as text is
 * not used, so such a column counts as 80px. The results are added up inside a CSS `calc()`, so a
 * text has to be a length that is valid there.
 */
function minWidthOf<Row>({ minWidth, width }: GridColumn<Row>): string {
  const least = minWidth ?? (typeof width === 'number' ? width : COLUMN_MIN_WIDTH_PX);
  return typeof least === 'number' ? `${least}px` : least;
}
