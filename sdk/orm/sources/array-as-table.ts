/*
 * Wraps a plain array in a Table, with an in-memory data source beneath it. Metadata that the
 * caller leaves out is filled in, with fields guessed from the records, and the table and its data
 * source share that one metadata object. The data source keeps no copy: its writes change the
 * caller's array and the records in it, and changes made to the array elsewhere show in its next
 * read. Lookups scan for the primary key, and the first match counts.
 */
import { getFullTableName } from '../../util/full-table-name';
import { newid } from '../../util/ids';
import { applyFilterToItem } from '../query/filter-memory';
import { sortLikeSQL } from '../query/sort-order';
import { EventRegistry } from '../table/event-registry';
import { Table } from '../table/table';
import {
  type DataFilter,
  type DataSource,
  type Field,
  FieldType,
  type ITableMetaData,
  type QueryOptions,
  type Row,
} from '../types';

let tableCount = 0;

/** A table that reads and writes the given array itself. */
export function arrayAsTable<T extends Row>(
  records: T[],
  { fields = inferFields(records), ...options }: Partial<ITableMetaData> = {},
): Table<T> {
  // Options come last and override the defaults. Inferred fields are never typed as ids, so
  // without a given key name theirs is 'id'.
  const metaData: ITableMetaData = {
    name: `inMemoryTable_${tableCount++}`,
    description: 'In-memory table',
    primaryKeyName: fields.find(({ type }) => type === FieldType.id)?.name ?? 'id',
    fields,
    ...options,
  };
  return new Table(metaData, {
    dataSource: new ArrayDataSource(records, metaData),
    eventRegistry: new EventRegistry(newid()),
  });
}

function inferFields(records: readonly Row[]): Field[] {
  const firstValuesByName = new Map<string, unknown>();
  for (const record of records) {
    for (const [name, value] of Object.entries(record)) {
      // A null or undefined value gives way to a later one: { a: null } followed by { a: 3 } makes
      // a number field.
      firstValuesByName.set(name, firstValuesByName.get(name) ?? value);
    }
  }
  return [...firstValuesByName].map(([name, value]) => {
    const kind = typeof value;
    const type =
      kind === 'string' || kind === 'number' || kind === 'boolean' ? kind : FieldType.any;
    return { name, type, description: '', optional: false };
  });
}

class ArrayDataSource<T extends Row> implements DataSource<T> {
  readonly tableName: string;
  readonly primaryKeyName: string;
  readonly #records: T[];

  constructor(records: T[], metaData: ITableMetaData) {
    this.tableName = getFullTableName(metaData);
    this.primaryKeyName = metaData.primaryKeyName;
    this.#records = records;
  }

  async get(id: string): Promise<T | undefined> {
    return this.#find(id);
  }

  async list(filter?: DataFilter, { page, pageSize, sortBy }: QueryOptions = {}): Promise<T[]> {
    // The filter yields a new array, so the sort below leaves the caller's order alone.
    const matches = this.#records.filter((record) => applyFilterToItem(record, filter));
    // Cursors page by key: over records in any other order they would skip some and repeat others.
    if (sortBy) matches.sort((a, b) => sortLikeSQL(sortBy, a, b));
    if (!pageSize) return matches;
    // Pages count from 1, and page 0 reads as the first: page 3 of size 10 takes indexes 20 to 29.
    const start = ((page || 1) - 1) * pageSize;
    return matches.slice(start, start + pageSize);
  }

  async count(filter?: DataFilter): Promise<number> {
    return (await this.list(filter)).length;
  }

  async save(record: T): Promise<T> {
    return this.#find(record[this.primaryKeyName]) ? this.update(record) : this.insert(record);
  }

  async insert(record: T): Promise<T> {
    this.#records.push(record);
    return record;
  }

  async update(record: T): Promise<T> {
    const id = record[this.primaryKeyName];
    const stored = this.#find(id);
    if (!stored) throw new Error(`Record with id ${id} not found`);
    // Merges in place, so fields that the given record lacks keep their stored values.
    Object.assign(stored, record);
    return record;
  }

  async delete(idOrRecord: string | T): Promise<void> {
    const id = typeof idOrRecord === 'object' ? idOrRecord[this.primaryKeyName] : idOrRecord;
    const stored = this.#find(id);
    // Without this guard an unknown id would give index -1, and splice would remove the last
    // record.
    if (stored) this.#records.splice(this.#records.indexOf(stored), 1);
  }

  #find(id: unknown): T | undefined {
    return this.#records.find((record) => record[this.primaryKeyName] === id);
  }
}
