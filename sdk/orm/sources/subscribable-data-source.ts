/*
 * Passes reads and writes to the layer below and emits an event for each insert, update or delete
 * that succeeded there. A save is turned into an insert or an update first, so it is reported as
 * what it became, and a write that fails reports nothing. Bulk saves into an SQL store hold their
 * events back until the whole batch is through.
 */
import type { Event } from '../../events/events';
import { dataSourceCount, dataSourceCursor } from '../query/cursor';
import { recordIdOf } from '../record-id';
import { SQLDataSource } from '../sql/sql-data-source';
import type {
  CursorOptions,
  DataChangedEvent,
  DataFilter,
  DataOperation,
  DataSource,
  ITableMetaData,
  QueryOptions,
  Row,
  SaveOptions,
} from '../types';
import { LayerEmitter } from './layer-emitter';
import { saveInTurn } from './save-in-turn';

/**
 * Counts the layers made per table name, so that emitter names stay distinct: the first ends in 0,
 * the next in 1.
 */
const layerCountsByTableName = new Map<string, number>();

/** The layer that reports every write that passes it, whoever made it. */
export class SubscribableDataSource<T extends Row = Row> implements DataSource<T> {
  readonly tableName: string;
  readonly primaryKeyName: string;
  readonly metaData?: ITableMetaData;
  readonly dataSource: DataSource<T>;
  /** Reports this layer's changes. Code that writes below it reports here after the commit. */
  readonly dataChangedEmitter: LayerEmitter<DataChangedEvent<T>>;
  readonly dataChanged: Event<DataChangedEvent<T>>;

  constructor(inner: DataSource<T>) {
    this.tableName = inner.tableName;
    this.primaryKeyName = inner.primaryKeyName;
    this.metaData = inner.metaData;
    this.dataSource = inner;
    const layerNumber = layerCountsByTableName.get(inner.tableName) ?? 0;
    layerCountsByTableName.set(inner.tableName, layerNumber + 1);
    this.dataChangedEmitter = new LayerEmitter(
      `SubscribableDataSource_${inner.tableName}_DataChanged_${layerNumber}`,
    );
    this.dataChanged = this.dataChangedEmitter.event;
  }

  get(id: string): Promise<T | undefined> {
    return this.dataSource.get(id);
  }

  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]> {
    return this.dataSource.list(filter, options);
  }

  count(filter?: DataFilter): Promise<number> {
    return dataSourceCount(this.dataSource, filter);
  }

  cursor(filter?: DataFilter, options?: CursorOptions<T>) {
    return dataSourceCursor(this.dataSource, filter, options);
  }

  async save(record: T, options?: SaveOptions): Promise<T> {
    const stored = await this.get(this.#idOf(record));
    // With insertOnly an existing row is returned untouched, and no event is emitted.
    if (stored) return options?.insertOnly ? stored : this.update(record);
    try {
      // The await matters: without it a rejected insert would skip the catch below.
      return await this.insert(record);
    } catch (error) {
      // Another save of the same new key may have got in between our read and our insert.
      const rival = await this.get(this.#idOf(record));
      // With no row under this key, the insert failed for some other reason, and the caller must
      // hear of it.
      if (!rival) throw error;
      return options?.insertOnly ? rival : this.update(record);
    }
  }

  async insert(record: T): Promise<T> {
    return this.#report(await this.dataSource.insert(record), 'insert');
  }

  async update(record: T): Promise<T> {
    return this.#report(await this.dataSource.update(record), 'update');
  }

  async delete(idOrRecord: string | T): Promise<void> {
    // Read before deleting, because the event carries the whole row and the caller may have given
    // only its id. An absent row causes neither a delete nor an event.
    const stored = await this.get(this.#idOf(idOrRecord));
    if (!stored) return;
    await this.dataSource.delete(idOrRecord);
    this.#report(stored, 'delete');
  }

  async bulkSave(records: T[], options?: SaveOptions): Promise<T[]> {
    // Saves through this layer, not the one below, so that each record is reported by the methods
    // above.
    if (!(this.dataSource instanceof SQLDataSource)) return saveInTurn(this, records, options);
    const store: SQLDataSource<T> = this.dataSource;
    const writes: [T, DataOperation][] = [];
    const saved = await store.bulkSave(records, {
      insertOnly: options?.insertOnly,
      // Only noted here: if the bulk save rejects, the loop below is never reached and no listener
      // hears of these writes.
      onWrite: (record, op) => writes.push([record, op]),
    });
    for (const [record, op] of writes) this.#report(record, op);
    return saved;
  }

  #idOf(idOrRecord: string | T): string {
    return recordIdOf(idOrRecord, this.primaryKeyName);
  }

  #report(dataObject: T, op: DataOperation): T {
    // Not awaited, so a write doesn't wait for the emitter's promise to settle.
    void this.dataChangedEmitter.emit({ dataObject, op, source: 'local' });
    return dataObject;
  }
}
