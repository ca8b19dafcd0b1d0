/*
 * Stores the records of one table as SQLite rows, building or migrating the table before its first
 * use. Asynchronous calls wait for that shared build, run prepared SQL and turn the rows back into
 * records. Writes first complete and validate the record, then bind its values in column order.
 * Where the database is transactional, saves and batches do their waiting up front and then run
 * the synchronous operations without a pause; otherwise they await one statement after another.
 * Reads and the SQL of queries go through the same column list as writes, so the two agree on how
 * a value is stored.
 */
import type { Emitter } from '../../events/events';
import { errorMessage } from '../../util/errors';
import { getFullTableName } from '../../util/full-table-name';
import { newid } from '../../util/ids';
import { fieldValue } from '../field-value';
import { assertPrimaryKeyIsField } from '../primary-key';
import { type Cursor, dataSourceCursor } from '../query/cursor';
import { recordIdOf } from '../record-id';
import { fieldsToSchema } from '../schema/field-schemas';
import { withoutEmptyFields } from '../schema/fields';
import { initRecord } from '../schema/init-record';
import { type RowValidator, rowValidator } from '../schema/row-validator';
import { isToolCatalogPatch } from '../tool-catalog-patch-flag';
import type {
  CursorOptions,
  DataChangedEvent,
  DataFilter,
  DataSource,
  Field,
  FindOneOptions,
  ITableMetaData,
  QueryOptions,
  Row,
  RowSchema,
  SaveOptions,
  SqlDatabase,
  TransactionalDatabase,
} from '../types';
import { type ColumnField, columnFields, filterOnColumns } from './column-fields';
import { isTransactional, whenWritable } from './database';
import { migrateIndexes, migrateTable } from './migration';
import { dataQueryToSqliteCount, dataQueryToSqliteQuery } from './query';
import { type Statement, TableStatements } from './statements';
import { columnValue, sqlValueToJsValue } from './values';

/**
 * A save that finds a stored row under `insertOnly` writes nothing, so it does not call `onWrite`
 * either.
 */
export interface SqlSaveOptions<T> extends SaveOptions {
  /** Tells what a save did. In a batch, that is before the commit. */
  onWrite?(record: T, op: 'insert' | 'update'): void;
}

/**
 * The bottom of a table's chain: its rows in one SQLite table. Writes complete the given record in place. The
 * synchronous operations are for transactions, and expect `initTable` to have finished. No write calls its twin of the
 * other kind, so a subclass may override both.
 */
export class SQLDataSource<T extends Row = Row> implements DataSource<T> {
  readonly db: SqlDatabase;
  readonly metaData: ITableMetaData;
  /** The definition's fields, by what their columns hold. */
  readonly columns: readonly ColumnField[];
  readonly schema: RowSchema;
  readonly tableName: string;
  readonly primaryKeyName: string;
  /** Set by the table on top, for layers that write below it. */
  tableDataChangedEmitter?: Emitter<DataChangedEvent<T>>;
  /** Mends the columns whose values a rebuild may have got wrong. It can be broken off at any time. */
  fillColumns?: (names: string[]) => void | Promise<void>;
  /** Whether the definition is another device's word, and not from code. */
  isFallback = false;
  /** Whether a power cut may take the latest inserts, so that none waits for the disk. */
  isFlushedLater = false;
  /**
   * Made from the same `columns` list that the writes read their values by, so placeholders and
   * values line up.
   */
  readonly #statements: TableStatements;
  readonly #validate: RowValidator;
  /**
   * The build under way or finished. It is unset before the first use, after a failed build and
   * after a drop, and then the next call builds again.
   */
  #build: Promise<boolean> | undefined;

  constructor(db: SqlDatabase, metaData: ITableMetaData, schema?: RowSchema) {
    assertPrimaryKeyIsField(metaData);
    this.db = db;
    this.metaData = metaData;
    this.columns = columnFields(metaData);
    this.schema = schema ?? fieldsToSchema(metaData.fields);
    this.tableName = getFullTableName(metaData);
    this.primaryKeyName = metaData.primaryKeyName;
    this.#statements = new TableStatements(metaData, this.columns);
    this.#validate = rowValidator(this.schema);
  }

  /** Whether long queries are broken off: a package may have any number of rows and compared values. */
  get #isInTime(): boolean {
    // Both parts are needed: `list` and `count` call `allInTime` without a further check once this
    // is true.
    return this.metaData.packageId !== undefined && this.db.allInTime !== undefined;
  }

  /** Builds the table once. True when that was a rebuild. */
  initTable(force = false): Promise<boolean> {
    // Callers that come during or after a build share its promise, so they also share its answer
    // about a rebuild.
    if (this.#build && !force) return this.#build;
    const build = this.ensureTableIsNewest();
    this.#build = build;
    // A failed build is forgotten, so that a later call can try again, while callers of this one
    // still get the error. The comparison keeps a late failure from wiping out a newer, forced
    // build.
    build.catch(() => {
      if (this.#build === build) this.#build = undefined;
    });
    return build;
  }

  async ensureTableIsNewest(): Promise<boolean> {
    // Goes before the creation below, because `CREATE TABLE IF NOT EXISTS` leaves a table with an
    // older layout untouched.
    const wasRebuilt = await migrateTable(this, this.#statements);
    await this.ensureTableAndIndexesExist();
    return wasRebuilt;
  }

  async ensureTableAndIndexesExist(): Promise<void> {
    await this.db.exec(this.buildTableSql());
    await migrateIndexes(this, this.#statements);
  }

  /** SQL that holds for a row that no other device has, given its key. Here that is every row. */
  localRowCondition(_keySql: string): string {
    return 'TRUE';
  }

  buildTableSql(): string {
    return this.#statements.create;
  }

  async dropTableIfExists(): Promise<void> {
    await this.db.exec(this.#statements.drop);
    // Without this, later calls would take the table for built and run against one that is gone.
    this.#build = undefined;
  }

  /** Works in one step where the database allows it: calls that are under way would find no table. */
  async recreateTable(): Promise<void> {
    const { db } = this;
    if (isTransactional(db)) {
      await this.#prepareSyncWork();
      // Drop and create commit together, so other work sees either the old table or the new empty
      // one.
      db.runInTransaction(() => {
        db.execSync(this.#statements.drop);
        db.execSync(this.#statements.create);
      });
    } else {
      await this.dropTableIfExists();
    }
    // Forced, because the transactional branch leaves the earlier build in place. SQLite drops
    // indexes along with their table, so they have to be made again.
    await this.initTable(true);
  }

  async clearTable(): Promise<void> {
    await this.initTable();
    await this.db.exec(this.#statements.clear);
  }

  async get(id: string): Promise<T | undefined> {
    await this.initTable();
    return this.sqlRecordToJsRecord(await this.db.get<T>(this.#statements.get, [id]));
  }

  /** The last committed state of the row, also inside a transaction. */
  getSync(id: string): T | undefined {
    return this.sqlRecordToJsRecord(this.#syncDb.getSync<T>(this.#statements.get, [id]));
  }

  getAllSync(ids: readonly string[]): Map<string, T> {
    // An empty list is answered without touching the database.
    if (ids.length === 0) return new Map();
    // The ids travel as one JSON parameter, so the SQL text stays the same for any number of them.
    // Ids without a row are absent from the map, whose order is that of the rows and not of `ids`.
    const rows = this.#syncDb.allSync<T>(this.#statements.getAll, [JSON.stringify(ids)]);
    return new Map(rows.map((row) => [this.#idOf(row), this.sqlRecordToJsRecord(row)]));
  }

  async list(filter?: DataFilter, options?: QueryOptions): Promise<T[]> {
    await this.initTable();
    const isInTime = this.#isInTime;
    // Filled while the SQL text is built, so it must be handed on only after that.
    const params: unknown[] = [];
    const columnFilter = filterOnColumns(filter, this.columns);
    const query = { ...options, table: this, filter: columnFilter, isInTime };
    const sql = dataQueryToSqliteQuery(query, params);
    const rows = await (isInTime
      ? this.db.allInTime!<T>(sql, params)
      : this.db.all<T>(sql, params));
    return rows.map((row) => this.sqlRecordToJsRecord(row));
  }

  async count(filter?: DataFilter): Promise<number> {
    await this.initTable();
    // Without a filter there are no compared values, so a plain count is used: both `undefined`
    // and `{}` have zero keys.
    const isInTime = this.#isInTime && Object.keys(filter ?? {}).length > 0;
    const params: unknown[] = [];
    const query = { table: this, filter: filterOnColumns(filter, this.columns), isInTime };
    const sql = dataQueryToSqliteCount(query, params);
    const [row] = isInTime
      ? await this.db.allInTime!<{ cnt: number }>(sql, params)
      : [await this.db.get<{ cnt: number }>(sql, params)];
    return row?.cnt ?? 0;
  }

  cursor(filter?: DataFilter, options?: CursorOptions<T>): Cursor<T> {
    return dataSourceCursor(this, filter, options);
  }

  async findOne(
    filter?: DataFilter,
    { enforceUnique }: FindOneOptions = {},
  ): Promise<T | undefined> {
    // Two rows are enough to prove a duplicate. With `enforceUnique` and three matches, two are
    // read and the second raises the error; without it one row is read, so `second` is undefined
    // and `first` is returned. Sorting by the key makes the choice repeatable.
    const pageSize = enforceUnique ? 2 : 1;
    const [first, second] = await this.list(filter, { pageSize, sortBy: [this.primaryKeyName] });
    if (!second) return first;
    const query = JSON.stringify({ filter, pageSize });
    throw new Error(`Matched more than one record for ${this.tableName} with query ${query}`);
  }

  async save(record: T, options: SqlSaveOptions<T> = {}): Promise<T> {
    if (isTransactional(this.db)) {
      await this.#prepareSyncWork();
      // No wait between check and write, or the second of two saves of a new key would fail.
      return this.saveSync(record, options);
    }
    // Reached only without transactions. The full row is read, not just its existence, since
    // `insertOnly` returns it.
    const stored = await this.get(this.#idOf(record));
    if (stored && options.insertOnly) return stored;
    const written = await (stored ? this.update(record) : this.insert(record));
    options.onWrite?.(written, stored ? 'update' : 'insert');
    return written;
  }

  saveSync(record: T, options?: SqlSaveOptions<T>): T {
    // Asks only whether the key has a row; `#writeSync` then picks insert or update by it.
    const stored = this.#syncDb.getSync(this.#statements.exists, [this.#idOf(record)]);
    return this.#writeSync(record, stored !== undefined, options);
  }

  async insert(record: T): Promise<T> {
    await this.initTable();
    const { isFlushedLater } = this;
    // `#insertValues` completes the record as it collects the values, so the record returned below
    // already has its id and defaults.
    await this.db.exec(this.#statements.insert, this.#insertValues(record), { isFlushedLater });
    return record;
  }

  insertSync(record: T): T {
    this.#syncDb.execSync(this.#statements.insert, this.#insertValues(record));
    return record;
  }

  async update(record: T): Promise<T> {
    await this.initTable();
    // A patch is checked as part of the whole stored row, and that merged copy is returned. Any
    // other record is completed in place and returned itself.
    const updated = this.#isPatch(record)
      ? this.#mergePatch(await this.get(this.#idOf(record)), record)
      : this.#completeUpdate(record);
    // Comes after the step above, which may add an id and defaults to the record that the
    // statement reads. There is no statement when no field is left to write.
    const statement = this.#updateStatement(record);
    if (statement) await this.db.exec(statement.sql, statement.params);
    return updated;
  }

  updateSync(record: T): T {
    const updated = this.#isPatch(record)
      ? this.#mergePatch(this.getSync(this.#idOf(record)), record)
      : this.#completeUpdate(record);
    const statement = this.#updateStatement(record);
    if (statement) this.#syncDb.execSync(statement.sql, statement.params);
    return updated;
  }

  async delete(idOrRecord: string | T): Promise<void> {
    await this.initTable();
    await this.db.exec(this.#statements.delete, [this.#idOf(idOrRecord)]);
  }

  deleteSync(idOrRecord: string | T): void {
    this.#syncDb.execSync(this.#statements.delete, [this.#idOf(idOrRecord)]);
  }

  bulkInsert(records: readonly T[]): Promise<T[]> {
    // The methods are looked up on `this`, so overrides in a subclass take effect, and `#batch`
    // binds them again when it calls them.
    return this.#batch(records, this.insertSync, this.insert);
  }

  bulkSave(records: readonly T[], options?: SqlSaveOptions<T>): Promise<T[]> {
    // One look for all: each read by itself takes and frees a lock of the file.
    let storedIds: Set<string> | undefined;
    return this.#batch(
      records,
      (record) => {
        // Read at the first item and so inside the transaction, which keeps other writes from
        // coming between the look and the writes. The asynchronous path never gets here.
        storedIds ??= this.#storedIdsOf(records);
        return this.#writeSync(record, storedIds.has(this.#idOf(record)), options);
      },
      (record) => this.save(record, options),
    );
  }

  async bulkDelete(idsOrRecords: readonly (string | T)[]): Promise<void> {
    await this.#batch(idsOrRecords, this.deleteSync, this.delete);
  }

  initRecord(base: Partial<T> = {}): T {
    return initRecord(this.metaData.fields, [this.schema], base);
  }

  sqlRecordToJsRecord(row: T): T;
  sqlRecordToJsRecord(row: T | undefined): T | undefined;
  sqlRecordToJsRecord(row: Row | undefined): Row | undefined {
    if (!row) return undefined;
    // Changes the row in place. A value that converts to `undefined` loses its property, so an
    // absent value is not seen as a key.
    for (const { name, type, isArray } of this.columns) {
      const stored = row[name];
      const value = sqlValueToJsValue(stored, type, isArray);
      if (value === undefined) delete row[name];
      else if (value !== stored) row[name] = value;
    }
    return row;
  }

  /** Answers the names of the fields that came empty and are to take their default. */
  removeEmptyFields(record: Row): string[] {
    const { fields } = this.metaData;
    const cleaned = withoutEmptyFields(fields, record);
    const namesToDefault: string[] = [];
    for (const { name, defaultValue, optional } of fields) {
      if (defaultValue !== undefined) {
        // Read before the copying below may delete the property, or a `null` could no longer be
        // told from a missing value.
        const value = fieldValue(record, name);
        // For a field with a default, `null` always asks for it, but a missing value does so only
        // when the field is optional. A missing required field is not named, so an update leaves
        // its column alone.
        if (value === null || (value === undefined && optional)) namesToDefault.push(name);
      }
      // The same object back means nothing was cleaned. Otherwise the result is copied field by
      // field into the caller's record, which must stay the same object.
      if (cleaned === record) continue;
      if (Object.hasOwn(cleaned, name)) record[name] = cleaned[name];
      else delete record[name];
    }
    return namesToDefault;
  }

  applySchemaDefaults(record: Row): void {
    try {
      const parsed = this.#validate(record);
      if (parsed === record) return;
      for (const name in parsed) {
        // Only gaps are filled. A value the record already has stays, even where the parsed one
        // differs.
        if (fieldValue(record, name) === undefined && parsed[name] !== undefined) {
          record[name] = parsed[name];
        }
      }
    } catch (error) {
      throw new Error(`Validation on insert failed for ${this.tableName}: ${errorMessage(error)}`);
    }
  }

  applyDefaults(record: Row, parsed: Row, names: readonly string[]): void {
    for (const name of names) {
      // A name whose parsed value is still undefined is removed rather than kept as `null`.
      if (parsed[name] === undefined) delete record[name];
      else record[name] = parsed[name];
    }
  }

  /** An update empties the optional columns it lacks, and leaves the required ones as they are. */
  fieldsForUpdate(record: Row): Field[] {
    const fields = this.#statements.updatableFields.filter(
      ({ name, optional }) => optional || fieldValue(record, name) !== undefined,
    );
    return this.#isPatch(record)
      ? fields.filter(({ name }) => Object.hasOwn(record, name))
      : fields;
  }

  #storedIdsOf(records: readonly T[]): Set<string> {
    const ids = JSON.stringify(records.map((record) => this.#idOf(record)));
    const rows = this.#syncDb.allSync<{ id: string }>(this.#statements.storedIds, [ids]);
    return new Set(rows.map(({ id }) => id));
  }

  #writeSync(record: T, isStored: boolean, options?: SqlSaveOptions<T>): T {
    // Falls back to the given record if the read finds no row.
    if (isStored && options?.insertOnly) return this.getSync(this.#idOf(record)) ?? record;
    const written = isStored ? this.updateSync(record) : this.insertSync(record);
    options?.onWrite?.(written, isStored ? 'update' : 'insert');
    return written;
  }

  #insertValues(record: Row): unknown[] {
    // Also replaces an empty string. The id is set first so that validation sees it.
    record[this.primaryKeyName] ||= newid();
    this.removeEmptyFields(record);
    this.applySchemaDefaults(record);
    // One value for each column, in the order of the INSERT's placeholders.
    return this.columns.map((field) => columnValue(field, record[field.name]));
  }

  #completeUpdate(record: T): T {
    const row: Row = record;
    row[this.primaryKeyName] ||= newid();
    const namesToDefault = this.removeEmptyFields(row);
    // From the validated row only the named defaults are taken, so other values the schema fills
    // in do not overwrite stored columns.
    this.applyDefaults(row, this.#validate(row), namesToDefault);
    return record;
  }

  #isPatch(record: Row): boolean {
    return this.tableName === 'Tools' && isToolCatalogPatch(record);
  }

  #mergePatch(stored: T | undefined, patch: T): T {
    // The patch wins: `{ a: 1, b: 2 }` with `{ b: 3 }` gives `{ a: 1, b: 3 }`. Validation serves
    // here only to throw, as its result is not used.
    const merged = { ...stored, ...patch };
    this.#validate(merged);
    return merged;
  }

  #updateStatement(record: T): Statement | undefined {
    const fields = this.fieldsForUpdate(record);
    if (fields.length === 0) return undefined;
    const values = fields.map((field) => columnValue(field, record[field.name]));
    // The id goes last because the key's placeholder stands in the WHERE clause, after the
    // assignments. Fields `name` and `note` give the parameters `[name, note, id]`.
    return { sql: this.#statements.update(fields), params: [...values, this.#idOf(record)] };
  }

  #idOf(idOrRecord: string | T): string {
    return recordIdOf(idOrRecord, this.primaryKeyName);
  }

  async #batch<Item, Result>(
    items: readonly Item[],
    writeSync: (item: Item) => Result,
    write: (item: Item) => Promise<Result>,
  ): Promise<Result[]> {
    if (items.length === 0) return [];
    if (isTransactional(this.db)) {
      await this.#prepareSyncWork();
      // An item that throws ends the whole transaction's work, and the results keep the order of
      // the items.
      return this.db.runInTransaction(() => items.map((item) => writeSync.call(this, item)));
    }
    const results: Result[] = [];
    // One at a time and in order; a failure stops the loop, and the items after it are not
    // written.
    for (const item of items) results.push(await write.call(this, item));
    return results;
  }

  async #prepareSyncWork(): Promise<void> {
    // Synchronous operations cannot wait, so everything that needs waiting for is done here,
    // before they start.
    await this.initTable();
    await whenWritable(this.db);
  }

  get #syncDb(): TransactionalDatabase {
    // Narrows the type for the callers, and turns a wrong call into a clear error that names the
    // table.
    if (isTransactional(this.db)) return this.db;
    throw new Error(`The database of ${this.tableName} has no synchronous operations`);
  }
}
