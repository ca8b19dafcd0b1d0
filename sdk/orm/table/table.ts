import type { DataContext } from '../../context/data-context';
import type { Emitter, Event } from '../../events/events';
import { isRemoteClient } from '../../events/rpc';
import { getFullTableName } from '../../util/full-table-name';
import { newid } from '../../util/ids';
import { assertPrimaryKeyIsField } from '../primary-key';
import { Cursor, dataSourceCount } from '../query/cursor';
import { recordIdOf } from '../record-id';
import { fieldsToSchema } from '../schema/field-schemas';
import { initRecord } from '../schema/init-record';
import { dataSourceChain } from '../sources/data-source-chain';
import { saveInTurn } from '../sources/save-in-turn';
import { SubscribableDataSource } from '../sources/subscribable-data-source';
import { SQLDataSource } from '../sql/sql-data-source';
import type {
  CursorOptions,
  DataChangedEvent,
  DataFilter,
  DataOperation,
  DataSource,
  DeleteOptions,
  FindOneOptions,
  GetOptions,
  ITableMetaData,
  QueryOptions,
  Row,
  RowSchema,
  SaveOptions,
  TableDependencies,
  UniqueConflictResolution,
} from '../types';
import { type EditableDoc, initDoc } from './editable-doc';
import { OwnWrites, type WriteKind } from './own-writes';
import { TableReadCache } from './read-cache';

/** The one way to read and write a table, in the host and in the window alike. */
export class Table<T extends Row = Row> {
  readonly tableName: string;
  readonly primaryKeyName: string;
  readonly schema: RowSchema;
  /** The schema that the definition was registered with. */
  readonly codeSchema?: RowSchema;
  readonly dataChangedEmitter: Emitter<DataChangedEvent<T>>;
  readonly dataChanged: Event<DataChangedEvent<T>>;
  readonly dataSource: DataSource<T>;
  readonly metaData: ITableMetaData;
  readonly groupId?: string;
  /** Absent only for a table that no data context made. */
  readonly dataContext?: DataContext;
  readonly #ownWrites = new OwnWrites<T>();
  readonly #readCache = new TableReadCache<T>();
  readonly #chainReportsWrites: boolean;

  constructor(metaData: ITableMetaData, dependencies: TableDependencies<T>) {
    assertPrimaryKeyIsField(metaData);
    this.tableName = getFullTableName(metaData);
    this.primaryKeyName = metaData.primaryKeyName;
    this.schema = fieldsToSchema(metaData.fields, dependencies.schema);
    this.codeSchema = dependencies.schema;
    this.dataChangedEmitter = dependencies.eventRegistry.getEmitter(
      `${this.tableName}_DataChanged`,
    );
    this.dataChanged = this.dataChangedEmitter.event;
    this.dataSource = dependencies.dataSource;
    this.metaData = metaData;
    this.groupId = dependencies.groupId;
    this.dataContext = dependencies.dataContext;
    this.#chainReportsWrites = this.#connectToChain();
  }

  getRecordId(record: T): string {
    return recordIdOf(record, this.primaryKeyName);
  }

  get(id: string, options?: GetOptions): Promise<T | undefined> {
    if (!options?.useCache) return this.dataSource.get(id);
    return this.#readCache.read(id, () => this.dataSource.get(id), options.cacheTtlMs);
  }

  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]> {
    return this.dataSource.list(filter, options);
  }

  count(filter?: DataFilter): Promise<number> {
    return dataSourceCount(this.dataSource, filter);
  }

  cursor(filter?: DataFilter, options?: CursorOptions<T>): Cursor<T> {
    return Cursor.fromDataSource(this.dataSource, filter, options);
  }

  async findOne(filter?: DataFilter, options?: FindOneOptions): Promise<T | undefined> {
    const records = await this.list(filter, { pageSize: options?.enforceUnique ? 2 : 1 });
    if (records.length > 1) {
      throw new Error(
        `Matched more than one record for ${this.tableName} with query ${JSON.stringify(filter)}`,
      );
    }
    return records[0];
  }

  async save(record: T, options?: SaveOptions): Promise<T> {
    const needsLookup = !this.#chainReportsWrites && !isRemoteClient();
    const kind = needsLookup ? await this.#lookUpOperation(record) : 'save';
    return this.#write(kind, record, () => this.dataSource.save(record, options));
  }

  insert(record: T): Promise<T> {
    return this.#write('insert', record, () => this.dataSource.insert(record));
  }

  update(record: T): Promise<T> {
    return this.#write('update', record, () => this.dataSource.update(record));
  }

  async delete(idOrRecord: string | T, options?: DeleteOptions): Promise<void> {
    const id = recordIdOf(idOrRecord, this.primaryKeyName);
    if (isRemoteClient())
      return this.#outdatingCache([id], () => this.dataSource.delete(idOrRecord));
    this.#readCache.forget(id);
    const record = typeof idOrRecord === 'object' ? idOrRecord : await this.get(id);
    if (!record) return;
    await this.#writeAndReport('delete', [id], async () => {
      await this.dataSource.delete(idOrRecord, options);
      return [record];
    });
  }

  /** Saves all records in one transaction; in the window, or where a class has its own `save`, one after another. */
  async bulkSave(records: T[], options?: SaveOptions): Promise<T[]> {
    const { dataSource } = this;
    const hasOwnRules = this.save !== Table.prototype.save;
    if (hasOwnRules || !this.#chainReportsWrites || !dataSource.bulkSave) {
      return saveInTurn(this, records, options);
    }
    const ids = records.map((record) => this.#ensureId(record));
    return this.#writeAndReport('save', ids, () => dataSource.bulkSave!(records, options));
  }

  /** Takes the chain's reports of this operation for this table's own write, until `clearLocalOperation`. */
  setLocalOperation(id: string, op: DataOperation): void {
    this.#ownWrites.begin(id, op);
  }

  clearLocalOperation(id: string, op: DataOperation): void {
    this.#ownWrites.end(id, op);
  }

  reportCommittedLocalWrite(id: string): void {
    const committed = this.#ownWrites.takeCommitted(id);
    if (committed) this.#emit({ ...committed, source: 'local' });
  }

  /** The schema's defaults with `base` laid over them. Nothing says that it is complete yet. */
  initRecord(base?: Partial<T>): T {
    return initRecord(this.metaData.fields, [this.codeSchema, this.schema], base);
  }

  /** Asked when two rows collide on a unique index. Table classes that know the answer give it. */
  resolveUniqueConflict(_first: T, _second: T): UniqueConflictResolution<T> | undefined {
    return undefined;
  }

  initDoc(record: Partial<T> = {}): EditableDoc<T> {
    return initDoc(record, this);
  }

  /** A document that holds only the id, until the caller loads it. */
  getDoc(id: string): EditableDoc<T> {
    return this.initDoc(Object.assign<Partial<T>, Row>({}, { [this.primaryKeyName]: id }));
  }

  /** Gives a row another id. Where the chain can, no crash leaves it under neither. */
  protected async replaceRecord(old: T, record: T, options?: SaveOptions): Promise<T> {
    const { dataSource } = this;
    const save = (row: T) => this.#write('save', row, () => dataSource.save(row, options));
    if (!dataSource.replace) {
      await this.delete(old);
      return save(record).catch(async (error) => {
        await save(old).catch(() => {});
        throw error;
      });
    }
    const oldId = this.#ensureId(old);
    return this.#write('save', record, async () => {
      let saved = record;
      await this.#writeAndReport('delete', [oldId], async () => {
        saved = await dataSource.replace!(oldId, record, options);
        return [old];
      });
      return saved;
    });
  }

  /** Answers whether a layer of the chain reports its writes. */
  #connectToChain(): boolean {
    const layers = dataSourceChain(this.dataSource);
    const store = layers.find((layer) => layer instanceof SQLDataSource);
    if (store) store.tableDataChangedEmitter = this.dataChangedEmitter;
    const reporter = layers.find((layer) => layer instanceof SubscribableDataSource);
    reporter?.dataChangedEmitter.follow((event: DataChangedEvent<T>) => {
      const isOwn = this.#ownWrites.claim(this.getRecordId(event.dataObject), event);
      if (!isOwn) this.#emitAsRemote([event]);
    });
    return reporter !== undefined;
  }

  async #lookUpOperation(record: T): Promise<DataOperation> {
    const id = this.getRecordId(record);
    return id && (await this.get(id)) ? 'update' : 'insert';
  }

  async #write(kind: WriteKind, record: T, write: () => Promise<T>): Promise<T> {
    // The host's table gives the id and reports the write.
    if (isRemoteClient()) return this.#outdatingCache([this.getRecordId(record)], write);
    const ids = [this.#ensureId(record)];
    const written = await this.#writeAndReport(kind, ids, async () => [await write()]);
    return written[0]!;
  }

  /** Gives a new record its id. One given further down would make our write look like another's. */
  #ensureId(record: T): string {
    if (!this.getRecordId(record)) Object.assign(record, { [this.primaryKeyName]: newid() });
    return this.getRecordId(record);
  }

  async #writeAndReport(kind: WriteKind, ids: string[], write: () => Promise<T[]>): Promise<T[]> {
    for (const id of ids) this.#ownWrites.begin(id, kind);
    try {
      const written = await this.#outdatingCache(ids, write);
      for (const dataObject of written) {
        const committed = this.#ownWrites.takeCommitted(this.getRecordId(dataObject), kind);
        // A save that the chain did not report found its row and had nothing to change.
        const op = kind === 'save' ? (committed?.op ?? 'update') : kind;
        this.#emit({ dataObject, op, source: 'local' });
      }
      return written;
    } catch (error) {
      for (const id of ids) this.reportCommittedLocalWrite(id);
      throw error;
    } finally {
      for (const id of ids) this.#emitAsRemote(this.#ownWrites.end(id, kind));
    }
  }

  /** Writes, and forgets the cached rows before and after: a read made during the write has found the old row. */
  async #outdatingCache<Result>(ids: string[], write: () => Promise<Result>): Promise<Result> {
    for (const id of ids) this.#readCache.forget(id);
    try {
      return await write();
    } finally {
      for (const id of ids) this.#readCache.forget(id);
    }
  }

  /** Reports writes that did not go through this table object: `remote` says no more, and may be this device. */
  #emitAsRemote(events: readonly DataChangedEvent<T>[]): void {
    for (const event of events) this.#emit({ ...event, source: 'remote' });
  }

  /** Does not wait for the listeners, since one may be a window. Local handlers start at once. */
  #emit(event: DataChangedEvent<T>): void {
    if (!isRemoteClient()) void this.dataChangedEmitter.emit(event);
  }
}

export function getIconClassName(table: Pick<Table, 'metaData'>): string {
  return table.metaData.iconClassName || 'bi bi-question';
}
