/*
 * Keeps the table instances of one store and decides which definition each name gets. Definitions
 * from code, whether registered, built in or handed to getTable, win over fallbacks learnt from
 * synced rows. Instances are built on first request, and the first use of a table from code also
 * queues its definition for the definitions table, which is itself a table of this container. In
 * the other direction, getFallbackTable reads that table and follows its changes, and each row is
 * validated and compared by version before it becomes a fallback. Replacing a definition drops the
 * instance, so the next lookup builds a new one, while callers that hold the old one keep it.
 */
import type { Subscription } from '../../events/events';
import { isRemoteClient } from '../../events/rpc';
import { getFullTableName } from '../../util/full-table-name';
import { hasIdForm } from '../../util/ids';
import { KeyedQueue } from '../../util/keyed-queue';
import { simpleObjectHash } from '../../util/simple-hash';
import { escapeFilterText } from '../query/filter-operands';
import { validateTableDefinitionRecord } from '../schema/definition-rules';
import { fieldsToSchema } from '../schema/field-schemas';
import { storableFields } from '../schema/fields';
import { dataSourceChain } from '../sources/data-source-chain';
import { SQLDataSource } from '../sql/sql-data-source';
import type {
  AnyTableConstructor,
  ITableMetaData,
  RegisteredTableDefinition,
  Row,
  RowSchema,
  TableConstructor,
} from '../types';
import { defaultTableClass } from './default-table-class';
import {
  checkVersionedUpdate,
  type TableDefinitionRecord,
  tableDefinitionRecordSchema,
  tableDefinitionsMetaData,
} from './definitions';
import { systemTableDefinitions } from './system-tables';
import type { Table } from './table';

/**
 * Gets the schema and class already resolved by #instantiate. The group id is absent if the
 * container was made without one.
 */
export type TableFactory = (
  metaData: ITableMetaData,
  schema: RowSchema,
  tableConstructor: AnyTableConstructor,
  groupId?: string,
) => Table;

/**
 * Called synchronously, once the container's maps hold the new definition.
 */
export type TableDefinitionListener = (metaData: ITableMetaData) => void;

/** The tables of one store, by full name. A "fallback" has its definition from another device. */
export class TableContainer {
  readonly groupId?: string;
  readonly tableDefinitions = new Map<string, RegisteredTableDefinition>();
  /**
   * Holds tables from code, while those from synced rows stay in fallbackInstances. #namesFromCode
   * relies on that split.
   */
  readonly tableInstances = new Map<string, Table>();
  readonly fallbackDefinitions = new Map<string, RegisteredTableDefinition>();
  readonly fallbackInstances = new Map<string, Table>();
  readonly #createTable: TableFactory;
  readonly #definitionListeners = new Set<TableDefinitionListener>();
  readonly #recordings = new KeyedQueue();
  /**
   * Set once and not cleared by dispose, so a disposed container does not subscribe again.
   */
  #definitionRowsSubscription?: Subscription;

  constructor(tableFactory: TableFactory, groupId?: string) {
    this.#createTable = tableFactory;
    this.groupId = groupId;
  }

  /**
   * The listeners are a set: a function that is added twice is called once, and either returned
   * function removes it.
   */
  onDefinitionChanged(listener: TableDefinitionListener): () => void {
    this.#definitionListeners.add(listener);
    return () => void this.#definitionListeners.delete(listener);
  }

  registerTableDefinition(
    definition: RegisteredTableDefinition,
    options?: { overwrite?: boolean },
  ): void {
    this.registerTableDefinitions([definition], options);
  }

  /** One refused definition leaves the container as it was. */
  registerTableDefinitions(
    definitions: readonly RegisteredTableDefinition[],
    { overwrite = false }: { overwrite?: boolean } = {},
  ): void {
    // All checks run against this map before the container is touched. It also settles duplicates
    // within one call: without overwrite the first of two stays, with overwrite a differing later
    // one takes its place.
    const staged = new Map<string, RegisteredTableDefinition>();
    for (const definition of definitions) {
      const { tableId } = definition.metaData;
      const name = getFullTableName(definition.metaData);
      if (!tableId || !hasIdForm(tableId)) {
        throw new Error(
          `Invalid tableId ${tableId} for table ${name}. Table IDs must be valid IDs.`,
        );
      }
      // Fallback names are left out on purpose of the comparison, so a name that came by sync
      // cannot block a definition from code.
      assertNoCaseAlias(name, [...this.#namesFromCode(), ...staged.keys()]);
      const known = staged.get(name) ?? this.tableDefinitions.get(name);
      // An instance can exist without a registered definition, through setTable or a getTable call
      // with metadata. There is nothing to compare it with then, so overwrite replaces it.
      if (known || this.tableInstances.has(name)) {
        if (!overwrite) {
          console.warn(`Table ${name} is already registered.`);
          continue;
        }
        // Keeps the existing instance and tells no listener, so repeating a registration is cheap.
        if (known && isSameDefinition(known, definition)) continue;
        console.warn(`Overwriting table definition for ${name}.`);
      }
      staged.set(name, definition);
    }
    for (const [name, definition] of staged) {
      this.tableDefinitions.set(name, definition);
      // Otherwise getTable would go on answering the instance built from the old definition.
      this.tableInstances.delete(name);
    }
    // A separate loop, so a listener that asks for any table of the batch already gets its new
    // definition.
    for (const { metaData } of staged.values()) this.#announce(metaData);
  }

  /**
   * Stores the instance under its own tableName. No definition is registered, recorded or
   * announced by this.
   */
  setTable(table: Table, { overwrite = false }: { overwrite?: boolean } = {}): void {
    if (!hasIdForm(table.metaData.tableId ?? '')) {
      throw new Error(
        'Table must have a valid tableId in its metadata. Only system tables are allowed to have an empty tableId.',
      );
    }
    if (this.tableInstances.has(table.tableName)) {
      if (!overwrite) throw new Error(`Table with ID ${table.tableName} already exists.`);
      console.warn(`Overwriting existing table with ID ${table.tableName}.`);
    }
    this.tableInstances.set(table.tableName, table);
  }

  /** Answers an instance that exists as it is, whatever the arguments say. */
  getTable<T extends Row = Row, Instance extends Table<T> = Table<T>>(
    definitionOrName: ITableMetaData | string,
    schema?: RowSchema,
    tableConstructor?: TableConstructor<T, Instance>,
  ): Instance;
  getTable(
    metaData: ITableMetaData | string,
    schema?: RowSchema,
    tableConstructor?: AnyTableConstructor,
  ): Table {
    if (typeof metaData === 'string') return this.getTableByName(metaData);
    const name = getFullTableName(metaData);
    const existing = this.tableInstances.get(name);
    if (existing) return existing;
    const table = this.#instantiate({
      metaData,
      schema,
      tableConstructor: tableConstructor ?? this.#definitionFromCode(name)?.tableConstructor,
    });
    this.tableInstances.set(name, table);
    // Not awaited, which is fine as saveTableDefinition catches its failures. It opens the
    // definitions table through this same method, and the recursion ends there because that table
    // has no tableId.
    if (!this.tableDefinitions.get(name)?.isRecorded) void this.saveTableDefinition(metaData);
    return table;
  }

  /**
   * Looks for an instance, then a definition from code, then a fallback. Being synchronous, it
   * cannot read the definitions table: a name known just from a stored row throws until
   * getFallbackTable has loaded it.
   */
  getTableByName(name: string): Table {
    const existing = this.tableInstances.get(name);
    if (existing) return existing;
    const fromCode = this.#definitionFromCode(name);
    if (fromCode)
      return this.getTable(fromCode.metaData, fromCode.schema, fromCode.tableConstructor);
    const fallback = this.#knownFallback(name);
    if (fallback) return fallback;
    throw new Error(`There is no instantiated table or registered definition for ${name}`);
  }

  /**
   * Builds the tables that have no instance yet, which can start recordings. The set is needed
   * since a name can be registered, instantiated and a fallback at once.
   */
  getAllTables(): Table[] {
    const names = new Set([...this.#namesFromCode(), ...this.fallbackDefinitions.keys()]);
    return [...names].map((name) => this.getTableByName(name));
  }

  /**
   * A fallback counts only where code has no definition: if code says a table is synced, an older
   * row that says localOnly does not list it.
   */
  getLocalOnlyTableNames(): string[] {
    const definitions = [
      ...systemTableDefinitions,
      ...this.tableDefinitions,
      ...[...this.fallbackDefinitions].filter(([name]) => !this.#definitionFromCode(name)),
    ];
    return definitions.filter(([, { metaData }]) => metaData.localOnly).map(([name]) => name);
  }

  /** Records a definition for other devices, after those asked for before it. Never fails. */
  async saveTableDefinition(metaData: ITableMetaData): Promise<void> {
    const { tableId } = metaData;
    // The tableId is the key of the recorded row, so a table without one cannot be recorded.
    if (isRemoteClient() || !tableId) return;
    try {
      const rows = this.#definitionRows();
      // One key for all tables puts the recordings in a single line. Each reads a row and then
      // writes it, and two at once could both decide on the same old row.
      await this.#recordings.run('all', () => recordDefinition(rows, tableId, metaData));
    } catch (error) {
      console.error(`Failed to save table definition for ${getFullTableName(metaData)}:`, error);
    }
  }

  /** Completes when the recordings that were asked for so far have ended. */
  whenDefinitionsRecorded(): Promise<void> {
    return this.#recordings.idle();
  }

  checkVersionedUpdate(...versions: Parameters<typeof checkVersionedUpdate>): 'update' | 'skip' {
    return checkVersionedUpdate(...versions);
  }

  /**
   * Builds without storing; #knownFallback keeps the result. The class follows from the metadata,
   * so a signed table throws here while the signed class is not loaded.
   */
  createFallbackInstance({ metaData, schema }: RegisteredTableDefinition): Table {
    const table = this.#instantiate({ metaData, schema });
    const rows = dataSourceChain(table.dataSource).at(-1);
    if (rows instanceof SQLDataSource) rows.isFallback = true;
    return table;
  }

  /**
   * Null if there is no usable row, even for a name that code defines. If code defines it and a
   * row exists, the answer is the table from code.
   */
  async getFallbackTable(name: string): Promise<Table | null> {
    const rows = this.#openDefinitionRows();
    // Subscribes before reading, so a change that arrives during the read is not missed.
    if (rows) this.#followDefinitionRows(rows);
    const known = this.#knownFallback(name);
    if (known) return known;
    const row = await rows?.findOne({ name: escapeFilterText(name) });
    if (!row || row.deleted || !this.registerFromTableDefinitionRecord(row)) return null;
    return this.getTableByName(name);
  }

  /**
   * Answers without registering, subscribing or creating anything, unlike getFallbackTable. The
   * row goes through the same validation, so the two agree on a refused one.
   */
  async canResolveTable(name: string): Promise<boolean> {
    const isKnown =
      this.tableInstances.has(name) ||
      this.#definitionFromCode(name) ||
      this.fallbackDefinitions.has(name);
    if (isKnown) return true;
    const row = await this.#openDefinitionRows()?.findOne({ name: escapeFilterText(name) });
    if (!row || row.deleted) return false;
    try {
      this.#validateRow(row);
      return true;
    } catch {
      return false;
    }
  }

  /** Answers whether the row's table can be had afterwards. */
  registerFromTableDefinitionRecord(record: TableDefinitionRecord): boolean {
    try {
      this.#validateRow(record);
    } catch (error) {
      console.warn('Refusing invalid synced table definition', error);
      return false;
    }
    const { metaData, versionNumber = 0 } = record;
    const name = getFullTableName(metaData);
    // Comes before the check for code, so a deleted row also clears a fallback that code has since
    // hidden.
    if (record.deleted) {
      this.#forgetFallback(name);
      return false;
    }
    if (this.#definitionFromCode(name)) return true;
    const known = this.fallbackDefinitions.get(name)?.metaData;
    // Undefined for a first definition, which is then taken. With version 1 known, an incoming 2
    // gives "update", while 1 or 0 gives "skip" and the known one goes on serving.
    const verdict =
      known && checkVersionedUpdate(known.versionNumber ?? 0, versionNumber, known, metaData);
    if (verdict === 'skip') return true;
    // #knownFallback would otherwise find the instance of the older version and not build another.
    this.fallbackInstances.delete(name);
    this.fallbackDefinitions.set(name, { metaData, schema: fieldsToSchema(metaData.fields) });
    this.#announce(metaData);
    return true;
  }

  /**
   * Empty as long as the definitions table has not been opened, since asking does not open it.
   */
  async getDeletedTableDefinitions(): Promise<TableDefinitionRecord[]> {
    const deleted: TableDefinitionRecord[] = [];
    const cursor = this.#openDefinitionRows()?.cursor({ deleted: { $exists: true } });
    for await (const row of cursor ?? []) deleted.push(row);
    return deleted;
  }

  async getDeletedTableNames(): Promise<string[]> {
    return (await this.getDeletedTableDefinitions()).map(({ name }) => name);
  }

  /**
   * Ends the following of synced rows and nothing else: existing tables can still be looked up.
   */
  dispose(): void {
    this.#definitionRowsSubscription?.unsubscribe();
  }

  #instantiate({ metaData, schema, tableConstructor }: RegisteredTableDefinition): Table {
    return this.#createTable(
      metaData,
      schema ?? fieldsToSchema(metaData.fields),
      tableConstructor ?? defaultTableClass(metaData),
      this.groupId,
    );
  }

  /**
   * A registered definition hides a built-in one of the same name.
   */
  #definitionFromCode(name: string): RegisteredTableDefinition | undefined {
    return this.tableDefinitions.get(name) ?? systemTableDefinitions.get(name);
  }

  /**
   * May hold a name several times, which does no harm to the alias check.
   */
  #namesFromCode(): string[] {
    return [
      ...systemTableDefinitions.keys(),
      ...this.tableDefinitions.keys(),
      ...this.tableInstances.keys(),
    ];
  }

  /**
   * Creates the definitions table on first use, so code that merely looks goes through
   * #openDefinitionRows.
   */
  #definitionRows(): Table<TableDefinitionRecord> {
    return this.getTable<TableDefinitionRecord>(
      tableDefinitionsMetaData,
      tableDefinitionRecordSchema,
    );
  }

  /** Absent until somebody has asked for that table: merely looking must not create it. */
  #openDefinitionRows(): Table<TableDefinitionRecord> | undefined {
    return this.tableInstances.has(tableDefinitionsMetaData.name)
      ? this.#definitionRows()
      : undefined;
  }

  #followDefinitionRows(rows: Table<TableDefinitionRecord>): void {
    this.#definitionRowsSubscription ??= rows.dataChanged.subscribe(({ op, dataObject: row }) => {
      // Forgetting needs no validation, as it just removes the name from the fallback maps.
      if (op === 'delete' || row.deleted) this.#forgetFallback(row.name);
      else this.registerFromTableDefinitionRecord(row);
    });
  }

  /**
   * Throws on a refused row. A row with exactly the name of a known table passes the second check,
   * or no fallback could ever be updated.
   */
  #validateRow(row: TableDefinitionRecord): void {
    validateTableDefinitionRecord(row);
    assertNoCaseAlias(row.name, [...this.#namesFromCode(), ...this.fallbackDefinitions.keys()]);
  }

  /**
   * Builds the instance when it is first wanted, so learning many definitions creates no tables.
   */
  #knownFallback(name: string): Table | undefined {
    const definition = this.fallbackDefinitions.get(name);
    if (definition && !this.fallbackInstances.has(name)) {
      this.fallbackInstances.set(name, this.createFallbackInstance(definition));
    }
    return this.fallbackInstances.get(name);
  }

  /**
   * Both maps must go together: #knownFallback answers a leftover instance even without its
   * definition.
   */
  #forgetFallback(name: string): void {
    this.fallbackDefinitions.delete(name);
    this.fallbackInstances.delete(name);
  }

  #announce(metaData: ITableMetaData): void {
    // Loops over a copy, since a listener may add or remove listeners while it runs. One that
    // throws is logged and the rest are still called.
    for (const listener of [...this.#definitionListeners]) {
      try {
        listener(metaData);
      } catch (error) {
        console.error(`Table definition listener failed for ${getFullTableName(metaData)}`, error);
      }
    }
  }
}

async function recordDefinition(
  rows: Table<TableDefinitionRecord>,
  tableId: string,
  metaData: ITableMetaData,
): Promise<void> {
  const { versionNumber = 0 } = metaData;
  const stored = await rows.get(tableId);
  // A missing or deleted row has to be written whatever its version. Otherwise an equal or higher
  // stored version stands.
  const isCurrent =
    stored &&
    !stored.deleted &&
    checkVersionedUpdate(stored.versionNumber, versionNumber, stored.metaData, metaData) === 'skip';
  if (isCurrent) return;
  const storable = { ...metaData, fields: storableFields(metaData.fields) };
  const ours = { tableId, name: getFullTableName(metaData), metaData: storable, versionNumber };
  // A lower version would lose to the deleted one, and the table would stay unsynchronised.
  const latest = stored && stored.versionNumber > versionNumber ? stored : ours;
  await rows.save(
    { ...latest, deleted: undefined },
    { restoreIfDeleted: true, saveAsSnapshot: true },
  );
}

/**
 * Looks at the metadata alone: a different schema or class by itself does not count as a change.
 */
function isSameDefinition(a: RegisteredTableDefinition, b: RegisteredTableDefinition): boolean {
  return simpleObjectHash(a.metaData) === simpleObjectHash(b.metaData);
}

/** SQLite ignores case in table names, so two such tables would fight over one set of rows. */
function assertNoCaseAlias(name: string, knownNames: readonly string[]): void {
  // The same name is no alias. With "Notes" known, "Notes" passes and "notes" throws.
  if (knownNames.includes(name)) return;
  const alias = knownNames.find((known) => known.toLowerCase() === name.toLowerCase());
  if (alias) throw new Error(`Table ${name} differs only in case from table ${alias}`);
}
