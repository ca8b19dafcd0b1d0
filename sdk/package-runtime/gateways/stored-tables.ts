import type { DataContext } from '../../context/data-context';
import { TableDefinitions } from '../../data/table-definitions';
import { fieldsToSchema } from '../../orm/schema/field-schemas';
import type { TableDefinitionRecord } from '../../orm/table/definitions';
import type { Table } from '../../orm/table/table';
import type { ITableMetaData } from '../../orm/types';
import { UNASKED } from '../../orm/unasked';
import { isRaisedByRelease } from '../../package-loading/released-tables';
import { deepEqual } from '../../util/deep-equal';
import { getFullTableName } from '../../util/full-table-name';
import { tableWriteCheckFor } from '../../write-checks/signed-tables';
import type { IsolatedPackageManifest } from '../artifact/types';
import {
  assertSameOrigin,
  declarationToMetaData,
  type PackageTableMetaData,
  reconcileDefinitions,
  storedRowToMetaData,
  tableDeclarationsOf,
  whyRowsAreLost,
} from './table-declaration';
import { type OpenOptions, TableGateway, type TableKeeper } from './table-gateway';
import type { BuildOptions, IsolatedPackageTableGateway } from './types';

export function createIsolatedPackageTableGateway(
  dataContext: DataContext,
): IsolatedPackageTableGateway {
  return new TableGateway(new StoredTables(dataContext));
}

/** Fails where the package could not start with the store's tables. By a draft, no row may lose anything either. */
export async function assertFitsStoredTables(
  dataContext: DataContext,
  manifest: IsolatedPackageManifest,
  { isDraft }: BuildOptions = { isDraft: false },
): Promise<void> {
  const tables = tableDeclarationsOf(manifest).map(declarationToMetaData);
  const batch = await new StoredTables(dataContext).reconcile(tables, { isDraft, use: 'choose' });
  if (isDraft) for (const table of batch) assertRowsCarryOver(table, table.shared);
}

/** Whether a later release has changed the tables, so that this build's calls fail until that one runs. */
export async function isBehindStoredTables(
  dataContext: DataContext,
  manifest: IsolatedPackageManifest,
): Promise<boolean> {
  const tables = tableDeclarationsOf(manifest).map(declarationToMetaData);
  const fitting = new StoredTables(dataContext).reconcile(tables, { isDraft: false, use: 'write' });
  return fitting.then(
    () => false,
    () => true,
  );
}

interface ReconcileOptions extends BuildOptions {
  /** What the build will do with the tables. "choose": it may be chosen as the one to run, maybe everywhere. */
  use?: 'read' | 'write' | 'choose';
}

/** A declared table, held against the definition that the store has of it. */
interface Reconciled {
  /** The definition that this device goes by: the package is signed, while any Writer can store one. */
  declared: PackageTableMetaData;
  /** The definition that every device is told. */
  shared: ITableMetaData;
  storedRow?: TableDefinitionRecord;
  needsSave: boolean;
}

/** Keeps package tables in a store, each under the one definition that all its devices share. */
class StoredTables implements TableKeeper {
  readonly #dataContext: DataContext;
  /** Checking a row costs several times a read, so a row that has not changed is checked once. */
  readonly #checkedRows = new WeakMap<PackageTableMetaData, TableDefinitionRecord>();

  constructor(dataContext: DataContext) {
    this.#dataContext = dataContext;
  }

  async register(
    tables: readonly PackageTableMetaData[],
    onStaged?: () => unknown,
    { isDraft }: BuildOptions = { isDraft: false },
  ): Promise<void> {
    const batch = await this.reconcile(tables, { isDraft });
    const { tableDefinitions } = this.#dataContext.tableContainer;
    for (const table of isDraft ? batch : []) {
      const running = tableDefinitions.get(getFullTableName(table.declared))?.metaData;
      assertRowsCarryOver(table, running);
    }
    const unsaved = batch.filter(({ needsSave }) => needsSave);
    await this.#saveUnlessRefused(unsaved.filter(canBeTakenBack), onStaged);
    for (const table of unsaved.filter((each) => !canBeTakenBack(each))) {
      // The package is live by now. `open` saves what is missing, and fails the call if it cannot.
      await this.#save(table).catch((error) => {
        console.warn(`Could not store the definition of ${table.declared.name} yet:`, error);
      });
    }
    this.#putInEffect(batch);
  }

  /** Fails where a table is behind the store's, or at odds with it. */
  async reconcile(
    tables: readonly PackageTableMetaData[],
    options: ReconcileOptions,
  ): Promise<Reconciled[]> {
    const tableId = { $in: tables.map((table) => table.tableId) };
    const storedRows = tables.length > 0 ? await this.#definitions.list({ tableId }) : [];
    const rowsById = new Map(storedRows.map((row) => [row.tableId, row]));
    return Promise.all(
      tables.map((table) => this.#reconcileWithRow(table, rowsById.get(table.tableId), options)),
    );
  }

  /** Reads the definition each time: another device may have moved the table to a later version. */
  async open(
    declared: PackageTableMetaData,
    { isDraft, isWrite }: OpenOptions = { isDraft: false },
  ): Promise<Table> {
    const storedRow = await this.#definitions.get(declared.tableId);
    if (!storedRow || !deepEqual(storedRow, this.#checkedRows.get(declared))) {
      const use = isWrite ? 'write' : 'read';
      const table = await this.#reconcileWithRow(declared, storedRow, { isDraft, use });
      if (table.needsSave) await this.#save(table);
      this.#putInEffect([table]);
    }
    return this.#dataContext.tableContainer.getTableByName(getFullTableName(declared));
  }

  get #definitions(): Table<TableDefinitionRecord> {
    return TableDefinitions(this.#dataContext);
  }

  async #reconcileWithRow(
    declared: PackageTableMetaData,
    storedRow: TableDefinitionRecord | undefined,
    { isDraft, use }: ReconcileOptions,
  ): Promise<Reconciled> {
    if (!storedRow) return { declared, shared: declared, needsSave: true };
    // The stored definition stays: two devices that each held to their own would replace each other's for ever.
    const { metaData, deleted } = storedRow;
    const row = { declared, storedRow };
    const besideIt = { ...row, shared: metaData, needsSave: !!deleted };
    let known: PackageTableMetaData;
    try {
      known = storedRowToMetaData(storedRow, declared);
      assertSameOrigin(known, declared);
    } catch (error) {
      // A stored definition that is not the author's must not keep the package from running: any Writer can store one
      // for a package that has yet to come. With a draft, it is the author who may have changed what may not change.
      if (isDraft) throw error;
      return besideIt;
    }
    const isBehind = known.versionNumber > declared.versionNumber;
    if (isBehind && !(await this.#isRaised(declared, use))) return besideIt;
    const latest = reconcileDefinitions(known, declared);
    // Raised by a draft, a version would stop the released package on everybody's devices.
    const shared = isDraft ? known : latest;
    // A deleted definition is saved again: no other device takes what the package writes to such a table.
    return { ...row, shared, needsSave: shared !== known || !!deleted };
  }

  /** Whether a release has raised the table. The row alone proves nothing: any Writer can store the highest version. */
  async #isRaised(declared: PackageTableMetaData, use: ReconcileOptions['use']): Promise<boolean> {
    // A signed row is replaced whole, so a write would take from it what a later build has added.
    const countsAbsent = use === 'choose' || (use === 'write' && declared.signedBy !== undefined);
    if (countsAbsent && !this.#dataContext.groupId) return true;
    return isRaisedByRelease(this.#dataContext, declared, countsAbsent);
  }

  async #saveUnlessRefused(tables: readonly Reconciled[], onStaged?: () => unknown): Promise<void> {
    const saved: PackageTableMetaData[] = [];
    try {
      for (const table of tables) {
        await this.#save(table);
        saved.push(table.declared);
      }
      await onStaged?.();
    } catch (error) {
      const failures: unknown[] = [];
      // A signed definition stays, since no device would accept its delete.
      for (const { tableId } of saved.filter(({ signedBy }) => !signedBy).reverse()) {
        await this.#definitions.delete(tableId).catch((failure) => failures.push(failure));
      }
      if (failures.length === 0) throw error;
      throw new AggregateError([error, ...failures], 'Isolated table registration rollback failed');
    }
  }

  async #save({ declared: { tableId }, shared: metaData }: Reconciled): Promise<void> {
    const { versionNumber = 0 } = metaData;
    const row = { tableId, name: getFullTableName(metaData), metaData, versionNumber };
    await this.#definitions.save(row, { ...UNASKED, restoreIfDeleted: true });
  }

  #putInEffect(tables: readonly Reconciled[]): void {
    const definitions = tables.map(({ declared }) => ({
      metaData: declared,
      schema: fieldsToSchema(declared.fields),
      isRecorded: true,
    }));
    this.#dataContext.tableContainer.registerTableDefinitions(definitions, { overwrite: true });
    for (const { metaData } of definitions) tableWriteCheckFor(metaData);
    for (const { declared, storedRow, needsSave } of tables) {
      // No row tells of the release that may yet raise a table whose row has a planted version.
      if (storedRow && !needsSave && storedRow.versionNumber <= declared.versionNumber)
        this.#checkedRows.set(declared, storedRow);
    }
  }
}

function assertRowsCarryOver({ declared, shared }: Reconciled, running?: ITableMetaData): void {
  const reason = whyRowsAreLost(running, declared, shared);
  if (reason) throw new Error(`Isolated table "${getFullTableName(declared)}" ${reason}`);
}

/**
 * Whether a failed registration can delete the definition again. A higher version outranks a lower one for good, even
 * once it is deleted, and would lock the running build out of its own table.
 */
function canBeTakenBack({ declared, storedRow }: Reconciled): boolean {
  return !storedRow && declared.versionNumber === 1;
}
