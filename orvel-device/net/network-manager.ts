import { learnPresentKeyInTurn } from '../../sdk/key-resolution/present-key';
import { OWN_DEVICES_CALL } from '../../sdk/services/calls';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { Backoff, STABLE_LINK_MS } from './backoff';
import type { CloudConnection } from './cloud-connection';
import type { ConnectionManager } from './connection-manager';
import { type DeviceState, planConnections } from './connection-plan';
import type { DeviceLink } from './device-link';
import { countUsedSlots } from './link-capacity';
import type { ProtocolManager } from './protocol-manager';
import { publishReachability, type Reach, reachOf } from './reachability';
import { deviceKeyOf, type KnownDevice, type StoreDevices } from './store-directory';

export interface SchedulerState {
  /** The stores that wait for a free slot. */
  limitedStoreIds: readonly string[];
}

interface DialHistory {
  readonly backoff: Backoff;
  readonly target: Pick<KnownDevice, 'addresses' | 'publicKey'>;
}

// How often addresses and stores are looked at: nothing tells a process that its addresses have changed.
const REVIEW_INTERVAL_MS = 5000;
const UPKEEP_INTERVAL_MS = 60_000;
const CONNECT_TIMEOUT_MS = 15_000;
/** The change of the system time after which everybody is dialled anew. Ordinary corrections are smaller. */
const CLOCK_CHANGE_MS = 60_000;

/** Keeps every store in touch: decides whom to dial and when, and publishes how to dial us. */
export class NetworkManager {
  /** The ways of reaching other devices, in the order in which they are tried. */
  readonly protocolManagers: ProtocolManager[] = [];

  readonly #connections: ConnectionManager;
  /** Like the dials by `deviceKeyOf`. */
  readonly #historiesByDevice = new Map<string, DialHistory>();
  readonly #dialsByDevice = new Map<string, Promise<void>>();
  readonly #publishedStoreIds = new Set<string>();
  readonly #stops: (() => void)[] = [];
  #reach: Reach | undefined;
  #limitedStoreIds: readonly string[] = [];
  #reviews: Promise<void> = Promise.resolve();
  #isReviewQueued = false;
  #reviewTimer: NodeJS.Timeout | undefined;
  #isRunning = false;
  #clockOffsetMs = clockOffsetMs();

  constructor(connectionManager: ConnectionManager) {
    this.#connections = connectionManager;
  }

  /** Call it once the protocol managers are in place. It stops with the connection manager. */
  start(): void {
    const connections = this.#connections;
    if (this.#isRunning || connections.onDisposed()) return;
    this.#isRunning = true;
    const upkeep = unrefTimer(setInterval(() => this.#keepUp(), UPKEEP_INTERVAL_MS));
    connections.onDisposed.subscribe(() => this.dispose());
    this.#stops.push(
      () => clearInterval(upkeep),
      connections.directory.onChanged(() => void this.review()),
      connections.onSharingChanged(() => void this.review()),
      connections.onLinkOpened((link) => this.#noteOpened(link)),
      connections.onLinkClosed((link) => this.#noteClosed(link)),
      connections.onResume(() => this.#tryEveryoneAgain()),
      connections.cloudServer.onConnected((cloud) => {
        this.#tryEveryoneAgain();
        // A link that is lost meanwhile is followed by another, which asks again.
        this.#meetOwnDevices(cloud).catch(() => {});
      }),
    );
    void this.review();
  }

  getSchedulerState(): SchedulerState {
    return { limitedStoreIds: this.#limitedStoreIds };
  }

  /** Dials now, and answers within 15 seconds whether that worked. Others can show the same id: name the user too. */
  async connectToDevice(deviceId: string, userId?: string): Promise<boolean> {
    const connections = this.#connections;
    if (!userId && connections.getLink(deviceId)) return true;
    const device = await connections.directory.findDevice(deviceId, userId);
    if (!device) return false;
    const isConnected = () => connections.getLinkTo(device) !== undefined;
    if (!isConnected()) await this.#dialOnRequest(device);
    return isConnected();
  }

  /** Dials devices of a store that we could do without so far, as slots allow. Each dial ends within 15 seconds. */
  async dialSharers(storeId: string): Promise<Promise<void>[]> {
    const stores = await this.#connections.directory.listStores();
    const devices = stores.find((store) => store.storeId === storeId)?.devices ?? [];
    const inPhase = (phase: DeviceState['phase']) =>
      devices.filter((device) => this.#stateOf(device).phase === phase);
    const due = inPhase('due').slice(0, Math.max(0, this.#freeSlots()));
    return [...inPhase('dialling'), ...due].map((device) => this.#dialOnRequest(device));
  }

  /** Looks for devices on the own networks now, not at the next regular scan. */
  async scanNeighbours(): Promise<void> {
    await Promise.all(this.#availableManagers().map((manager) => manager.scanNeighbours?.()));
  }

  /** Looks at addresses and stores again, and dials whoever is missing. Never fails. */
  review(): Promise<void> {
    if (this.#isReviewQueued) return this.#reviews;
    this.#isReviewQueued = true;
    this.#reviews = this.#reviews.then(async () => {
      this.#isReviewQueued = false;
      try {
        this.#followClock();
        if (this.#isRunning) await this.#publish();
        if (this.#isRunning) this.#dialWanted(await this.#connections.directory.listStores());
      } catch (error) {
        if (this.#isRunning) console.error('Could not review the connections:', error);
      }
      this.#scheduleReview();
    });
    return this.#reviews;
  }

  dispose(): void {
    this.#isRunning = false;
    clearTimeout(this.#reviewTimer);
    for (const stop of this.#stops.splice(0)) stop();
  }

  /** Others refuse a device whose clock is wrong. Once it has been set, they are dialled at once. */
  #followClock(): void {
    const offsetMs = clockOffsetMs();
    const change = Math.abs(offsetMs - this.#clockOffsetMs);
    this.#clockOffsetMs = offsetMs;
    if (change > CLOCK_CHANGE_MS) this.#forgetFailures();
  }

  async #publish(): Promise<void> {
    const { directory, localDevice } = this.#connections;
    const reach = reachOf(this.#availableManagers());
    const hasMoved = !deepEqual(reach, this.#reach);
    // A link from the old address is dead without a word, and would keep its device undialled.
    if (hasMoved && this.#reach) {
      for (const link of this.#connections.getLinks()) void link.probe();
      this.#connections.cloudServer.check();
    }
    if (hasMoved) {
      this.#reach = reach;
      this.#publishedStoreIds.clear();
      this.#forgetFailures();
    }
    // With an address still missing, only a first claim is written, or every start would write the row twice.
    const isProvisional = this.protocolManagers.some((manager) => manager.isStarting);
    for (const store of directory.dataContexts()) {
      if (!this.#isRunning || this.#publishedStoreIds.has(store.dataContextId)) continue;
      if (!isProvisional) this.#publishedStoreIds.add(store.dataContextId);
      await publishReachability(store, localDevice, reach, { isProvisional }).catch((error) => {
        console.error(
          `Could not publish this device's addresses in ${store.dataContextId}:`,
          error,
        );
      });
    }
  }

  #dialWanted(stores: readonly StoreDevices[]): void {
    const connections = this.#connections;
    this.#noteTargets(stores.flatMap((store) => store.devices));
    const { toDial, limitedStoreIds } = planConnections({
      localDevice: connections.localDevice,
      stores,
      freeSlots: this.#freeSlots(),
      stateOf: (device) => this.#stateOf(device),
      sharersOf: (storeId) =>
        connections.getLinks(storeId).map(({ device }) => deviceKeyOf(device)),
    });
    this.#limitedStoreIds = limitedStoreIds;
    for (const device of toDial) void this.#dial(device, 'coverage', this.#availableManagers());
  }

  #freeSlots(): number {
    const usedSlots = countUsedSlots(this.#connections.getLinks());
    return this.#connections.MAX_CONNECTIONS - usedSlots - this.#dialsByDevice.size;
  }

  /** Begins anew with each device that has moved or changed its key, and forgets unlisted ones. */
  #noteTargets(devices: readonly KnownDevice[]): void {
    const listed = new Set(devices.map(deviceKeyOf));
    for (const key of this.#historiesByDevice.keys()) {
      if (!listed.has(key)) this.#historiesByDevice.delete(key);
    }
    for (const device of devices) {
      const { addresses, publicKey } = device;
      const target = { addresses, publicKey };
      const key = deviceKeyOf(device);
      if (deepEqual(this.#historiesByDevice.get(key)?.target, target)) continue;
      this.#historiesByDevice.set(key, { backoff: new Backoff(), target });
    }
  }

  #stateOf(device: KnownDevice): DeviceState {
    const { failures = 0, remainingMs = 0 } = this.#backoffOf(device) ?? {};
    if (this.#connections.getLinkTo(device)) return { phase: 'connected', failures };
    if (this.#dialsByDevice.has(deviceKeyOf(device))) return { phase: 'dialling', failures };
    return { phase: remainingMs > 0 ? 'waiting' : 'due', failures };
  }

  /** Dials the user's devices that the service knows and no store lists: after a sign-in by key, that is each of them. */
  async #meetOwnDevices(cloud: CloudConnection): Promise<void> {
    const { localDevice, directory } = this.#connections;
    const { userId, publicKey } = localDevice;
    for (const deviceId of await cloud.call(OWN_DEVICES_CALL, undefined)) {
      if (await directory.findDevice(deviceId, userId)) continue; // known by now, perhaps from the device before it
      await this.#dialOnRequest({ deviceId, userId, publicKey, storeIds: [], addresses: [] });
    }
  }

  async #dialOnRequest(device: KnownDevice): Promise<void> {
    const dial = this.#dial(device, 'requested', this.#availableManagers());
    await withTimeout(dial, CONNECT_TIMEOUT_MS, 'Still dialling').catch(() => {});
  }

  #dial(device: KnownDevice, reason: string, managers: ProtocolManager[]): Promise<void> {
    const key = deviceKeyOf(device);
    const running = this.#dialsByDevice.get(key);
    if (running !== undefined) return running;
    const backoff = this.#backoffOf(device);
    const dial = this.#tryProtocols(device, reason, managers).then(() => {
      this.#dialsByDevice.delete(key);
      if (!this.#connections.getLinkTo(device) && !this.#connections.onDisposed()) {
        backoff?.fail();
        // The dial does not wait for this look-up. A key that is news brings on a fresh try.
        void learnPresentKeyInTurn(this.#connections.userContext.userDataContext, device.userId);
      }
      void this.review();
    });
    this.#dialsByDevice.set(key, dial);
    return dial;
  }

  async #tryProtocols(device: KnownDevice, reason: string, managers: ProtocolManager[]) {
    const linkBefore = this.#connections.getLinkTo(device);
    for (const manager of managers) {
      if (this.#connections.onDisposed()) return;
      try {
        await manager.connect(device, reason);
      } catch (error) {
        console.warn(
          `Dialling ${device.deviceId} by ${manager.protocolName} failed: ${cutOutsideText(errorMessage(error))}`,
        );
      }
      const link = this.#connections.getLinkTo(device);
      if (link && link !== linkBefore) return;
    }
  }

  #noteOpened(link: DeviceLink): void {
    if (!link.isDialledByUs) this.#backoffOf(link.device)?.reset();
    void this.review();
  }

  #noteClosed(link: DeviceLink): void {
    const backoff = this.#backoffOf(link.device);
    const wasStable = Date.now() - link.openedAt >= STABLE_LINK_MS;
    if (wasStable && link.sharedStoreIds.length > 0) backoff?.reset();
    backoff?.fail();
    // The link to the service, by which the device may have to be reached, has then often died too.
    if (link.connection.closeIntent === 'unresponsive') this.#connections.cloudServer.check();
    void this.review();
  }

  #keepUp(): void {
    this.#publishedStoreIds.clear(); // a store may have refused the row, or lost it since
    for (const link of this.#connections.getLinks()) {
      if (link.isStranger || link.hasPathAsGoodAs('wt')) continue;
      const better = link.hasPathAsGoodAs('wrtc') ? ['ws'] : ['ws', 'wrtc'];
      const managers = this.#availableManagers().filter(({ protocolName }) =>
        better.includes(protocolName),
      );
      this.#connections.directory
        .findDevice(link.device.deviceId, link.device.userId)
        .then((device) => device && this.#dial(device, 'upgrade', managers))
        .catch((error) =>
          console.error(`Could not look for a direct way to ${link.deviceId}:`, error),
        );
    }
  }

  #scheduleReview(): void {
    clearTimeout(this.#reviewTimer);
    if (!this.#isRunning) return;
    const waits = [...this.#historiesByDevice.values()].map(({ backoff }) => backoff.remainingMs);
    const delayMs = Math.min(REVIEW_INTERVAL_MS, ...waits.filter((ms) => ms > 0));
    this.#reviewTimer = unrefTimer(setTimeout(() => void this.review(), Math.ceil(delayMs)));
  }

  #tryEveryoneAgain(): void {
    this.#forgetFailures();
    void this.review();
  }

  #forgetFailures(): void {
    this.#historiesByDevice.clear();
  }

  #backoffOf(device: Pick<KnownDevice, 'deviceId' | 'userId'>): Backoff | undefined {
    return this.#historiesByDevice.get(deviceKeyOf(device))?.backoff;
  }

  #availableManagers(): ProtocolManager[] {
    return this.protocolManagers.filter((manager) => manager.isAvailable !== false);
  }
}

/** How far the system time is ahead of the clock that nobody sets. */
function clockOffsetMs(): number {
  return Date.now() - performance.now();
}
