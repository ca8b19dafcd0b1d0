import { errorMessage } from '../../util/errors';
import { fieldValue } from '../field-value';
import type { Field, ITableMetaData, Row, SqlDatabase } from '../types';
import type { ColumnField } from './column-fields';
import { isTransactional } from './database';
import { quoteIdentifier } from './quoting';
import { hasOtherVersions, type Statement, type TableStatements } from './statements';
import { columnType, columnValue, globalDefaultValues } from './values';

export interface MigratedTable {
  readonly db: SqlDatabase;
  readonly tableName: string;
  readonly metaData: ITableMetaData;
  readonly columns: readonly ColumnField[];
  readonly isFallback: boolean;
  localRowCondition(keySql: string): string;
  initRecord(): Row;
  fillColumns?: (names: string[]) => void | Promise<void>;
}

interface StoredColumn {
  tableName: string;
  tableSql: string;
  name: string;
  isRequired: number;
  isKey: number;
  /** Whether the column still lacks its values, since the upgrade that added it was broken off. */
  isUnfilled: number;
}

// Table names are compared regardless of case, as SQLite itself does.
const STORED_COLUMNS = `SELECT t.name AS tableName, t.sql AS tableSql, c.name AS name,
    c."notnull" AS isRequired, c.pk AS isKey,
    c.name IN (SELECT name FROM pragma_index_info(?)) AS isUnfilled
  FROM sqlite_master AS t, pragma_table_info(t.name) AS c
  WHERE t.type = 'table' AND t.name = ? COLLATE NOCASE`;

const MARKED_COLUMNS = 'SELECT name FROM pragma_index_info(?)';

const STORED_INDEXES = "SELECT name FROM sqlite_master WHERE type = 'index' AND tbl_name = ?";

/** Creates the table, or rebuilds it when its fields changed. True after a rebuild. */
export async function migrateTable(
  table: MigratedTable,
  statements: TableStatements,
): Promise<boolean> {
  const { db, tableName } = table;
  await db.exec(statements.create);
  // No wait between look and rebuild: another source of this table may be migrating it too.
  const params = [statements.unfilledMark, tableName];
  const stored = isTransactional(db)
    ? db.allSync<StoredColumn>(STORED_COLUMNS, params)
    : await db.all<StoredColumn>(STORED_COLUMNS, params);
  const isOutdated = !isCurrent(stored, tableName, statements);
  if (isOutdated) await rebuildTable(table, statements, stored);
  if (table.fillColumns) await fillMarkedColumns(table, statements);
  return isOutdated;
}

async function rebuildTable(
  table: MigratedTable,
  statements: TableStatements,
  stored: readonly StoredColumn[],
): Promise<void> {
  if (table.isFallback) assertNoLocalRows(table, stored);
  const { db, tableName } = table;
  console.log(`Table "${tableName}" is out of date, updating...`);
  const { columns: fields } = table;
  const added = fields
    .map(({ name }) => name)
    .filter((name) => !stored.some((column) => column.name === name));
  const defaults = table.initRecord();
  const selection = fields.map((field) =>
    columnSource(field, added.includes(field.name), defaults),
  );
  const lacksValues = ({ name, optional }: Field) => {
    const column = stored.find((each) => each.name === name);
    return !column || column.isUnfilled || (!optional && !column.isRequired);
  };
  const toFill = fields.filter((field) => hasOtherVersions(table.metaData) || lacksValues(field));
  const rebuild = [
    ...statements.rebuild(selection, Date.now()),
    ...(table.fillColumns && toFill.length > 0 ? statements.markUnfilled(toFill) : []),
  ];
  if (isTransactional(db)) {
    // Broken off half-way, a rebuild would leave an empty table that counts as current.
    db.runInTransaction(() => {
      for (const { sql, params } of rebuild) db.execSync(sql, params);
    });
  } else for (const { sql, params } of rebuild) await db.exec(sql, params);
}

/** Nobody gets the table before this is done. What a kill breaks off is done at the next build. */
async function fillMarkedColumns(
  { db, fillColumns }: MigratedTable,
  { unfilledMark, removeUnfilledMark }: TableStatements,
): Promise<void> {
  const marked = await db.all<{ name: string }>(MARKED_COLUMNS, [unfilledMark]);
  if (marked.length === 0) return;
  await fillColumns?.(marked.map(({ name }) => name));
  await db.exec(removeUnfilledMark);
}

function isCurrent([stored]: StoredColumn[], tableName: string, statements: TableStatements) {
  if (!stored) throw new Error(`Table "${tableName}" could not be created`);
  if (stored.tableName !== tableName) {
    throw new Error(`Table "${tableName}" differs only in case from table "${stored.tableName}"`);
  }
  return (
    stored.tableSql === statements.create.replace('CREATE TABLE IF NOT EXISTS', 'CREATE TABLE')
  );
}

/** Fails if some rows are on this device alone: any Writer can plant a definition whose rebuild drops columns. */
function assertNoLocalRows(table: MigratedTable, stored: readonly StoredColumn[]): void {
  const { db, tableName } = table;
  const key = quoteIdentifier(stored.find(({ isKey }) => isKey)?.name ?? 'rowid');
  const sql = `SELECT 1 FROM ${quoteIdentifier(tableName)} AS stored
    WHERE ${table.localRowCondition(`stored.${key}`)} LIMIT 1`;
  if (!isTransactional(db) || db.getSync(sql)) throw localRowsError(tableName);
}

export function localRowsError(tableName: string): Error {
  return new Error(
    `Table "${tableName}" has rows that are on this device alone, so only its package may change it`,
  );
}

function columnSource(field: Field, isAdded: boolean, defaults: Row): Statement {
  const name = quoteIdentifier(field.name);
  // Cast to a text by SQLite, the number 5 would be "5.0", and a flag, which alone is kept as an integer, "0".
  const oldColumn =
    columnType(field) === 'TEXT'
      ? `CASE WHEN typeof(${name}) = 'integer' THEN iif(${name}, 'true', 'false')
          WHEN typeof(${name}) = 'real' AND ${name} = CAST(${name} AS INTEGER) THEN CAST(${name} AS INTEGER)
          ELSE ${name} END`
      : name;
  if (field.optional) return { sql: isAdded ? 'NULL' : oldColumn };
  return {
    sql: isAdded ? '?' : `COALESCE(${oldColumn}, ?)`,
    params: [columnValue(field, fieldValue(defaults, field.name) ?? globalDefaultValues(field))],
  };
}

/** Creates the declared indexes and drops all others. */
export async function migrateIndexes(
  { db, tableName, metaData }: MigratedTable,
  statements: TableStatements,
): Promise<void> {
  const declaredNames = new Set<string>();
  for (const index of metaData.indexes ?? []) {
    const name = statements.indexName(index);
    declaredNames.add(name);
    try {
      await db.exec(statements.createIndex(index));
    } catch (error) {
      console.error(
        `Error creating index "${name}" on table "${tableName}": ${errorMessage(error)}`,
      );
      // A package relies on its rows being unique; any other missing index only costs time.
      if (index.unique && metaData.packageId) throw error;
    }
  }
  for (const { name } of await db.all<{ name: string }>(STORED_INDEXES, [tableName])) {
    if (declaredNames.has(name) || name.startsWith('sqlite_autoindex_')) continue;
    console.log(`Dropping index "${name}" because it's no longer in the schema.`);
    await db.exec(`DROP INDEX IF EXISTS ${quoteIdentifier(name)}`);
  }
}
