/*
 * Forwards table operations to the host and keeps no rows of its own. Each forwarded method passes
 * its name and arguments to one private helper, which adds the data context id and the full table
 * name, so that the host can find the matching table. Cursors are the exception, as they are built
 * on this side.
 */
import { getFullTableName } from '../../util/full-table-name';
import { assertPrimaryKeyIsField } from '../primary-key';
import { dataSourceCursor } from '../query/cursor';
import { callHostTable } from '../table/remote-table-methods';
import type {
  CursorOptions,
  DataFilter,
  DataSource,
  FindOneOptions,
  GetOptions,
  ITableMetaData,
  QueryOptions,
  Row,
  RowSchema,
  SaveOptions,
} from '../types';

/** The window's only layer: each operation is one call to the host's table of the same store. */
export class ClientProxyDataSource<T extends Row = Row> implements DataSource<T> {
  readonly tableName: string;
  readonly primaryKeyName: string;

  constructor(
    readonly metaData: ITableMetaData,
    readonly schema: RowSchema | undefined,
    readonly dataContextId: string,
  ) {
    assertPrimaryKeyIsField(metaData);
    this.tableName = getFullTableName(metaData);
    this.primaryKeyName = metaData.primaryKeyName;
  }

  get(id: string, options: GetOptions = {}): Promise<T | undefined> {
    return this.#call('get', id, options);
  }

  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]> {
    return this.#call('list', filter, options);
  }

  count(filter?: DataFilter): Promise<number> {
    return this.#call('count', filter);
  }

  /**
   * The cursor is given this object as its source, so whatever it reads through it becomes host
   * calls like the others.
   */
  cursor(filter?: DataFilter, options?: CursorOptions<T>) {
    return dataSourceCursor<T>(this, filter, options);
  }

  findOne(filter?: DataFilter, options?: FindOneOptions): Promise<T | undefined> {
    return this.#call('findOne', filter, options);
  }

  save(record: T, options?: SaveOptions): Promise<T> {
    return this.#call('save', record, options);
  }

  insert(record: T): Promise<T> {
    return this.#call('insert', record);
  }

  update(record: T): Promise<T> {
    return this.#call('update', record);
  }

  delete(idOrRecord: string | T): Promise<void> {
    return this.#call('delete', idOrRecord);
  }

  /**
   * The method name must be one that the host's table answers to. Arguments go by position, so a
   * missing filter stays as undefined before the options. Result is only the caller's claim;
   * nothing here checks it.
   */
  #call<Result>(methodName: string, ...args: unknown[]): Promise<Result> {
    return callHostTable(this.dataContextId, this.tableName, methodName, args);
  }
}
