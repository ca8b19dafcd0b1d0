import {
  type ElectionResult,
  electDevices,
  type NetworkInfo,
} from '../../sdk/device-links/election';
import { PeerDeviceConsts } from '../../sdk/util/peer-device-consts';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { NETWORK_INFO_CALL, type NetworkReport, networkReportSchema } from './network-report';
import type { ServedLink } from './served-link';

/** A connected device, as the elections see it. */
export type Neighbour = Pick<
  ServedLink,
  'deviceId' | 'latencyMs' | 'errorRate' | 'sharedStoreIds' | 'mayRead' | 'passesOnNews' | 'call'
>;

export interface ElectionOptions {
  deviceId: string;
  getFreeSlots(): number;
  /** The computer's load, for a neighbour that may know it. */
  getLoadFor?(neighbour: Neighbour): NetworkReport['load'];
  /** Given the partners of all stores together. */
  onElected(result: ElectionResult): void;
  /** Called once every neighbour is a partner again and has been told so. */
  onReopened(): void;
}

const REPORT_TIMEOUT_MS = 10_000;
const SHOWN_REPORT_TIMEOUT_MS = 2000;

/** Chooses, for each store, the neighbours that hear of a change at once. In doubt, a neighbour does. */
export class StoreElections {
  readonly #options: ElectionOptions;
  /** The neighbours that share a store, and which stores those were when we last looked. */
  #sharingByNeighbour = new Map<Neighbour, string>();
  /** What each neighbour last told us, by store id. */
  readonly #infosByNeighbour = new WeakMap<Neighbour, Map<string, NetworkInfo>>();
  #passedOverByStoreId = new Map<string, Set<string>>();
  #timers: NodeJS.Timeout[] = [];

  constructor(options: ElectionOptions) {
    this.#options = options;
  }

  isPartner(storeId: string, deviceId: string): boolean {
    if (this.#prefers(storeId, deviceId)) return true;
    const neighbour = this.#neighbours().find((one) => one.deviceId === deviceId);
    const info = neighbour && this.#infoOf(neighbour, storeId);
    return info?.preferredDeviceIds.includes(this.#options.deviceId) ?? true;
  }

  /** Given all connected devices whenever one may have come, gone or changed what it shares. */
  follow(connected: readonly Neighbour[]): void {
    const before = this.#sharingByNeighbour;
    const sharers = connected.filter(({ sharedStoreIds }) => sharedStoreIds.length > 0);
    const now = new Map(sharers.map((sharer) => [sharer, sharer.sharedStoreIds.join()]));
    this.#sharingByNeighbour = now;
    const isAsItWas = [...before].every(([neighbour, sharing]) => now.get(neighbour) === sharing);
    if (!isAsItWas) this.#reopen();
    if (!isAsItWas || now.size > before.size) this.#schedule();
  }

  /** Call it when roles may have changed. */
  reconsider(): void {
    this.#reopen();
    this.#schedule();
  }

  /** Both sides tell, so that a device learns at once that another has come to rely on it. */
  async answer(neighbour: Neighbour, report: unknown): Promise<NetworkReport> {
    await this.#takeReport(neighbour, report);
    return this.#reportFor(neighbour);
  }

  /** A fresh report to show to a person, who should not wait long for a silent device. */
  async askForReport(deviceId: string): Promise<NetworkReport | undefined> {
    const neighbour = this.#neighbours().find((one) => one.deviceId === deviceId);
    return (
      neighbour && this.#exchangeWith(neighbour, SHOWN_REPORT_TIMEOUT_MS).catch(() => undefined)
    );
  }

  async elect(): Promise<void> {
    await this.#exchangeReports();
    const storeIds = new Set(this.#neighbours().flatMap(({ sharedStoreIds }) => sharedStoreIds));
    this.#passedOverByStoreId = new Map();
    const results = [...storeIds].map((storeId) => this.#electFor(storeId));
    const all = (side: keyof ElectionResult) => [...new Set(results.flatMap((one) => one[side]))];
    this.#options.onElected({
      preferredDeviceIds: all('preferredDeviceIds'),
      preferredByDeviceIds: all('preferredByDeviceIds'),
    });
    await this.#exchangeReports();
  }

  dispose(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#sharingByNeighbour.clear();
  }

  #electFor(storeId: string): ElectionResult {
    const myConnections = this.#sharersOf(storeId);
    const allNetworkInfo = myConnections.flatMap((sharer) => this.#infoOf(sharer, storeId) ?? []);
    const { deviceId } = this.#options;
    const result = electDevices({ deviceId, myConnections, allNetworkInfo });
    const others = allNetworkInfo.map((info) => info.deviceId);
    const passedOver = others.filter((id) => !result.preferredDeviceIds.includes(id));
    if (passedOver.length > 0) this.#passedOverByStoreId.set(storeId, new Set(passedOver));
    return result;
  }

  /** Makes every neighbour a partner again: those that were passed over may now be the only way to the rest. */
  #reopen(): void {
    if (this.#passedOverByStoreId.size === 0) return;
    this.#passedOverByStoreId.clear();
    void this.#exchangeReports().then(() => this.#options.onReopened());
  }

  #schedule(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers = PeerDeviceConsts.ELECTION_SETTLE_DELAYS_MS.map((delayMs) =>
      unrefTimer(setTimeout(() => void this.elect(), delayMs)),
    );
  }

  async #exchangeReports(): Promise<void> {
    const exchanges = this.#neighbours().map(async (neighbour) => {
      try {
        await this.#exchangeWith(neighbour, REPORT_TIMEOUT_MS);
      } catch {
        this.#infosByNeighbour.delete(neighbour); // a neighbour without a report counts as a partner
      }
    });
    await Promise.all(exchanges);
  }

  async #exchangeWith(neighbour: Neighbour, timeoutMs: number): Promise<NetworkReport> {
    const answer = neighbour.call(NETWORK_INFO_CALL, await this.#reportFor(neighbour));
    return this.#takeReport(neighbour, await withTimeout(answer, timeoutMs, 'No report'));
  }

  async #reportFor(neighbour: Neighbour): Promise<NetworkReport> {
    const readable: string[] = [];
    for (const storeId of neighbour.sharedStoreIds) {
      if (await neighbour.mayRead(storeId)) readable.push(storeId);
    }
    const stores = readable.map((store) => {
      const connectedDeviceIds = this.#sharersOf(store).map(({ deviceId }) => deviceId);
      const preferredDeviceIds = connectedDeviceIds.filter((id) => this.#prefers(store, id));
      return { store, connectedDeviceIds, preferredDeviceIds };
    });
    const load = this.#options.getLoadFor?.(neighbour);
    return {
      connectionSlotsAvailable: this.#options.getFreeSlots(),
      ...(load && { load }),
      stores,
    };
  }

  /** Answers the part that counts: one entry for each shared store, however many were sent. */
  async #takeReport(neighbour: Neighbour, unparsed: unknown): Promise<NetworkReport> {
    const report = networkReportSchema.safeParse(unparsed).data;
    if (!report) throw new Error(`Malformed ${NETWORK_INFO_CALL} report`);
    const entriesByStoreId = new Map(report.stores.map((entry) => [entry.store, entry]));
    const stores = neighbour.sharedStoreIds.flatMap((id) => entriesByStoreId.get(id) ?? []);
    const infosByStoreId = new Map<string, NetworkInfo>();
    for (const { store, connectedDeviceIds, preferredDeviceIds } of stores) {
      const reachedDeviceIds = (await neighbour.passesOnNews(store)) ? connectedDeviceIds : [];
      infosByStoreId.set(store, {
        deviceId: neighbour.deviceId,
        connections: reachedDeviceIds.map((deviceId) => ({ deviceId })),
        preferredDeviceIds,
        connectionSlotsAvailable: report.connectionSlotsAvailable,
      });
    }
    this.#infosByNeighbour.set(neighbour, infosByStoreId);
    return { ...report, stores };
  }

  #prefers(storeId: string, deviceId: string): boolean {
    return !this.#passedOverByStoreId.get(storeId)?.has(deviceId);
  }

  #infoOf(neighbour: Neighbour, storeId: string): NetworkInfo | undefined {
    return this.#infosByNeighbour.get(neighbour)?.get(storeId);
  }

  #sharersOf(storeId: string): Neighbour[] {
    return this.#neighbours().filter(({ sharedStoreIds }) => sharedStoreIds.includes(storeId));
  }

  #neighbours(): Neighbour[] {
    return [...this.#sharingByNeighbour.keys()];
  }
}
