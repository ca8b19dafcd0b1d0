/*
 * Draws the explorer's three cards of tables: registered, unregistered and deleted. The columns
 * are constants that turn a row into a cell, and each card picks its own set of them in its own
 * order. The delete column alone is built on each render, because it needs the caller's callback.
 * That callback gets just the table's name; any question to the user and the deletion itself are
 * up to the caller.
 */
import type { ExplorerDeletedTable, ExplorerTable } from '../../../shared/data-explorer';
import { ageText } from '../../base/age-text';
import { Badge, QuietBadge } from '../../components/badge';
import type { Column } from '../../components/column-table';
import { Icon } from '../../components/icon';
import { SCROLLABLE } from '../../components/scrollable';
import { TableCard } from '../../components/table-card';
import { sizeClassName, sizeText } from './table-size';

export interface TablesProps {
  tables: ExplorerTable[];
  onDelete(tableName: string): void;
}

/**
 * What live and deleted tables have in common, so that the key, the count and the id column can
 * serve more than one card.
 */
type AnyTable = { tableName: string; tableId?: string };

/**
 * A table without an id is keyed by its name, so names must be unique among those rows.
 */
const keyOf = ({ tableId, tableName }: AnyTable) => tableId ?? tableName;

const NAME: Column<ExplorerTable> = {
  title: 'Table Name',
  cell: ({ tableName }) => <b className="text-break">{tableName}</b>,
};
const TABLE_ID: Column<AnyTable> = {
  title: 'Table ID',
  // The default stands in for a missing id, so a table that has none reads "system".
  cell: ({ tableId = 'system' }) => <code className="text-body-secondary">{tableId}</code>,
};
const TYPE: Column<ExplorerTable> = {
  title: 'Type',
  cell: ({ type = 'table' }) => <QuietBadge>{type}</QuietBadge>,
};
const ROW_COUNT: Column<ExplorerTable> = {
  title: 'Row Count',
  className: 'text-end',
  // The dash is for a missing count only: a count of 0 is still drawn as "0".
  cell: ({ rowCount }) => rowCount?.toLocaleString() ?? '-',
};
const BYTES: Column<ExplorerTable> = {
  title: 'Bytes',
  className: 'text-end text-nowrap',
  // Text and colour both accept a missing size, which gives a dash in the quiet colour. A table of
  // 10,240 bytes reads "10 KB" in the primary colour, as that is the first size past the quiet
  // range.
  cell: ({ bytes }) => <b className={sizeClassName(bytes)}>{sizeText(bytes)}</b>,
};
const DEFINITION: Column<ExplorerTable> = {
  title: 'SQL Definition',
  className: 'orvel-sql-column ps-4',
  // An empty definition gets the dash too, not only a missing one.
  cell: ({ sql }) => (sql ? <SqlDefinition sql={sql} /> : '-'),
};
/**
 * Shares its title with the live tables' name column and differs in its quieter look.
 */
const DELETED_NAME: Column<ExplorerDeletedTable> = {
  title: NAME.title,
  cell: ({ tableName }) => <b className="text-body-secondary text-break">{tableName}</b>,
};
const DELETED_AT: Column<ExplorerDeletedTable> = {
  title: 'Deleted At',
  // The cell tells the age, and its tooltip the exact time in the user's locale.
  cell: ({ deletedAt }) => (
    <span title={new Date(deletedAt).toLocaleString()}>{ageText(new Date(deletedAt))}</span>
  ),
};

export function RegisteredTables({ tables, onDelete }: TablesProps) {
  return (
    <TableCard
      title="Registered Tables"
      actions={<Badge tone="success">Active</Badge>}
      explanation="These tables are registered with the TableContainer and actively used by the application."
      emptyText="No registered tables found"
      note={<Count of={tables} />}
      rows={tables}
      keyOf={keyOf}
      columns={[NAME, TABLE_ID, ROW_COUNT, BYTES, deleteColumn(onDelete)]}
    />
  );
}

/**
 * Shows type and definition where the registered card shows the table id, since these rows are
 * told apart by what SQLite holds about them.
 */
export function UnregisteredTables({ tables, onDelete }: TablesProps) {
  return (
    <TableCard
      title="Unregistered Tables"
      actions={<Badge>Raw SQLite</Badge>}
      explanation="These tables exist in the SQLite database but are not registered with the TableContainer. They may be system tables, change tracking tables, or legacy tables."
      note={<Count of={tables} />}
      rows={tables}
      keyOf={keyOf}
      columns={[NAME, TYPE, ROW_COUNT, BYTES, DEFINITION, deleteColumn(onDelete)]}
    />
  );
}

/**
 * Takes no `onDelete` and has no counts or sizes: what is left of these tables is a name, an id
 * and a time.
 */
export function DeletedTables({ tables }: { tables: ExplorerDeletedTable[] }) {
  return (
    <TableCard
      title="Deleted Tables"
      actions={<Badge tone="danger">Deleted</Badge>}
      explanation="These tables have been deleted. Their definitions are retained so other devices know to stop syncing data for them."
      note={<Count of={tables} />}
      rows={tables}
      keyOf={keyOf}
      columns={[DELETED_NAME, TABLE_ID, DELETED_AT]}
    />
  );
}

function Count({ of: tables }: { of: readonly AnyTable[] }) {
  return <span className="h6 ms-1 mb-0">({tables.length})</span>;
}

/**
 * A function and not a constant because the button closes over `onDelete`. Nothing is asked here,
 * so a click reaches the caller at once.
 */
function deleteColumn(onDelete: TablesProps['onDelete']): Column<ExplorerTable> {
  return {
    title: '',
    className: 'orvel-narrow-column',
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

/**
 * Folded until opened, so that long definitions do not stretch the rows.
 */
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
