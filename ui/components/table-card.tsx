/*
 * Shows a table inside a card, or a muted text in its place when there are no rows. The card's
 * title serves as the table's label too.
 */
import { Card, type CardProps } from './card';
import { ColumnTable, type ColumnTableProps } from './column-table';
import { Muted } from './muted';

export interface TableCardProps<Row>
  extends Omit<ColumnTableProps<Row>, 'label'>,
    Pick<CardProps, 'title' | 'note' | 'actions'> {
  explanation?: string;
  /** Stands in place of a table without rows. */
  emptyText?: string;
}

export function TableCard<Row>(props: TableCardProps<Row>) {
  // Whatever is not taken out here goes on to ColumnTable.
  const { title, note, actions, explanation, emptyText, ...table } = props;
  return (
    <Card title={title} note={note} actions={actions} bodyClassName="py-2">
      {explanation && <Muted>{explanation}</Muted>}
      {table.rows.length === 0 ? (
        <Muted>{emptyText}</Muted>
      ) : (
        <ColumnTable label={title} {...table} />
      )}
    </Card>
  );
}
