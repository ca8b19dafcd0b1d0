import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import type { SyncContext } from '../context';

/**
 * A device without a table's package holds its rows back until the definition comes. The container
 * records that once, at the table's first use; when that write failed, it is tried again here.
 */
export class DefinitionOffers {
  readonly #context: SyncContext;
  #triedAt = 0;

  constructor(context: SyncContext) {
    this.#context = context;
  }

  async recordMissing(): Promise<void> {
    const { dataContext, store } = this.#context;
    const { tableContainer } = dataContext;
    if (tableContainer.unrecordedDefinitions.size === 0) return;
    // One that is refused would otherwise be logged again for every page.
    if (Math.abs(store.now() - this.#triedAt) < PeerDeviceConsts.RESYNC_INTERVAL) return;
    this.#triedAt = store.now();
    for (const metaData of [...tableContainer.unrecordedDefinitions.values()]) {
      await tableContainer.saveTableDefinition(metaData);
    }
  }
}
