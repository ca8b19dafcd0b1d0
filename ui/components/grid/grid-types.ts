import type { CSSProperties, ReactNode } from 'react';
import type { Live } from '../../base/hooks/use-live-value';

export interface GridSortEntry {
  columnId: string;
  direction: 'asc' | 'desc';
}

/** The first entry decides, and each later one breaks the ties that are left. */
export type GridSort = readonly GridSortEntry[];

export interface GridOption {
  value: string;
  label: string;
}

export interface GridColumn<Row> {
  id: string;
  label: string;
  /** Chooses the editor. A date's value has the form YYYY-MM-DD. */
  type?: 'text' | 'number' | 'boolean' | 'date' | 'select';
  width?: number | string;
  minWidth?: number | string;
  align?: CSSProperties['textAlign'];
  sortable?: boolean;
  getValue?(row: Row): unknown;
  /** The value to sort by, where that is another. */
  sortValue?(row: Row): unknown;
  editable?: boolean | ((row: Row) => boolean);
  /** The choices of a "select" column. */
  options?: Live<readonly GridOption[]>;
  required?: boolean;
  /** The content of a cell that is not editable. */
  renderCell?(row: Row): ReactNode;
  footer?(rows: readonly Row[]): ReactNode;
}

/** The text as typed, also in a number column; a chosen option's value; or a checkbox's state. */
export type GridCellValue = string | boolean;
