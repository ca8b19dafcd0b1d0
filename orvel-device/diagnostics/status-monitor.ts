import type { NetworkStatus } from '../../sdk/contracts/system/network-shape';
import type { SyncCheckStatus } from '../../sdk/contracts/system/sync-check-shape';
import {
  isStuckSyncRecoveryEntry,
  nextStuckSyncRecoveryAt,
  type SyncRecoveryEntry,
} from '../../sdk/data/changes/recovery-entry';
import { observable } from '../../sdk/events/observable';
import { isFormerMember } from '../../sdk/package-loading/former-member';
import { coalesce } from '../../sdk/util/coalesce';
import { deepEqual } from '../../sdk/util/deep-equal';
import { Throttle } from '../../sdk/util/throttle';
import { stepTowards, unrefTimer } from '../../sdk/util/timers';
import type { StoreDevices } from '../net/store-directory';
import type { RunningNetwork } from './network';

// The shortest pause between two reports: somebody typing on another device starts and ends a pull with every key.
const PUBLISH_INTERVAL_MS = 200;
const LISTED_ERRORS = 20;

const OFFLINE: NetworkStatus = {
  state: 'offline',
  connectionCount: 0,
  connectedContextCount: 0,
  disconnectedContextCount: 0,
  syncingContextCount: 0,
  errorCount: 0,
  stuckRecoveryCount: 0,
  errors: [],
};

/** Keeps the live summaries of the network and of the gap checks. It idles until somebody asks. */
export class StatusMonitor {
  readonly networkStatus = observable(OFFLINE);
  readonly syncCheckStatus = observable<SyncCheckStatus>({ missingChangeCount: 0 });
  readonly #network: RunningNetwork;
  readonly #refresh = coalesce(() => this.#publish());
  readonly #throttle = new Throttle(() => this.#refreshInBackground(), PUBLISH_INTERVAL_MS);
  readonly #lastSyncsByStoreId = new Map<string, number>();
  readonly #stops: (() => void)[] = [];
  /** The queues are read only when `stamp` says that they may have changed. */
  #recovery = { stamp: '', stuckCount: 0 };
  #stuckTimer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(network: RunningNetwork) {
    this.#network = network;
  }

  /** Completes when both summaries are current. From then on they stay so. */
  follow(): Promise<void> {
    if (this.#stops.length === 0 && !this.#isDisposed) {
      const { connectionManager, mesh } = this.#network;
      const request = () => this.#throttle.request();
      this.#stops.push(
        mesh.syncEngine.onStatusChanged(request),
        connectionManager.onLinkOpened(request),
        connectionManager.onSharingChanged(request),
        connectionManager.clockMismatches.onChanged(request),
        connectionManager.directory.onChanged(request),
      );
    }
    return this.#refresh();
  }

  /** When the store last had all that another device offered, in this run; 0 for never. */
  lastSyncOf(storeId: string): number {
    return this.#lastSyncsByStoreId.get(storeId) ?? 0;
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const stop of this.#stops.splice(0)) stop();
    this.#throttle.dispose();
    clearTimeout(this.#stuckTimer);
  }

  #refreshInBackground(): void {
    this.#refresh().catch((error) => {
      if (!this.#isDisposed) console.error('Could not read the network status:', error);
    });
  }

  async #publish(): Promise<void> {
    if (this.#isDisposed) return;
    const hasRecoveryNews = await this.#followRecovery();
    const status = await this.#readNetworkStatus();
    // The recovery screen reloads on every new value, also one with the same numbers.
    if (hasRecoveryNews || !deepEqual(status, this.networkStatus())) this.networkStatus(status);
    this.#publishGaps();
  }

  async #readNetworkStatus(): Promise<NetworkStatus> {
    const { connectionManager, mesh } = this.#network;
    const stores = await connectionManager.directory.listStores();
    const pulls = mesh.syncEngine.links.flatMap((link) =>
      link.sharedStoreIds.map((storeId) => ({ storeId, link, ...link.statusOf(storeId) })),
    );
    for (const { storeId, lastSyncedAt = 0 } of pulls) {
      this.#lastSyncsByStoreId.set(storeId, Math.max(lastSyncedAt, this.lastSyncOf(storeId)));
    }
    const errors = pulls.flatMap(({ error: message, storeId, link }) =>
      message ? { message, dataContextId: storeId, deviceId: link.peer.deviceId } : [],
    );
    const dataContextId = connectionManager.userContext.userId; // a clock concerns every store
    for (const mismatch of connectionManager.clockMismatches.list())
      errors.push({ ...mismatch, dataContextId });
    const connected = new Set(pulls.map(({ storeId }) => storeId));
    // A store counts as syncing while another device reads it, too: whoever waits for the end to reset this computer
    // must not leave others with a part.
    const isOpen = ({ isSyncing, link, storeId }: (typeof pulls)[number]) =>
      isSyncing || link.isReading(storeId);
    const syncing = new Set(pulls.filter(isOpen).map(({ storeId }) => storeId));
    const unconnected = stores.filter(({ storeId }) => !connected.has(storeId));
    const areCutOff = await Promise.all(unconnected.map((store) => this.#isCutOff(store)));
    const counts = {
      connectionCount: connectionManager.getLinks().length,
      connectedContextCount: connected.size,
      disconnectedContextCount: areCutOff.filter(Boolean).length,
      syncingContextCount: syncing.size,
      errorCount: errors.length,
    };
    const lastSuccessfulSyncAt = Math.max(0, ...this.#lastSyncsByStoreId.values());
    return {
      state: countsToState(counts),
      ...counts,
      stuckRecoveryCount: this.#recovery.stuckCount,
      ...(lastSuccessfulSyncAt > 0 && { lastSuccessfulSyncAt }),
      errors: errors.slice(0, LISTED_ERRORS),
    };
  }

  /** Whether the store could have a connection: another device has it, and the user is still in the group. */
  async #isCutOff({ devices, storeId }: StoreDevices): Promise<boolean> {
    if (devices.length === 0) return false;
    const { userContext } = this.#network.connectionManager;
    const group = userContext.groupDataContexts.get(storeId);
    return !group || !(await isFormerMember(group).catch(() => false));
  }

  /** Answers whether a queue may have changed since the last time. */
  async #followRecovery(): Promise<boolean> {
    const { syncEngine } = this.#network.mesh;
    const stamp = [syncEngine.recoveryRevision, ...syncEngine.storeIds()].join();
    if (stamp === this.#recovery.stamp) return false;
    const queues = await Promise.allSettled(syncEngine.storeIds().map((id) => this.#queueOf(id)));
    // A store that cannot be opened has been logged by whoever synchronises it.
    const entries = queues.flatMap((queue) => (queue.status === 'fulfilled' ? queue.value : []));
    const now = Date.now();
    const stuckCount = entries.filter((entry) => isStuckSyncRecoveryEntry(entry, now)).length;
    this.#recovery = { stamp, stuckCount };
    this.#recountAt(nextStuckSyncRecoveryAt(entries, now));
    return true;
  }

  async #queueOf(storeId: string): Promise<SyncRecoveryEntry[]> {
    const { store } = await this.#network.mesh.syncEngine.store(storeId);
    const entries: SyncRecoveryEntry[] = [];
    for await (const entry of store.recoveryQueue.cursor()) entries.push(entry);
    return entries;
  }

  /** Counts the entries again at that time: one can come to need attention by age alone. */
  #recountAt(time: number | undefined): void {
    clearTimeout(this.#stuckTimer);
    if (time === undefined || this.#isDisposed) return;
    const recount = () => {
      this.#recovery.stamp = '';
      this.#throttle.request();
    };
    this.#stuckTimer = unrefTimer(setTimeout(recount, stepTowards(time)));
  }

  #publishGaps(): void {
    const gaps = this.#network.mesh.syncEngine.gaps.getSyncGaps();
    const status: SyncCheckStatus = {
      missingChangeCount: gaps.reduce((sum, { missingCount }) => sum + missingCount, 0),
      ...(gaps.length > 0 && { lastFoundAt: Math.max(...gaps.map((gap) => gap.checkedAt)) }),
    };
    if (!deepEqual(status, this.syncCheckStatus())) this.syncCheckStatus(status);
  }
}

function countsToState({
  connectionCount,
  errorCount,
  syncingContextCount,
}: Pick<NetworkStatus, 'connectionCount' | 'errorCount' | 'syncingContextCount'>) {
  if (connectionCount === 0) return 'offline';
  if (errorCount > 0) return 'error';
  return syncingContextCount > 0 ? 'syncing' : 'synced';
}
