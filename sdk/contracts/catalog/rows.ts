import type { DataContext } from '../../context/data-context';
import { type Tool, Tools, toolCatalogPatch } from '../../data/tools/tools';
import { dataSourceChain } from '../../orm/sources/data-source-chain';
import { SQLDataSource } from '../../orm/sql/sql-data-source';
import type { Table } from '../../orm/table/table';
import type { DataSource } from '../../orm/types';
import { UNASKED } from '../../orm/unasked';
import { resolveLegacyToolId, type ToolCatalogTarget } from '../../system/tool-catalog-ids';
import { batchesOf } from '../../util/batches';
import { copyValue } from '../../util/copy-value';
import {
  type CatalogIdentity,
  type CatalogRow,
  resolvedCatalogIdentity,
  toolCatalogTarget,
} from './rules';

const MAX_IDS_PER_QUERY = 500;
/** Kept small, since a row of another member can be large. */
const ROWS_PER_PAGE = 20;

const SELECT_UNLIKE_IDENTITY = `SELECT 1 FROM Tools WHERE toolId = ? AND
  (contractId, contractVersion, toolName, catalogIdentity, catalogState) IS NOT (?, ?, ?, ?, ?)`;

export type CatalogPatch = CatalogRow & Pick<Tool, 'toolId'>;

/** Reads the `Tools` table a few rows at a time: any member of a group can add rows without end. */
export class CatalogRows {
  readonly #dataContext: DataContext;
  readonly #assertLive: () => void;
  /** The targets of all tools that were ever published here. */
  readonly #targetsById = new Map<string, ToolCatalogTarget | undefined>();
  /** The store's `writeCount` when it was last found to agree with an identity. */
  readonly #writeCountsByAgreed = new WeakMap<CatalogIdentity, number>();
  #table?: Table<Tool>;
  #store?: DataSource<Tool>;

  constructor(dataContext: DataContext, assertLive: () => void) {
    this.#dataContext = dataContext;
    this.#assertLive = assertLive;
  }

  /** Made at first use: the catalog is built inside the constructor of its data context. */
  get table(): Table<Tool> {
    this.#table ??= Tools(this.#dataContext);
    return this.#table;
  }

  notePublished(rows: readonly Tool[]): void {
    for (const row of rows) this.#targetsById.set(row.toolId, toolCatalogTarget(row));
  }

  identityOf(toolId: string): CatalogIdentity | undefined {
    const target = resolveLegacyToolId(toolId) ?? this.#targetsById.get(toolId);
    return target && resolvedCatalogIdentity(toolId, target);
  }

  /** The stored rows among the asked ones, by id. */
  async read(toolIds: readonly string[]): Promise<Map<string, Tool>> {
    const rowsById = new Map<string, Tool>();
    for (const ids of batchesOf(toolIds, MAX_IDS_PER_QUERY)) {
      const rows = await this.table.list({ toolId: { $in: ids } });
      this.#assertLive();
      for (const row of rows) rowsById.set(row.toolId, row);
    }
    return rowsById;
  }

  /** The next few rows in the order of their ids; none at the end. */
  async pageAfter(toolId: string): Promise<Tool[]> {
    const options = { pageSize: ROWS_PER_PAGE, sortBy: ['toolId'] };
    const rows = await this.table.list({ toolId: { $gt: toolId } }, options);
    this.#assertLive();
    return rows;
  }

  /** Reads a tool's row unless it is as known. Every tool call asks, so the database compares the two. */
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
  patch(patch: CatalogPatch): Promise<Tool> {
    return this.table.update(toolCatalogPatch(copyValue(patch)));
  }

  /** Writes all patches in one commit, since each commit waits for the disk. */
  async patchAll(patches: readonly CatalogPatch[]): Promise<Tool[]> {
    const [first, ...others] = patches;
    if (!first) return [];
    if (others.length === 0) return [await this.patch(first)];
    return this.table.bulkSave(
      patches.map((patch) => toolCatalogPatch(copyValue(patch))),
      UNASKED,
    );
  }

  /** Inserts the rows in one commit, and keeps those that exist already. */
  async insert(rows: readonly Tool[]): Promise<Tool[]> {
    if (rows.length === 0) return [];
    const options = { ...UNASKED, insertOnly: true, restoreIfDeleted: true };
    return this.table.bulkSave(rows.map(copyValue), options);
  }
}
