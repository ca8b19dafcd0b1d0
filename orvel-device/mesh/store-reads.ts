import { Devices } from '../../sdk/data/devices/devices';
import { Users } from '../../sdk/data/users/users';
import { deferred } from '../../sdk/util/deferred';
import { withTimeout } from '../../sdk/util/timers';
import type { ConnectionManager } from '../net/connection-manager';
import type { SyncEngine } from '../sync/sync-engine';

const MONTH_MS = 30 * 86_400_000;
const FIRST_CATCH_UP_MS = 10_000;

export interface StoreReadsHost {
  readonly connections: Pick<ConnectionManager, 'userContext' | 'onResume'> & {
    readonly localDevice: { readonly deviceId: string };
  };
  readonly syncEngine: Pick<SyncEngine, 'links' | 'onStoreRead'>;
}

/**
 * Tells whether this device has read a store from another one since it started or slept, and so knows what others
 * have done there. Only what nothing brings back waits for that, such as the deletion of a file's contents. A missed
 * reminder does for some seconds.
 */
export class StoreReads {
  readonly #host: StoreReadsHost;
  readonly #readAtByStoreId = new Map<string, number>();
  readonly #stops: (() => void)[];

  constructor(host: StoreReadsHost) {
    this.#host = host;
    this.#stops = [
      host.connections.onResume(() => this.#readAtByStoreId.clear()),
      host.syncEngine.onStoreRead((storeId) => this.#readAtByStoreId.set(storeId, Date.now())),
    ];
  }

  /** Answers true as well for a store that no other device has. `since` asks for a read after that time. */
  async wasRead(storeId: string, since = 0): Promise<boolean> {
    const readAt = this.#readAtByStoreId.get(storeId);
    if (readAt !== undefined && readAt >= since && !this.#isBeingRead(storeId)) return true;
    return !(await this.#isElsewhere(storeId));
  }

  /** Completes once every store was read, or after ten seconds, as the other devices may be off. Never fails. */
  async firstCatchUp(): Promise<void> {
    const { promise: caughtUp, resolve: end } = deferred();
    const endIfRead = () => void this.#wereAllRead().then((wereRead) => wereRead && end(), end);
    const stopListening = this.#host.syncEngine.onStoreRead(endIfRead);
    endIfRead();
    await withTimeout(caughtUp, FIRST_CATCH_UP_MS, 'Timed out').catch(() => {});
    stopListening();
  }

  dispose(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  async #wereAllRead(): Promise<boolean> {
    const { userId, groupIds } = this.#host.connections.userContext;
    for (const storeId of [userId, ...groupIds()]) {
      if (!(await this.wasRead(storeId))) return false;
    }
    return true;
  }

  /** Whether changes are still coming: the next ones may take back the first. */
  #isBeingRead(storeId: string): boolean {
    return this.#host.syncEngine.links.some((link) => link.statusOf(storeId).isSyncing);
  }

  /** Whether another device of the user has the store, or one of a member that this user's devices have met. */
  async #isElsewhere(storeId: string): Promise<boolean> {
    const { userContext, localDevice } = this.#host.connections;
    const { userId, userDataContext } = userContext;
    const isGroup = userContext.groupIds().includes(storeId);
    if (!isGroup && storeId !== userId) return false;
    const others = await Devices(userDataContext).list(
      { deviceId: { $ne: localDevice.deviceId } },
      { sortBy: ['-lastSeen'] },
    );
    // An old computer stays in the list. Its date is compared with the others, since this device's clock may be wrong.
    const goneBefore = Number(others[0]?.lastSeen) - MONTH_MS;
    const present = others.filter(({ lastSeen }) => lastSeen.getTime() >= goneBefore);
    const ownerIds = new Set(present.map((device) => device.userId));
    if (ownerIds.has(userId)) return true;
    if (!isGroup) return false;
    const profiles = Users(userContext.getDataContext(storeId));
    for (const ownerId of ownerIds) {
      // A signed profile in the group shows a member: somebody who was merely invited has none there.
      if ((await profiles.get(ownerId))?.signature) return true;
    }
    return false;
  }
}
