import { Emitter } from '../../events/events';
import type { DataChangedEvent, DataFilter, QueryOptions, Row } from '../../orm/types';
import { newid } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import type { PackageTableMetaData } from './table-declaration';
import { type KeptTable, TableGateway } from './table-gateway';
import type { IsolatedPackageTableGateway } from './types';

/** For running a package without a store, as its tests do. */
export function createMemoryIsolatedPackageTableGateway(): IsolatedPackageTableGateway {
  const tablesById = new Map<string, MemoryTable>();
  return new TableGateway({
    async register(_tables, onStaged) {
      await onStaged?.();
    },
    async open(metaData) {
      const table = tablesById.get(metaData.tableId) ?? new MemoryTable(metaData);
      tablesById.set(metaData.tableId, table);
      table.primaryKeyName = metaData.primaryKeyName;
      return table;
    },
  });
}

class MemoryTable implements KeptTable {
  primaryKeyName: string;
  readonly #rowsById = new Map<string, Row>();
  readonly #emitter: Emitter<DataChangedEvent>;

  constructor({ packageId, name, primaryKeyName }: PackageTableMetaData) {
    this.primaryKeyName = primaryKeyName;
    this.#emitter = new Emitter(`isolated-memory-table:${newid()}:${packageId}:${name}`);
  }

  get dataChanged() {
    return this.#emitter.event;
  }

  get(id: string): Row | undefined {
    return this.#rowsById.get(id);
  }

  list(filter?: DataFilter, options?: QueryOptions): Row[] {
    const conditions = Object.entries(filter ?? {}).map(toCondition);
    const rows = [...this.#rowsById.values()].filter((row) => conditions.every((is) => is(row)));
    const pageSize = options?.pageSize ?? rows.length;
    const start = (Math.max(1, Math.round(options?.page ?? 1)) - 1) * pageSize;
    return rows.slice(start, start + pageSize);
  }

  count(filter?: DataFilter): number {
    return this.list(filter).length;
  }

  findOne(filter?: DataFilter): Row | undefined {
    return this.list(filter)[0];
  }

  save(row: Row): Row {
    const id = this.#idOf(row);
    const op = this.#rowsById.has(id) ? 'update' : 'insert';
    this.#rowsById.set(id, row);
    void this.#emitter.emit({ dataObject: row, op, source: 'local' });
    return row;
  }

  insert(row: Row): Row {
    const id = this.#idOf(row);
    if (this.#rowsById.has(id)) throw new Error(`Record ${id} already exists`);
    return this.save(row);
  }

  update(row: Row): Row {
    const id = this.#idOf(row);
    if (!this.#rowsById.has(id)) throw new Error(`Record ${id} does not exist`);
    return this.save(row);
  }

  delete(idOrRow: unknown): void {
    const id = isPlainObject(idOrRow) ? idOrRow[this.primaryKeyName] : idOrRow;
    if (typeof id !== 'string') {
      throw new Error(`Isolated table delete requires "${this.primaryKeyName}"`);
    }
    const dataObject = this.#rowsById.get(id);
    if (!dataObject) return;
    this.#rowsById.delete(id);
    void this.#emitter.emit({ dataObject, op: 'delete', source: 'local' });
  }

  #idOf(row: Row): string {
    const id = row[this.primaryKeyName];
    if (typeof id === 'string' && id.trim()) return id;
    throw new Error(`Isolated table record is missing primary key "${this.primaryKeyName}"`);
  }
}

function toCondition([name, wanted]: [string, unknown]): (row: Row) => boolean {
  const isSingle = typeof wanted !== 'object' || wanted === null || wanted instanceof Date;
  const isList = isPlainObject(wanted) && Object.keys(wanted).length === 1;
  const values = isSingle ? [wanted] : isList && wanted.$in;
  if (name.startsWith('$') || !Array.isArray(values)) {
    throw new Error('The memory table gateway supports equality and $in filters only');
  }
  // Dates cross as copies, so only their times can be equal.
  const comparable = (value: unknown) => (value instanceof Date ? value.getTime() : value);
  return (row) => values.some((value) => comparable(value) === comparable(row[name]));
}
