import { isolatedTableArgs } from '../../define/isolated-table-args';
import type { Event } from '../../events/events';
import { escapeFilterText, replaceOperands } from '../../orm/query/filter-operands';
import { globalDefaultValues } from '../../orm/sql/values';
import type { DataChangedEvent, Field, Row } from '../../orm/types';
import { deepEqual } from '../../util/deep-equal';
import { KeyedQueue } from '../../util/keyed-queue';
import { isPlainObject } from '../../util/plain-object';
import { isObject } from '../../util/serial-json';
import { copyIsolatedValue, IsolatedRoom } from './copy-isolated-value';
import {
  declarationToMetaData,
  type PackageTableMetaData,
  reconcileDefinitions,
} from './table-declaration';
import {
  type BuildOptions,
  ISOLATED_CONTRACT_TABLE_EVENTS,
  type IsolatedPackageTableGateway,
  type IsolatedTableDeclaration,
  type IsolatedTableOperation,
  type IsolatedTableRef,
  isIsolatedTableOperation,
  savesRow,
} from './types';

export interface OpenOptions extends BuildOptions {
  /** A row is about to be saved. */
  isWrite?: boolean;
}

/** Keeps the tables behind a gateway: in a store, or in memory. */
export interface TableKeeper {
  /** All or nothing; a failure of `onStaged` undoes it too. */
  register(
    tables: readonly PackageTableMetaData[],
    onStaged?: () => unknown,
    options?: BuildOptions,
  ): Promise<void>;
  open(table: PackageTableMetaData, options?: OpenOptions): Promise<KeptTable>;
}

export type KeptTable = Record<IsolatedTableOperation, (...args: never[]) => unknown> & {
  dataChanged: Event<DataChangedEvent>;
};

/** Lets packages reach the tables that they have declared, and nothing but plain data cross. */
export class TableGateway implements IsolatedPackageTableGateway {
  readonly #keeper: TableKeeper;
  readonly #registrations = new KeyedQueue<TableGateway>();
  readonly #drafts = new WeakSet<PackageTableMetaData>();
  /** Writes of one record take turns: a save may take longer than the next one, which must still be the last. */
  readonly #writes = new KeyedQueue();
  #declaredByKey = new Map<string, PackageTableMetaData>();

  constructor(keeper: TableKeeper) {
    this.#keeper = keeper;
  }

  register(declaration: IsolatedTableDeclaration): Promise<void> {
    return this.registerBatch([declaration]);
  }

  registerBatch(
    declarations: readonly IsolatedTableDeclaration[],
    onStaged?: () => unknown,
    options?: BuildOptions,
  ): Promise<void> {
    return this.#registrations.run(this, async () => {
      const staged = new Map(this.#declaredByKey);
      if (options) for (const declaration of declarations) staged.delete(tableKey(declaration));
      const batch = new Map(declarations.map((each) => [tableKey(each), stage(staged, each)]));
      await this.#keeper.register([...batch.values()], onStaged, options);
      if (options?.isDraft) for (const table of batch.values()) this.#drafts.add(table);
      this.#declaredByKey = staged;
    });
  }

  get(table: IsolatedTableRef, id: string): Promise<Row | undefined> {
    return this.call(table, 'get', [id]);
  }

  async save(table: IsolatedTableRef, record: unknown): Promise<Row> {
    assertIsRecord(record);
    return this.call(table, 'save', [record]);
  }

  call<Result = unknown>(table: IsolatedTableRef, name: string, args: unknown[]): Promise<Result>;
  async call(table: IsolatedTableRef, operation: string, args: unknown[]): Promise<unknown> {
    if (!isIsolatedTableOperation(operation)) {
      throw new Error(`Unsupported isolated table operation '${operation}'`);
    }
    const copies = copyIsolatedValue(isolatedTableArgs(operation, args));
    if (operation === 'list' || operation === 'count' || operation === 'findOne') {
      copies[0] = replaceOperands(copies[0], asText);
    }
    const run = () => this.#run(table, operation, copies);
    const changedId = this.#changedId(table, operation, copies[0]);
    return changedId ? this.#writes.run(`${tableKey(table)}:${changedId}`, run) : run();
  }

  /** The id of the record that a call changes. Nothing for a read, and for a new record that has no id yet. */
  #changedId(table: IsolatedTableRef, operation: string, idOrRecord: unknown): unknown {
    if (operation === 'delete' && typeof idOrRecord === 'string') return idOrRecord;
    if (!savesRow(operation) && operation !== 'delete') return undefined;
    const { primaryKeyName = '' } = this.#declaredByKey.get(tableKey(table)) ?? {};
    return isPlainObject(idOrRecord) ? idOrRecord[primaryKeyName] : undefined;
  }

  async #run(
    table: IsolatedTableRef,
    operation: IsolatedTableOperation,
    copies: unknown[],
  ): Promise<unknown> {
    const isWrite = savesRow(operation);
    const { kept, declared } = await this.#reach(table, isWrite);
    const { fields } = declared;
    if (isWrite) {
      assertIsRecord(copies[0]);
      copies[0] = await withUnreadableValues(copies[0], kept, declared);
    }
    const result: unknown = await Reflect.apply(kept[operation], kept, copies);
    const shape = (row: unknown) => (isObject(row) ? rowForPackage(row, fields) : row);
    return Array.isArray(result) ? result.map(shape) : shape(result);
  }

  async subscribe(
    table: IsolatedTableRef,
    event: string,
    callback: (change: DataChangedEvent) => void,
  ): Promise<() => void> {
    if (!ISOLATED_CONTRACT_TABLE_EVENTS.some((name) => name === event)) {
      throw new Error(`Unsupported isolated table event '${event}'`);
    }
    const { kept, declared } = await this.#reach(table);
    const subscription = kept.dataChanged.subscribe((change) => {
      callback({ ...change, dataObject: rowForPackage(change.dataObject, declared.fields) });
    });
    return () => void subscription.unsubscribe();
  }

  async #reach(
    table: IsolatedTableRef,
    isWrite = false,
  ): Promise<{ kept: KeptTable; declared: PackageTableMetaData }> {
    await this.#registrations.idle();
    const declared = this.#declaredByKey.get(tableKey(table));
    if (!declared) throw new Error(`Undeclared isolated table ${table.tableName}`);
    const kept = await this.#keeper.open(declared, {
      isDraft: this.#drafts.has(declared),
      isWrite,
    });
    return { kept, declared };
  }
}

function stage(
  declaredByKey: Map<string, PackageTableMetaData>,
  declaration: IsolatedTableDeclaration,
): PackageTableMetaData {
  const incoming = declarationToMetaData(declaration);
  const key = tableKey(declaration);
  for (const [otherKey, { tableId, packageId }] of declaredByKey) {
    if (tableId !== incoming.tableId || otherKey === key) continue;
    throw new Error(`Isolated table ${incoming.name} collides with package ${packageId}`);
  }
  const known = declaredByKey.get(key);
  const effective = known ? reconcileDefinitions(known, incoming) : incoming;
  declaredByKey.set(key, effective);
  return effective;
}

function tableKey({ packageId, tableName }: IsolatedTableRef): string {
  return `${packageId}:${tableName}`;
}

/** Has a package's text compared as a text: in the host's filters, one that begins with "$" names a column. */
function asText(operand: unknown): unknown {
  const namesColumn = typeof operand === 'string' && operand.startsWith('$');
  return namesColumn ? escapeFilterText(operand) : operand;
}

function assertIsRecord(record: unknown): asserts record is Row {
  if (!isPlainObject(record)) throw new Error('Isolated table record must be a plain object');
}

/**
 * A copy with the row's own fields. What no package could have saved, such as an endless number from another
 * member's program, counts as missing, and so does what would make the row too long for a message: one such row
 * must not keep all others from being read.
 */
function rowForPackage(row: Row, fields: readonly Field[]): Row {
  try {
    return copyIsolatedValue({ ...row });
  } catch {
    const readable = readableValues(row, fields);
    const members = fields.map((field) => [
      field.name,
      readable.has(field) ? readable.get(field) : inPlaceOfUnreadable(field),
    ]);
    return Object.fromEntries(members.filter(([, value]) => value !== undefined));
  }
}

function readableValues(row: Row, fields: readonly Field[]): Map<Field, unknown> {
  const room = new IsolatedRoom();
  const values = new Map<Field, unknown>();
  for (const field of fields) {
    const { chars } = room;
    try {
      values.set(field, copyIsolatedValue(row[field.name], room));
    } catch {
      room.chars = chars; // the package goes on without this value
    }
  }
  return values;
}

/** The record, with what the package could not read of that row and so gives back as missing. */
async function withUnreadableValues(
  record: Row,
  kept: KeptTable,
  { fields, primaryKeyName }: PackageTableMetaData,
): Promise<Row> {
  const missing = fields.filter((field) =>
    deepEqual(record[field.name], inPlaceOfUnreadable(field)),
  );
  if (missing.length === 0 || !record[primaryKeyName]) return record;
  const stored: unknown = await Reflect.apply(kept.get, kept, [record[primaryKeyName]]);
  if (!isObject(stored)) return record;
  const readable = readableValues(stored, fields);
  const unreadable = missing.filter((field) => !readable.has(field));
  return { ...record, ...Object.fromEntries(unreadable.map(({ name }) => [name, stored[name]])) };
}

function inPlaceOfUnreadable(field: Field): unknown {
  return field.optional ? undefined : globalDefaultValues(field);
}
