import type { ITableMetaData } from '../../../sdk/orm/types';
import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import { DEFINITIONS_TABLE } from '../../store/table-kinds';
import type { SyncContext } from '../context';

/**
 * A device without a table's package holds its rows back until the definition comes. The container
 * records that once, at the table's first use, and not if another is being recorded or the write
 * fails. Tables that are first used together would be passed over again at every start.
 */
export class DefinitionOffers {
  readonly #context: SyncContext;
  readonly #nextLookAtByDefinition = new WeakMap<ITableMetaData, number>();

  constructor(context: SyncContext) {
    this.#context = context;
  }

  /** Records what is missing for the tables that this device has from code and has built. */
  async recordMissing(): Promise<void> {
    const { dataContext, store } = this.#context;
    const { tableContainer } = dataContext;
    const fromCode = [...tableContainer.tableDefinitions, ...tableContainer.tableInstances];
    for (const [tableName, { metaData }] of fromCode) {
      const isDue = (this.#nextLookAtByDefinition.get(metaData) ?? 0) <= store.now();
      if (!metaData.tableId || metaData.localOnly || !isDue || !store.hasTable(tableName)) continue;
      if (!this.#isRecorded(metaData)) await tableContainer.saveTableDefinition(metaData);
      // One that is refused would otherwise be logged again for every page.
      const delayMs = this.#isRecorded(metaData) ? Infinity : PeerDeviceConsts.RESYNC_INTERVAL;
      this.#nextLookAtByDefinition.set(metaData, store.now() + delayMs);
    }
  }

  /** A deleted definition counts: only using the table anew brings it back. */
  #isRecorded({ tableId, versionNumber = 0 }: ITableMetaData): boolean {
    const sql = `SELECT 1 FROM ${DEFINITIONS_TABLE}
      WHERE tableId = ? AND (versionNumber >= ? OR deleted IS NOT NULL)`;
    return this.#context.store.db.getSync(sql, [tableId, versionNumber]) !== undefined;
  }
}
