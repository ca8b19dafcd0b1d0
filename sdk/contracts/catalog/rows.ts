import type { DataContext } from '../../context/data-context';
import { type Tool, Tools, toolCatalogPatch } from '../../data/tools/tools';
import type { Subscription } from '../../events/events';
import { isRemoteClient } from '../../events/rpc';
import { dataSourceChain } from '../../orm/sources/data-source-chain';
import { SQLDataSource } from '../../orm/sql/sql-data-source';
import type { Table } from '../../orm/table/table';
import type { DataChangedEvent, DataSource } from '../../orm/types';
import { copyValue } from '../../util/copy-value';
import { type CatalogIdentity, type CatalogRow, isCompleteToolRow } from './rules';

const MAX_IDS_PER_QUERY = 500;

const SELECT_UNLIKE_IDENTITY = `SELECT 1 FROM Tools WHERE toolId = ? AND
  (contractId, contractVersion, toolName, catalogIdentity, catalogState) IS NOT (?, ?, ?, ?, ?)`;

export interface CatalogRowsOwner {
  assertLive(): void;
  onChange(toolId: string): void;
}

/**
 * The `Tools` table in memory. The host lists it once and then follows its events; the window
 * lists it afresh at each load.
 */
export class CatalogRows {
  readonly #dataContext: DataContext;
  readonly #owner: CatalogRowsOwner;
  readonly #rowsById = new Map<string, Tool>();
  /** Their copies here must be fetched again. */
  readonly #pendingIds = new Set<string>();
  /** Raised by each event. What was read or written across a raise is older than the event's copy. */
  readonly #revisionsById = new Map<string, number>();
  /** The store's `writeCount` when it was last found to agree with an identity. */
  readonly #writeCountsByAgreed = new WeakMap<CatalogIdentity, number>();
  #subscription?: Subscription;
  #isLoaded = false;
  #table?: Table<Tool>;
  #store?: DataSource<Tool>;

  constructor(dataContext: DataContext, owner: CatalogRowsOwner) {
    this.#dataContext = dataContext;
    this.#owner = owner;
  }

  /** Made at first use: the catalog is built inside the constructor of its data context. */
  get table(): Table<Tool> {
    this.#table ??= Tools(this.#dataContext);
    return this.#table;
  }

  get rowMap(): ReadonlyMap<string, Tool> {
    if (!this.#isLoaded) throw new Error('Tool catalog is not ready');
    return this.#rowsById;
  }

  async load(): Promise<void> {
    this.#owner.assertLive();
    if (!this.#isLoaded || !this.#subscription) await this.#listAll();
    await this.#loadPendingRows();
  }

  async current(toolId: string): Promise<Tool | undefined> {
    await this.#loadPendingRows();
    return this.rowMap.get(toolId);
  }

  /**
   * Reads the store, not the copies. Every tool call asks, so where it can it has the database
   * compare and fetches only a row that differs: decoding one costs more than the rest of a call.
   * An answer that nothing differs holds until the store is next written.
   */
  async readUnlessKnown(known: CatalogIdentity & { toolId: string }): Promise<Tool | undefined> {
    const { toolId, contractId, contractVersion, toolName, catalogIdentity, catalogState } = known;
    this.#store ??= dataSourceChain(this.table.dataSource).at(-1);
    const store = this.#store;
    if (store instanceof SQLDataSource) {
      const { writeCount } = store.db;
      if (writeCount !== undefined && this.#writeCountsByAgreed.get(known) === writeCount)
        return undefined;
      const params = [toolId, contractId, contractVersion, toolName, catalogIdentity, catalogState];
      await store.initTable();
      if (!(await store.db.get(SELECT_UNLIKE_IDENTITY, params))) {
        if (writeCount !== undefined) this.#writeCountsByAgreed.set(known, writeCount);
        return undefined;
      }
    }
    return this.table.get(toolId);
  }

  /** Writes the named columns only, so that it undoes nothing that another writer did meanwhile. */
  async patch(toolId: string, fields: CatalogRow): Promise<Tool> {
    const patch = toolCatalogPatch({ ...copyValue(fields), toolId });
    const [row] = await this.#write([toolId], async () => [await this.table.update(patch)]);
    return row!;
  }

  /** In one commit: a new store gets a row for every system tool. A row that exists is kept. */
  async insert(rows: Tool[]): Promise<void> {
    if (rows.length === 0) return;
    await this.#write(
      rows.map(({ toolId }) => toolId),
      () => this.table.bulkSave(rows.map(copyValue), { insertOnly: true, restoreIfDeleted: true }),
    );
  }

  forget(): void {
    this.#subscription?.unsubscribe();
    this.#subscription = undefined;
    this.#isLoaded = false;
    this.#rowsById.clear();
    this.#pendingIds.clear();
    this.#revisionsById.clear();
  }

  async #listAll(): Promise<void> {
    if (!isRemoteClient()) {
      this.#subscription ??= this.table.dataChanged.subscribe((event) => this.#follow(event));
    }
    const listed = await this.table.list();
    this.#owner.assertLive();
    if (!this.#subscription) this.#rowsById.clear();
    for (const row of listed) {
      if (!this.#revisionsById.has(row.toolId)) this.#rowsById.set(row.toolId, row);
    }
    this.#isLoaded = true;
  }

  #follow({ dataObject, op }: DataChangedEvent<Tool>): void {
    const { toolId } = dataObject;
    this.#revisionsById.set(toolId, (this.#revisionsById.get(toolId) ?? 0) + 1);
    if (op === 'delete') this.#rowsById.delete(toolId);
    else this.#keep(toolId, dataObject);
    this.#owner.onChange(toolId);
  }

  #keep(toolId: string, row: CatalogRow): void {
    if (isCompleteToolRow(row)) this.#rowsById.set(toolId, copyValue(row));
    else this.#pendingIds.add(toolId);
  }

  async #loadPendingRows(): Promise<void> {
    while (this.#pendingIds.size > 0) {
      const toolIds = [...this.#pendingIds].slice(0, MAX_IDS_PER_QUERY);
      const isUnchanged = this.#noteRevisions(toolIds);
      const fetched = await this.table.list({ toolId: { $in: toolIds } });
      this.#owner.assertLive();
      const fetchedById = new Map(fetched.map((row) => [row.toolId, row]));
      for (const toolId of toolIds.filter(isUnchanged)) {
        const row = fetchedById.get(toolId);
        if (row) this.#rowsById.set(toolId, row);
        else this.#rowsById.delete(toolId);
        this.#pendingIds.delete(toolId);
      }
    }
  }

  async #write(toolIds: string[], operation: () => Promise<Tool[]>): Promise<Tool[]> {
    const isUnchanged = this.#noteRevisions(toolIds);
    try {
      const written = await operation();
      for (const row of written) {
        if (this.#isLoaded && isUnchanged(row.toolId)) this.#keep(row.toolId, row);
      }
      return written;
    } catch (error) {
      // It may have failed after the commit.
      if (this.#isLoaded) for (const toolId of toolIds) this.#pendingIds.add(toolId);
      throw error;
    }
  }

  #noteRevisions(toolIds: string[]): (toolId: string) => boolean {
    const noted = new Map(toolIds.map((toolId) => [toolId, this.#revisionsById.get(toolId)]));
    return (toolId) => noted.get(toolId) === this.#revisionsById.get(toolId);
  }
}
