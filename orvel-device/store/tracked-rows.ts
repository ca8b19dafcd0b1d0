import { fieldValue } from '../../sdk/orm/field-value';
import { SubscribableDataSource } from '../../sdk/orm/sources/subscribable-data-source';
import { whenWritable } from '../../sdk/orm/sql/database';
import { localRowsError } from '../../sdk/orm/sql/migration';
import { quoteIdentifier, quoteText } from '../../sdk/orm/sql/quoting';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import { hasOtherVersions } from '../../sdk/orm/sql/statements';
import { columnValue, globalDefaultValues, sqlValueToJsValue } from '../../sdk/orm/sql/values';
import type { Field, ITableMetaData, Row, RowSchema } from '../../sdk/orm/types';
import { latestFirst } from './active-set';
import { type Change, isWholeRow, pathToField, peekValue } from './change';
import type { LiveChanges } from './change-log';
import { fillColumns } from './new-columns';
import { isRanked, USERS_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';

/** A record as it was last committed. Valid until the next wait. */
export interface RecordState extends LiveChanges {
  readonly rows: TrackedRows;
  readonly tableName: string;
  readonly recordId: string;
  readonly stored: Row | undefined;
}

/** The write check of Users may replace these in the stored row, and no change says so. */
const UNTRACKED_USER_FIELDS = ['anchors', 'anchorsSignature'];

const NO_CHANGES: LiveChanges = { active: [], held: [] };

/** The SQL table of a synchronised table, which is never built without its store's bookkeeping. */
export class TrackedRows extends SQLDataSource {
  readonly store: TrackedStore;
  /** The layer above. Writes go around it, to share a transaction, and report through it. */
  readonly reporter = new SubscribableDataSource<Row>(this);

  constructor(store: TrackedStore, metaData: ITableMetaData, schema?: RowSchema) {
    super(store.db, metaData, schema);
    this.store = store;
    this.fillColumns = (names) => fillColumns(this, names);
  }

  get isRanked(): boolean {
    return isRanked(this.tableName, this.store.groupId !== undefined);
  }

  /** Whether these are a group's profiles. Keys decide which version of one stands, and not dates alone. */
  get areProfiles(): boolean {
    return this.tableName === USERS_TABLE && this.store.groupId !== undefined;
  }

  /** Whether a later date overrules only what the same person has signed. */
  get isDatedBySigner(): boolean {
    return this.isRanked || this.areProfiles;
  }

  override async ensureTableIsNewest(): Promise<boolean> {
    await this.store.open();
    // With the same columns there is no rebuild, but other devices could write and delete its rows.
    if (this.isFallback && this.#wasLocalOnly()) throw localRowsError(this.tableName);
    return super.ensureTableIsNewest();
  }

  override localRowCondition(keySql: string): string {
    // A key that is a whole number is stored as 5.0, and its changes name it "5".
    return `NOT EXISTS (SELECT 1 FROM ChangeTrackingV2
      WHERE tableName = ${quoteText(this.tableName)} AND +supersededAt IS NULL
        AND recordId IN (CAST(${keySql} AS TEXT), CAST(CAST(${keySql} AS INTEGER) AS TEXT)))`;
  }

  /** Builds the table if need be. After this the synchronous operations work. */
  async open(): Promise<void> {
    await this.initTable();
    await whenWritable(this.db);
  }

  readRecord(recordId: string): RecordState {
    const live = this.store.log.liveChangesOf(this.tableName, recordId);
    return this.#stateOf(recordId, this.getSync(recordId), live);
  }

  /** Reads several records with a few queries for all. With some for each, edits would take far longer. */
  readRecords(recordIds: readonly string[]): RecordState[] {
    if (recordIds.length === 1) return recordIds.map((recordId) => this.readRecord(recordId));
    const knownIds = this.#knownIdsOf(recordIds);
    const liveById = this.store.log.liveChangesOfAll(this.tableName, knownIds);
    const storedById = this.getAllSync(knownIds);
    return recordIds.map((recordId) =>
      this.#stateOf(recordId, storedById.get(recordId), liveById.get(recordId) ?? NO_CHANGES),
    );
  }

  /** The ids of which this store has a row or a change. Most of a bulk or of a first sync are new. */
  #knownIdsOf(recordIds: readonly string[]): string[] {
    const { tableName, primaryKeyName } = this;
    const known = this.store.db.allSync<{ id: string }>(
      `SELECT wanted.value AS id FROM json_each(?) AS wanted
      WHERE EXISTS (SELECT 1 FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = wanted.value)
        OR EXISTS (SELECT 1 FROM ${quoteIdentifier(tableName)} AS stored
          WHERE stored.${quoteIdentifier(primaryKeyName)} = wanted.value)`,
      [JSON.stringify(recordIds), tableName],
    );
    return known.map(({ id }) => id);
  }

  #stateOf(recordId: string, stored: Row | undefined, { active, held }: LiveChanges): RecordState {
    const ordered = this.isRanked ? latestFirst(active, stored) : active;
    return { rows: this, tableName: this.tableName, recordId, stored, active: ordered, held };
  }

  /** Whether the record may be local: a row without changes, in a table whose package is not here to tell. */
  mayBeLocalOnly({ stored, active }: RecordState): boolean {
    return this.isFallback && stored !== undefined && active.length === 0;
  }

  /** The members of `row` that have a column here. */
  declaredPartOf(row: Row): Row {
    const declared: Row = {};
    for (const { name } of this.metaData.fields) {
      const value = fieldValue(row, name);
      if (value !== undefined) declared[name] = value;
    }
    return declared;
  }

  /**
   * Leaves out the changes of fields that are not here or cannot hold what they say: of another version of the
   * package, or from a tampered program. They stay active, for those who can show them and for a later definition.
   */
  withoutMisfits(active: readonly Change[]): readonly Change[] {
    return active.length < 2
      ? active
      : active.filter((change) => isWholeRow(change) || this.#canShow(change));
  }

  /** The row that this version of the package makes of what any version has written. */
  adaptedRow(folded: Row): Row {
    const row: Row = {};
    for (const field of this.columns) {
      const value = this.adapted(field, fieldValue(folded, field.name));
      if (value !== undefined) row[field.name] = value;
    }
    return row;
  }

  /** The value turned into the field's type. One that cannot be counts as missing, as in older rows. */
  adapted(field: Field, value: unknown): unknown {
    const choices = [value, asStored(field, value), undefined, globalDefaultValues(field)];
    for (const choice of choices) {
      const { success, data } = this.#parse(field, choice);
      const fitting = choice ?? data;
      if (success && (fitting !== undefined || field.optional)) return fitting;
    }
    return undefined;
  }

  /** The fields whose columns would not be the same for the two rows. */
  differingFields(one: Row, other: Row): Field[] {
    return this.columns.filter(
      (field) => columnValue(field, one[field.name]) !== columnValue(field, other[field.name]),
    );
  }

  /** The fields in which a stored row departs from what its changes make, but for defaults that fill gaps. */
  strayFields(stored: Row, folded: Row): Field[] {
    const row = hasOtherVersions(this.metaData) ? this.adaptedRow(folded) : folded;
    return this.differingFields(stored, row).filter(({ name }) => {
      if (this.tableName === 'Users' && UNTRACKED_USER_FIELDS.includes(name)) return false;
      return fieldValue(row, name) !== undefined || !this.hasDefault(name);
    });
  }

  hasDefault(fieldName: string): boolean {
    return this.schema.shape[fieldName]?.safeParse(undefined).data !== undefined;
  }

  #canShow(change: Change): boolean {
    const fieldName = pathToField(change.path);
    const field = this.columns.find(({ name }) => name === fieldName);
    if (!field) return false;
    const value = peekValue(change);
    if (this.#parse(field, value).success) return true;
    if (!hasOtherVersions(this.metaData)) return false;
    return value === undefined || this.#parse(field, asStored(field, value)).success;
  }

  #parse({ name }: Field, value: unknown): { success: boolean; data?: unknown } {
    return this.schema.shape[name]?.safeParse(value) ?? { success: false };
  }

  #wasLocalOnly(): boolean {
    const { store, tableName } = this;
    const sql = `SELECT 1 FROM ${quoteIdentifier(tableName)} WHERE NOT EXISTS
      (SELECT 1 FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL) LIMIT 1`;
    return store.hasTable(tableName) && store.db.getSync(sql, [tableName]) !== undefined;
  }
}

/** The value as it would be read back from the field's column. */
function asStored(field: Field, value: unknown): unknown {
  return sqlValueToJsValue(columnValue(field, value), field.type, field.isArray);
}
