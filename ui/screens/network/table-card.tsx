/*
 * Shows a titled card with a table, or a muted text when there are no rows; the title doubles as
 * the table's label, so callers cannot pass one.
 */
import { ColumnTable, type ColumnTableProps } from '../../components/column-table';
import { Muted } from '../../components/muted';
import { Card } from './parts';

export interface TableCardProps<Row> extends Omit<ColumnTableProps<Row>, 'label'> {
  title: string;
  /** Stands in place of a table without rows. */
  emptyText: string;
}

export function TableCard<Row>({ title, emptyText, ...table }: TableCardProps<Row>) {
  return (
    <Card title={title} bodyClassName="py-2">
      {table.rows.length === 0 ? (
        <Muted>{emptyText}</Muted>
      ) : (
        <ColumnTable label={title} {...table} />
      )}
    </Card>
  );
}
