/*
 * Compares this device's stores with the devices that share them, keeps the latest finding for a
 * pair of store and device in memory, and fetches what is missing on request. Comparisons go
 * through one private check, which pulls first, then looks for a gap, then stores the finding and
 * signals the change. The public methods differ in the peers they choose and in what they report.
 * Gaps are reported from the stored findings alone, so a pair shows none until a check of it has
 * completed.
 */
import type {
  GapCheckResult,
  GapRepairResult,
  SyncGap,
} from '../../../sdk/contracts/system/sync-check-shape';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import { errorMessage } from '../../../sdk/util/errors';
import { countOf } from '../../../sdk/util/text';
import { withTimeout } from '../../../sdk/util/timers';
import type { StoreSync } from '../store-sync';
import type { SyncPeer } from '../types';

const CHECK_INTERVAL_MS = 24 * 3_600_000;
const PULL_PATIENCE_MS = 60_000;
const REMEMBERED_FINDINGS = 2000;

export interface CheckedStores {
  storeIds(): string[];
  store(storeId: string): Promise<StoreSync>;
  peersSharing(storeId: string): SyncPeer[];
  /** The devices that share the store, but for those that are still sending it. */
  idlePeersSharing(storeId: string): SyncPeer[];
}

/** The safety net under the checkpoints: finds changes that another device has and this one lacks. */
export class GapChecks {
  readonly #stores: CheckedStores;
  readonly #onChanged: () => void;
  readonly #findingsByPair = new BoundedMap<string, SyncGap>(REMEMBERED_FINDINGS);

  constructor(stores: CheckedStores, onChanged: () => void) {
    this.#stores = stores;
    this.#onChanged = onChanged;
  }

  getSyncGaps(storeId?: string): SyncGap[] {
    const storeIds = this.#storeIds(storeId);
    // A finding of zero stays in the map for the sake of its time, and is left out here.
    return [...this.#findingsByPair.values()].filter(
      ({ dataContextId, missingCount }) => missingCount > 0 && storeIds.includes(dataContextId),
    );
  }

  async checkSyncGaps(storeId?: string): Promise<GapCheckResult> {
    const findings: (SyncGap | undefined)[] = [];
    for (const id of this.#storeIds(storeId)) {
      for (const peer of this.#stores.peersSharing(id)) findings.push(await this.#check(id, peer));
    }
    // Failed comparisons count as attempts but give no result: with three peers of which one
    // fails, the message says 2 of 3.
    const completed = findings.filter((finding) => finding !== undefined);
    const missingCount = sumOfMissing(completed);
    const message =
      findings.length === 0
        ? 'No connected device to compare with'
        : `Completed ${completed.length} of ${findings.length} comparisons and found ${countOf(missingCount, 'missing change')}`;
    const truncated = completed.some((finding) => finding.truncated);
    return { compared: completed.length, missingCount, truncated, message };
  }

  async repairSyncGaps(storeId: string, deviceId?: string): Promise<GapRepairResult> {
    const sync = await this.#stores.store(storeId);
    const isWanted = (device: { deviceId: string }) => !deviceId || device.deviceId === deviceId;
    const peers = this.#stores.peersSharing(storeId).filter(isWanted);
    let repaired = 0;
    for (const peer of peers) {
      // An error in the repair ends the loop and reaches the caller, whereas a failed check is
      // only logged. The check must follow the repair, because the remaining count below is read
      // from the stored findings.
      repaired += await sync.repairGap(peer);
      await this.#check(storeId, peer);
    }
    // Counts by finding, so a change that two devices report as missing counts twice, and a device
    // that is not connected now still counts with its last finding.
    const remaining = sumOfMissing(this.getSyncGaps(storeId).filter(isWanted));
    const message =
      peers.length === 0
        ? 'No device that has the missing changes is connected'
        : `Repaired ${countOf(repaired, 'missing change')}; ${remaining} still missing`;
    return { repaired, remaining, message };
  }

  /** Once a day with each device, and not before it has sent what it has. */
  async checkIfDue(storeId: string): Promise<void> {
    const { now } = (await this.#stores.store(storeId)).store;
    for (const peer of this.#stores.idlePeersSharing(storeId)) {
      // A pair without a finding counts as checked at time 0 and is due at once. A failed check
      // stores nothing, so the pair stays due at the next call.
      const checkedAt = this.#findingsByPair.get(pairOf(storeId, peer))?.checkedAt ?? 0;
      // The absolute value also makes a check due after the clock was set back: a finding stamped
      // 30 hours ahead of now is 30 hours off, more than the 24 allowed.
      if (Math.abs(now() - checkedAt) >= CHECK_INTERVAL_MS) await this.#check(storeId, peer);
    }
  }

  /** Nothing when the comparison failed. */
  async #check(storeId: string, peer: SyncPeer): Promise<SyncGap | undefined> {
    try {
      const sync = await this.#stores.store(storeId);
      // What has merely not been fetched yet is not missing. But a slow line takes days over a long log.
      await withTimeout(sync.pull(peer), PULL_PATIENCE_MS, 'It is still sending its changes');
      const finding = await sync.findGap(peer);
      // Stored before the signal, so that a listener which reads the gaps gets this finding.
      this.#findingsByPair.set(pairOf(storeId, peer), finding);
      this.#onChanged();
      return finding;
    } catch (error) {
      const pair = `${storeId} with device ${peer.deviceId}`;
      console.warn(`Could not compare ${pair}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  #storeIds(storeId?: string): string[] {
    // Filtering the known ids, instead of using the given one, makes an unknown id give an empty
    // list.
    return this.#stores.storeIds().filter((id) => !storeId || id === storeId);
  }
}

function pairOf(storeId: string, { deviceId }: SyncPeer): string {
  return `${storeId}:${deviceId}`;
}

function sumOfMissing(findings: readonly SyncGap[]): number {
  return findings.reduce((sum, { missingCount }) => sum + missingCount, 0);
}
