import type { z } from 'zod';
import type { DataContext } from '../context/data-context';
import type { EventRegistry } from './table/event-registry';
import type { Table } from './table/table';

export const FieldType = {
  id: 'id',
  string: 'string',
  number: 'number',
  boolean: 'boolean',
  Date: 'Date',
  object: 'object',
  blob: 'blob',
  any: 'any',
} as const;
export type FieldType = (typeof FieldType)[keyof typeof FieldType];

/** How tables, tool inputs and outputs and contract members declare one piece of their data. */
export interface Field {
  name: string;
  description?: string;
  type: FieldType;
  defaultValue?: unknown;
  optional?: boolean;
  isArray?: boolean;
  subType?: string;
  fields?: Field[];
  enumValues?: (string | number | boolean)[];
}

/** A row of a table whose shape is known only at run time. */
export type Row = Record<string, unknown>;

export type RowSchema = z.AnyZodObject;

export interface TableIndex {
  fields: (string | { name: string; order?: 'ASC' | 'DESC' })[];
  unique?: boolean;
}

export interface ITableMetaData {
  name: string;
  description?: string;
  primaryKeyName: string;
  /** In column order. */
  fields: Field[];
  indexes?: TableIndex[];
  /** Raised by the author with every change of the definition; the higher number wins. */
  versionNumber?: number;
  /** The rows never leave this device. */
  localOnly?: boolean;
  iconClassName?: string;
  /** Absent only for built-in tables. */
  tableId?: string;
  packageId?: string;
  signedBy?: string;
  signedKey?: string[];
}

/**
 * Field names, each with a value or with one operator: $eq, $ne, $gt, $gte, $lt, $lte, $in, $nin, $exists
 * or $matchWords. `$and` and `$or` join filters.
 *
 * @example
 * { isDone: false, $and: [{ size: { $gte: 1 } }, { size: { $lt: 5 } }] }
 */
export type DataFilter = { readonly [member: string]: unknown };

/** Field names, each with "-" in front for descending order. */
export type SortBy = readonly string[];

export interface QueryOptions {
  /** Counted from 1. */
  page?: number;
  pageSize?: number;
  sortBy?: SortBy;
  textSearch?: string;
  textSearchExact?: boolean;
}

export interface CursorOptions<T = Row> extends QueryOptions {
  skipPast?: T;
}

export interface GetOptions {
  useCache?: boolean;
  cacheTtlMs?: number;
}

export interface FindOneOptions {
  enforceUnique?: boolean;
}

export interface SaveOptions {
  /** An existing row is returned unchanged and nothing is written. */
  insertOnly?: boolean;
  /** Brings a deleted record back. When absent, its save is refused. */
  restoreIfDeleted?: boolean;
  /** Recorded as the whole row instead of field by field. */
  saveAsSnapshot?: boolean;
  /** A first version that yields to any real one made on another device. */
  weakInsert?: boolean;
  /** The author time of the change. Only the host may give it. */
  writtenAt?: number;
  /** The other fields keep what the store has by then, which may be newer than the record. */
  editedFields?: readonly string[];
}

export type DeleteOptions = Pick<SaveOptions, 'writtenAt'>;

export interface ICursor<T> {
  /** The record last returned; null before the first and after the end. */
  readonly value: T | null;
  next(skipPast?: T): Promise<T | null>;
}

/** The least that cursors and queries need. */
export interface ListSource<T = Row> {
  readonly primaryKeyName: string;
  /** Lets cursors write conditions that an index answers. */
  readonly metaData?: ITableMetaData;
  /** The layer below. */
  readonly dataSource?: ListSource<T>;
  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]>;
  count?(filter?: DataFilter): Promise<number>;
}

/** One layer of the chain between a table and its store. */
export interface DataSource<T = Row> extends ListSource<T> {
  readonly tableName: string;
  /** The layer below. */
  readonly dataSource?: DataSource<T>;
  /** Given by the bottom layer only. */
  readonly db?: SqlDatabase;
  get(id: string): Promise<T | undefined>;
  save(record: T, options?: SaveOptions): Promise<T>;
  insert(record: T): Promise<T>;
  update(record: T): Promise<T>;
  delete(idOrRecord: string | T, options?: DeleteOptions): Promise<void>;
  /** All or nothing, in one transaction. Answers the written records in the order given. */
  bulkSave?(records: T[], options?: SaveOptions): Promise<T[]>;
  /** Deletes one row and saves another in one transaction. */
  replace?(oldId: string, record: T, options?: SaveOptions): Promise<T>;
}

/** Gives the top layer of a table's chain; without a group id, in the personal store. */
export type DataSourceFactory = (
  metaData: ITableMetaData,
  schema: RowSchema | undefined,
  groupId?: string,
) => DataSource;

/** Values for "?" in order, or by name for "$name". */
export type SqlParams = readonly unknown[] | Readonly<Record<string, unknown>>;

export interface TransactionOptions {
  /** Whether a power cut may undo the transaction. A kill of the program undoes nothing. */
  isFlushedLater?: boolean;
}

export interface SqlDatabase {
  get<Result = Row>(sql: string, params?: SqlParams): Promise<Result | undefined>;
  all<Result = Row>(sql: string, params?: SqlParams): Promise<Result[]>;
  exec(sql: string, params?: SqlParams, options?: TransactionOptions): Promise<{ changes: number }>;
  getSync?<Result = Row>(sql: string, params?: SqlParams): Result | undefined;
  allSync?<Result = Row>(sql: string, params?: SqlParams): Result[];
  execSync?(sql: string, params?: SqlParams): { changes: number };
  /** Reads inside the transaction see the last committed state, not its own writes. */
  runInTransaction?<Result>(work: () => Result, options?: TransactionOptions): Result;
  /** Brings to the disk what such transactions have left for later. */
  flush?(): void;
  /** `all` for a query with `IN_TIME` in its condition: one that takes long goes on in a process of its own. */
  allInTime?<Result = Row>(sql: string, params?: SqlParams): Promise<Result[]>;
  /** Hands over the values of one row after another until `take` says no, and returns the columns. */
  readWhile?(
    sql: string,
    take: (values: unknown[]) => boolean,
    timeoutMs?: number,
  ): Promise<string[]>;
  /** Runs a statement that may never end: it is undone when it takes too long. Other writes wait. */
  execBounded?(sql: string, timeoutMs?: number): Promise<{ changes: number }>;
  isReadOnlyQuery?(sql: string): Promise<boolean>;
  /** Gives free space back without holding up the process. Reads go on meanwhile; writes wait. */
  vacuum?(): Promise<void>;
  /** Completes when the database is open, and no other writer stands in the way of a synchronous write. */
  whenWritable?(): Promise<void>;
  /** Fails when the disk has only the room left that the user's own work needs. */
  assertRoom?(): Promise<void>;
  /** Rises with every write: what was read holds for as long as it stays the same. */
  readonly writeCount?: number;
}

/** A database that offers transactions offers every synchronous operation with them. */
export type TransactionalDatabase = SqlDatabase &
  Required<Pick<SqlDatabase, 'getSync' | 'allSync' | 'execSync' | 'runInTransaction'>>;

export type DataOperation = 'insert' | 'update' | 'delete';

export interface DataChangedEvent<T = Row> {
  /** The record as it is now, or as it was before a delete. */
  dataObject: T;
  op: DataOperation;
  /** "remote" is any write that did not pass through the table, such as a synchronised one. */
  source: 'local' | 'remote';
}

export interface TableDependencies<T = Row> {
  dataSource: DataSource<T>;
  eventRegistry: EventRegistry;
  schema?: RowSchema;
  groupId?: string;
  /** Lets a table reach its neighbours without the process's user context. */
  dataContext?: DataContext;
}

export type TableConstructor<T extends Row = Row, Instance extends Table<T> = Table<T>> = new (
  metaData: ITableMetaData,
  dependencies: TableDependencies<T>,
) => Instance;

/** A table class whose row type has been forgotten, as registries keep it. */
// biome-ignore lint/suspicious/noExplicitAny: no other row type admits every table class
export type AnyTableConstructor = TableConstructor<any>;

export interface RegisteredTableDefinition {
  metaData: ITableMetaData;
  schema?: RowSchema;
  tableConstructor?: AnyTableConstructor;
  /** Whether the caller itself records, for the other devices, what they are to know of the table. */
  isRecorded?: boolean;
}

export interface UniqueConflictResolution<T = Row> {
  /** The record to keep, possibly merged with the other. */
  winner: T;
  loserId: string;
}

export interface TableWriteCheckOptions<T = Row> {
  dataContext: DataContext;
  recordId: string;
  /** Rows of the same incoming batch that stay in the store. */
  retainedRows?: T[];
  /** Ids that the same incoming batch deletes. */
  deletedRecordIds?: string[];
  /** The row comes from a Writer's device, whose word is enough for what any Writer may write. */
  isVouchedFor?: boolean;
  /** The check is given every known version in the order in which they were signed, and each delete. */
  isInOrder?: boolean;
}

/**
 * Judges a write: it is accepted when the check finishes, and refused when it throws. No incoming row means a delete.
 */
export type TableWriteCheck<T = Row> = (
  stored: T | undefined,
  incoming: T | undefined,
  options: TableWriteCheckOptions<T>,
) => Promise<void>;
