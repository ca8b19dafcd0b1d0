import type { ReactNode } from 'react';
import type { ExplorerDeletedTable, ExplorerTable } from '../../../shared/data-explorer';
import { ageText } from '../../base/age-text';
import { Badge, QuietBadge } from '../../components/badge';
import { Icon } from '../../components/icon';
import { SCROLLABLE } from '../../components/scrollable';
import { sizeClassName, sizeText } from './table-size';

export interface TablesProps {
  tables: ExplorerTable[];
  onDelete(tableName: string): void;
}

interface Column<Row> {
  title: string;
  className?: string;
  isTitleHidden?: boolean;
  cell(row: Row): ReactNode;
}

const NAME: Column<ExplorerTable> = {
  title: 'Table Name',
  cell: ({ tableName }) => <b className="text-break">{tableName}</b>,
};
const TABLE_ID: Column<{ tableName: string; tableId?: string }> = {
  title: 'Table ID',
  cell: ({ tableId = 'system' }) => <code className="text-body-secondary">{tableId}</code>,
};
const TYPE: Column<ExplorerTable> = {
  title: 'Type',
  cell: ({ type = 'table' }) => <QuietBadge>{type}</QuietBadge>,
};
const ROW_COUNT: Column<ExplorerTable> = {
  title: 'Row Count',
  className: 'text-end',
  cell: ({ rowCount }) => rowCount?.toLocaleString() ?? '-',
};
const BYTES: Column<ExplorerTable> = {
  title: 'Bytes',
  className: 'text-end text-nowrap',
  cell: ({ bytes }) => <b className={sizeClassName(bytes)}>{sizeText(bytes)}</b>,
};
const DEFINITION: Column<ExplorerTable> = {
  title: 'SQL Definition',
  className: 'orvel-sql-column',
  cell: ({ sql }) => (sql ? <SqlDefinition sql={sql} /> : '-'),
};
const DELETED_NAME: Column<ExplorerDeletedTable> = {
  title: NAME.title,
  cell: ({ tableName }) => <b className="text-body-secondary text-break">{tableName}</b>,
};
const DELETED_AT: Column<ExplorerDeletedTable> = {
  title: 'Deleted At',
  cell: ({ deletedAt }) => (
    <span title={new Date(deletedAt).toLocaleString()}>{ageText(new Date(deletedAt))}</span>
  ),
};

export function RegisteredTables({ tables, onDelete }: TablesProps) {
  return (
    <TableCard
      title="Registered Tables"
      badge={<Badge tone="success">Active</Badge>}
      explanation="These tables are registered with the TableContainer and actively used by the application."
      emptyText="No registered tables found"
      rows={tables}
      columns={[NAME, TABLE_ID, ROW_COUNT, BYTES, deleteColumn(onDelete)]}
    />
  );
}

export function UnregisteredTables({ tables, onDelete }: TablesProps) {
  return (
    <TableCard
      title="Unregistered Tables"
      badge={<Badge>Raw SQLite</Badge>}
      explanation="These tables exist in the SQLite database but are not registered with the TableContainer. They may be system tables, change tracking tables, or legacy tables."
      rows={tables}
      columns={[NAME, TYPE, ROW_COUNT, BYTES, DEFINITION, deleteColumn(onDelete)]}
    />
  );
}

export function DeletedTables({ tables }: { tables: ExplorerDeletedTable[] }) {
  return (
    <TableCard
      title="Deleted Tables"
      badge={<Badge tone="danger">Deleted</Badge>}
      explanation="These tables have been deleted. Their definitions are retained so other devices know to stop syncing data for them."
      rows={tables}
      columns={[DELETED_NAME, TABLE_ID, DELETED_AT]}
    />
  );
}

interface TableCardProps<Row> {
  title: string;
  badge: ReactNode;
  explanation: string;
  emptyText?: string;
  rows: Row[];
  columns: Column<NoInfer<Row>>[];
}

function TableCard<Row extends { tableName: string; tableId?: string }>(
  props: TableCardProps<Row>,
) {
  const { title, badge, explanation, emptyText, rows, columns } = props;
  return (
    <section className="card mb-3" aria-label={title}>
      <div className="card-header">
        <div className="d-flex align-items-center justify-content-between">
          <h3 className="h6 mb-0">
            {title} ({rows.length})
          </h3>
          {badge}
        </div>
        <small className="text-body-secondary">{explanation}</small>
      </div>
      {rows.length === 0 ? (
        <div className="card-body text-body-secondary">{emptyText}</div>
      ) : (
        <table className="orvel-card-table table table-sm table-hover align-baseline">
          <thead>
            <tr>
              {columns.map(({ title, className, isTitleHidden }) => (
                <th key={title} className={className}>
                  <span className={isTitleHidden ? 'visually-hidden' : undefined}>{title}</span>
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => (
              <tr key={row.tableId ?? row.tableName}>
                {columns.map(({ title, className, cell }) => (
                  <td key={title} className={className}>
                    {cell(row)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </section>
  );
}

function deleteColumn(onDelete: TablesProps['onDelete']): Column<ExplorerTable> {
  return {
    title: 'Delete',
    className: 'orvel-narrow-column position-relative',
    isTitleHidden: true,
    cell: ({ tableName }) => (
      <button
        type="button"
        className="btn btn-sm btn-outline-danger border-0"
        title={`Delete ${tableName}`}
        onClick={() => onDelete(tableName)}
      >
        <Icon name="bi-trash" />
      </button>
    ),
  };
}

function SqlDefinition({ sql }: { sql: string }) {
  return (
    <details>
      <summary className="small">View SQL</summary>
      <pre className="orvel-code-block mt-1" {...SCROLLABLE}>
        {sql}
      </pre>
    </details>
  );
}
