import { Fragment, type ReactNode } from 'react';
import { classNames } from '../base/class-names';

export interface Column<Row> {
  title: string;
  /** Stands after the title, such as an information icon. */
  note?: ReactNode;
  className?: string;
  cell(row: Row): ReactNode;
}

export interface ColumnTableProps<Row> {
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  keyOf(row: Row): string;
  /** Draws more of a row, below it and across all columns. */
  detailsOf?(row: Row): ReactNode;
}

/** A table to read. Where it is too narrow for columns, each row becomes a list of titled values. */
export function ColumnTable<Row>({
  label,
  columns,
  rows,
  keyOf,
  detailsOf,
}: ColumnTableProps<Row>) {
  return (
    <div className={`orvel-column-table ${columns.length > 6 ? 'orvel-many-columns' : ''}`}>
      <table className="table table-sm small mb-0" aria-label={label}>
        <thead>
          <tr>
            {columns.map(({ title, note, className }) => (
              <th
                key={title}
                scope="col"
                className={classNames(className, !!note && 'orvel-has-note')}
              >
                {title}
                {note}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => {
            const details = detailsOf?.(row);
            return (
              <Fragment key={keyOf(row)}>
                <tr>
                  {columns.map(({ title, className, cell }) => (
                    <td key={title} className={className} data-title={title}>
                      <div>{cell(row)}</div>
                    </td>
                  ))}
                </tr>
                {details && (
                  <tr>
                    <td colSpan={columns.length}>{details}</td>
                  </tr>
                )}
              </Fragment>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}
