/*
 * Runs package tables out of plain maps held by one gateway, so their rows last as long as that
 * gateway does. `TableGateway` calls `register` and `open`, and `open` hands back the table kept
 * under a `tableId`. Writes pass through `save`, which settles the id, merges with the stored row,
 * stores the result and then raises `dataChanged`. Reads filter the same map, and `count` and
 * `findOne` build on `list`.
 */
import { signedPackageRowForStorage } from '../../data/signing/signed-row-form';
import { isSignedRowId, signedRowIdFor } from '../../data/signing/signed-row-id';
import { Emitter } from '../../events/events';
import { equalsOperand } from '../../orm/query/filter-memory';
import type { DataChangedEvent, DataFilter, QueryOptions, Row, SaveOptions } from '../../orm/types';
import { isid, newid } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import type { PackageTableMetaData } from './table-declaration';
import { type KeptTable, TableGateway } from './table-gateway';
import type { IsolatedPackageTableGateway } from './types';

/** Keeps tables in memory, to run a package without a store, as its tests do. Signed rows are those of `userId`. */
export function createMemoryIsolatedPackageTableGateway(
  userId?: string,
): IsolatedPackageTableGateway {
  const tablesById = new Map<string, MemoryTable>();
  return new TableGateway({
    async register(_tables, onStaged) {
      // There is no definition to store, so registering comes down to this callback; if it fails,
      // `register` fails too.
      await onStaged?.();
    },
    async open(metaData) {
      const table = tablesById.get(metaData.tableId) ?? new MemoryTable(metaData, userId);
      tablesById.set(metaData.tableId, table);
      // A table opened before keeps its rows but follows the declaration given last, so a later
      // build sees what an earlier one wrote.
      table.metaData = metaData;
      return table;
    },
  });
}

class MemoryTable implements KeptTable {
  metaData: PackageTableMetaData;
  readonly #userId?: string;
  readonly #rowsById = new Map<string, Row>();
  readonly #emitter: Emitter<DataChangedEvent>;

  constructor(metaData: PackageTableMetaData, userId?: string) {
    const { packageId, name } = metaData;
    this.metaData = metaData;
    this.#userId = userId;
    this.#emitter = new Emitter(`isolated-memory-table:${newid()}:${packageId}:${name}`);
  }

  get dataChanged() {
    return this.#emitter.event;
  }

  get(id: string): Row | undefined {
    return this.#rowsById.get(id);
  }

  /**
   * Rows come in the order of their first insert, since updating a map entry keeps its place. An
   * unsupported filter throws even when the table is empty, because the conditions are built
   * first.
   */
  list(filter?: DataFilter, options?: QueryOptions): Row[] {
    const conditions = Object.entries(filter ?? {}).map(toCondition);
    const rows = [...this.#rowsById.values()].filter((row) => conditions.every((is) => is(row)));
    const pageSize = options?.pageSize ?? rows.length;
    // Pages count from 1, and lower ones become 1: page 3 at size 20 gives rows 40 to 59. Without
    // a `pageSize`, page 1 holds all matches and page 2 is empty.
    const start = (Math.max(1, Math.round(options?.page ?? 1)) - 1) * pageSize;
    return rows.slice(start, start + pageSize);
  }

  count(filter?: DataFilter): number {
    return this.list(filter).length;
  }

  findOne(filter?: DataFilter): Row | undefined {
    return this.list(filter)[0];
  }

  save(given: Row, { editedFields }: SaveOptions = {}): Row {
    const identified = this.#identified(given);
    const id = this.#idOf(identified);
    const stored = this.#rowsById.get(id);
    const op = stored ? 'update' : 'insert';
    // `editedFields` merges only into an unsigned row that exists already: with `{ a: 1, b: 2 }`
    // stored, saving `a: 5` with `['a']` keeps `b: 2`. Signed rows are replaced whole.
    const isWhole = !stored || !editedFields || this.metaData.signedBy;
    const edited = isWhole ? identified : { ...stored, ...membersOf(identified, editedFields) };
    const row = signedPackageRowForStorage(this.metaData, edited, undefined, stored);
    this.#rowsById.set(id, row);
    // Raised after the map has changed, so a listener that reads the table finds the new row;
    // `save` doesn't wait for listeners.
    void this.#emitter.emit({ dataObject: row, op, source: 'local' });
    return row;
  }

  insert(row: Row): Row {
    // A signed row's final id is known only once `save` derives it, so a repeated insert becomes
    // an update here instead of an error.
    if (this.metaData.signedBy) return this.save(row);
    const id = this.#idOf(row);
    if (this.#rowsById.has(id)) throw new Error(`Record ${id} already exists`);
    return this.save(row);
  }

  update(row: Row): Row {
    if (this.metaData.signedBy) return this.save(row);
    const id = this.#idOf(row);
    if (!this.#rowsById.has(id)) throw new Error(`Record ${id} does not exist`);
    return this.save(row);
  }

  delete(idOrRow: unknown): void {
    const { name, primaryKeyName, signedBy } = this.metaData;
    if (signedBy) {
      throw new Error(
        `Rows in signed table ${name} aren't deleted; the owner marks them instead (a field such as deleted: true)`,
      );
    }
    const id = isPlainObject(idOrRow) ? idOrRow[primaryKeyName] : idOrRow;
    if (typeof id !== 'string') {
      throw new Error(`Isolated table delete requires "${primaryKeyName}"`);
    }
    const dataObject = this.#rowsById.get(id);
    // Deleting an absent id is no error and raises no event.
    if (!dataObject) return;
    this.#rowsById.delete(id);
    void this.#emitter.emit({ dataObject, op: 'delete', source: 'local' });
  }

  /** Gives a signed row the id that follows from its owner and key fields, so that a second vote is the first. */
  #identified(row: Row): Row {
    const { name, primaryKeyName, signedBy, signedKey } = this.metaData;
    if (!signedBy) return row;
    if (this.#userId && row[signedBy] !== this.#userId) {
      throw new Error(`Only the owner of a row of ${name} writes it, whom "${signedBy}" names`);
    }
    const givenId = row[primaryKeyName];
    const stored = typeof givenId === 'string' ? this.get(givenId) : undefined;
    const newSeed = isid(givenId) ? givenId : newid();
    // With a `signedKey`, the key fields settle the id and no seed is needed. Otherwise the stored
    // seed is reused, so that later saves of a row arrive at the same id.
    const signedIdSeed = signedKey ? undefined : (stored?.signedIdSeed ?? newSeed);
    const id = signedRowIdFor({ name, signedBy, signedKey }, row, signedIdSeed);
    if (isSignedRowId(givenId) && givenId !== id) {
      throw new Error(
        `Row ${givenId} of ${name} has another owner or key; a row's key can't change, so save a new row instead`,
      );
    }
    return { ...row, signedIdSeed, [primaryKeyName]: id };
  }

  #idOf(row: Row): string {
    const { primaryKeyName } = this.metaData;
    const id = row[primaryKeyName];
    if (typeof id === 'string' && id.trim()) return id;
    throw new Error(`Isolated table record is missing primary key "${primaryKeyName}"`);
  }
}

function toCondition([name, wanted]: [string, unknown]): (row: Row) => boolean {
  const isSingle = typeof wanted !== 'object' || wanted === null || wanted instanceof Date;
  const isList = isPlainObject(wanted) && Object.keys(wanted).length === 1;
  // `'x'` becomes `['x']` and `{ $in: [1, 2] }` becomes `[1, 2]`, while `{ $gt: 5 }` yields no
  // array and is refused below. An empty `$in` matches no row.
  const values = isSingle ? [wanted] : isList && wanted.$in;
  if (name.startsWith('$') || !Array.isArray(values)) {
    throw new Error('The memory table gateway supports equality and $in filters only');
  }
  return (row) => values.some((value) => equalsOperand(row[name], value));
}

function membersOf(row: Row, names: readonly string[]): Row {
  // A name that `row` lacks still gets an entry, as undefined, which replaces the stored value in
  // the merge.
  return Object.fromEntries(names.map((name) => [name, row[name]]));
}
