import { getFullTableName } from '../../util/full-table-name';
import { idFromKey } from '../../util/ids';
import { toJSONString } from '../../util/serial-json';
import { simpleHash } from '../../util/simple-hash';
import { storableFields } from '../schema/fields';
import type { Field, ITableMetaData, TableIndex } from '../types';
import type { ColumnField } from './column-fields';
import { quoteIdentifier } from './quoting';
import { columnType } from './values';

/** Whether rows may come from an earlier or later version of the package, with other fields. */
export function hasOtherVersions({ packageId, versionNumber = 0 }: ITableMetaData): boolean {
  return packageId !== undefined && versionNumber > 0;
}

export interface Statement {
  sql: string;
  params?: readonly unknown[];
}

/** The SQL texts of one table. Those that every write needs are made once. */
export class TableStatements {
  /** Compared with the text SQLite keeps: any change to its layout rebuilds every stored table. */
  readonly create: string;
  readonly get: string;
  /** The rows of a JSON list of ids. */
  readonly getAll: string;
  readonly exists: string;
  /** Picks from a JSON list of ids those that have a row, each as `id`. */
  readonly storedIds: string;
  readonly insert: string;
  readonly delete: string;
  readonly clear: string;
  readonly drop: string;
  readonly unfilledMark: string;
  readonly removeUnfilledMark: string;
  /** Every field but the primary key. */
  readonly updatableFields: readonly Field[];
  readonly #tableName: string;
  readonly #table: string;
  readonly #columns: string;
  readonly #byKey: string;
  readonly #updateAll: string;

  constructor(metaData: ITableMetaData, columns: readonly ColumnField[] = metaData.fields) {
    const { primaryKeyName } = metaData;
    this.#tableName = getFullTableName(metaData);
    this.#table = quoteIdentifier(this.#tableName);
    this.#columns = columns.map(({ name }) => quoteIdentifier(name)).join(', ');
    this.#byKey = `WHERE ${quoteIdentifier(primaryKeyName)} = ?`;
    this.updatableFields = columns.filter(({ name }) => name !== primaryKeyName);
    this.#updateAll = this.#update(this.updatableFields);

    const definitions = columns.map((field) => columnDefinition(field, primaryKeyName)).join(',\n');
    const mark = hasOtherVersions(metaData) ? `\n/* ${fieldsMark(metaData.fields)} */` : '';
    const placeholders = columns.map(() => '?').join(', ');
    this.create = `CREATE TABLE IF NOT EXISTS ${this.#table} (\n ${definitions}${mark}\n) WITHOUT ROWID`;
    this.get = `SELECT * FROM ${this.#table} ${this.#byKey}`;
    this.getAll = `SELECT * FROM ${this.#table}
      WHERE ${quoteIdentifier(primaryKeyName)} IN (SELECT value FROM json_each(?))`;
    this.exists = `SELECT 1 FROM ${this.#table} ${this.#byKey}`;
    this.storedIds = `SELECT asked.value AS id FROM json_each(?) AS asked
      CROSS JOIN ${this.#table} AS stored ON stored.${quoteIdentifier(primaryKeyName)} = asked.value`;
    this.insert = `INSERT INTO ${this.#table} (${this.#columns}) VALUES (${placeholders})`;
    this.clear = `DELETE FROM ${this.#table}`;
    this.delete = `${this.clear} ${this.#byKey}`;
    this.drop = `DROP TABLE IF EXISTS ${this.#table}`;
    this.unfilledMark = `${this.#tableName}_unfilled`;
    this.removeUnfilledMark = `DROP INDEX IF EXISTS ${quoteIdentifier(this.unfilledMark)}`;
  }

  /** Updates some or all of the updatable fields, in their order. */
  update(fields: readonly Field[]): string {
    return fields.length === this.updatableFields.length ? this.#updateAll : this.#update(fields);
  }

  /** Replaces the table by a new one whose columns are filled by `selection` from the old rows. */
  rebuild(selection: readonly Statement[], timeMs: number): Statement[] {
    const old = quoteIdentifier(`${this.#tableName}_old_${timeMs}`);
    const values = selection.map(({ sql }) => sql).join(', ');
    return [
      { sql: `ALTER TABLE ${this.#table} RENAME TO ${old}` },
      { sql: this.create },
      {
        sql: `INSERT INTO ${this.#table} (${this.#columns}) SELECT ${values} FROM ${old}`,
        params: selection.flatMap(({ params = [] }) => params),
      },
      { sql: `DROP TABLE IF EXISTS ${old}` },
    ];
  }

  /** Names the columns whose values are still to come, by an index that is always empty. */
  markUnfilled(fields: readonly Field[]): Statement[] {
    const names = fields.map(({ name }) => quoteIdentifier(name)).join();
    const mark = quoteIdentifier(this.unfilledMark);
    return [
      { sql: this.removeUnfilledMark },
      { sql: `CREATE INDEX ${mark} ON ${this.#table} (${names}) WHERE FALSE` },
    ];
  }

  /** Holds a hash of the declaration, so that a changed index is a new one. */
  indexName(index: TableIndex): string {
    const names = indexColumns(index).map(({ name }) => `_${name}`);
    return `${this.#tableName}_${names.join('')}_${simpleHash(JSON.stringify(index))}`;
  }

  createIndex(index: TableIndex): string {
    const columns = indexColumns(index).map(({ name, order }) =>
      order === 'ASC' || order === 'DESC'
        ? `${quoteIdentifier(name)} ${order}`
        : quoteIdentifier(name),
    );
    const kind = index.unique ? 'UNIQUE INDEX' : 'INDEX';
    const name = quoteIdentifier(this.indexName(index));
    return `CREATE ${kind} IF NOT EXISTS ${name} ON ${this.#table} (${columns.join(', ')})`;
  }

  #update(fields: readonly Field[]): string {
    const assignments = fields.map(({ name }) => `${quoteIdentifier(name)} = ?`).join(',\n');
    return `UPDATE ${this.#table} SET ${assignments} ${this.#byKey}`;
  }
}

/** Tells apart the fields' types and defaults, for which rows must be written anew when they change. */
function fieldsMark(fields: readonly Field[]): string {
  const meanings = storableFields(fields).map(
    ({ name, type, subType, optional = false, isArray = false, defaultValue }) =>
      toJSONString({ name, type, subType, optional, isArray, defaultValue }),
  );
  return idFromKey(meanings.join());
}

function columnDefinition(field: Field, primaryKeyName: string): string {
  const nullability = field.optional ? 'NULL' : 'NOT NULL';
  const key = field.name === primaryKeyName ? ' PRIMARY KEY' : '';
  return `${quoteIdentifier(field.name)} ${columnType(field)} ${nullability}${key}`;
}

function indexColumns({ fields }: TableIndex): { name: string; order?: string }[] {
  return fields.map((field) => (typeof field === 'string' ? { name: field } : field));
}
