import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import type { ElectionResult } from '../../sdk/device-links/election';
import type { Sender } from '../../sdk/device-links/wire/paced-queue';
import { HANDSHAKE_BYTES } from '../../sdk/device-links/wire/receive-limits';
import { observable } from '../../sdk/events/observable';
import { identityRotatedAwayEvent } from '../../sdk/key-resolution/rotated-away';
import { TrustLevel } from '../../sdk/system/levels';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { deepEqual } from '../../sdk/util/deep-equal';
import { secondDeviceId } from '../../sdk/util/ids';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { Listeners } from '../../sdk/util/listeners';
import { PeerDeviceConsts } from '../../sdk/util/peer-device-consts';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { CarriedMessages } from './carried-messages';
import { ClockMismatches } from './clock-mismatches';
import { CloudServer } from './cloud-server';
import { DeviceLink, PING_TIMEOUT_MS } from './device-link';
import { chooseLinkToDrop } from './link-capacity';
import { MeshMetrics } from './mesh-metrics';
import { StoreDirectory } from './store-directory';
import { MAX_ADMISSIONS, TransportSetups } from './transport-setups';

/** The upkeep of one store. */
export interface PeerGroupDevice {
  compactDatabase(beforeTimestamp?: number): Promise<unknown>;
  resetChangeTracking(): Promise<unknown>;
  deleteTable(tableName: string): Promise<unknown>;
}

export interface ConnectionManagerOptions {
  userContext: UserContext;
  localDevice: Device;
  getPeerGroupDevice(dataContext: DataContext): PeerGroupDevice;
  maxConnections?: number;
}

const HAS_CONNECTION_CALL = 'hasConnection';

export const PING_INTERVAL_MS = 30_000;
export const STRANGER_GRACE_MS = 60_000;
/** How long a user is refused whose device has sent what could only be meant to hold us up. */
const SHUT_OUT_MS = 5 * 60_000;
const MAX_SHUT_OUT = 1000;
const MAX_GUEST_SOURCES = 1000;
/** How many shares of the time handshakes have. With one, members who dial again and again would hold up all others. */
const HANDSHAKE_WEIGHT = 8;

type LinkListener = (link: DeviceLink) => void;

/** Keeps one live, verified link to each connected device, and knows which stores it shares. */
export class ConnectionManager {
  readonly MAX_CONNECTIONS: number;
  readonly userContext: UserContext;
  readonly localDevice: Device;
  readonly getPeerGroupDevice: (dataContext: DataContext) => PeerGroupDevice;
  readonly directory: StoreDirectory;
  readonly cloudServer: CloudServer;
  readonly carriedMessages: CarriedMessages;
  readonly transportSetups = new TransportSetups();
  /** The connections of other people's devices that are neither a link nor refused yet. */
  readonly admissions = new TransportSetups(MAX_ADMISSIONS);
  readonly meshMetrics = new MeshMetrics();
  readonly clockMismatches = new ClockMismatches();
  readonly onDisposed = observable(false);
  /** The partners of all stores together. They are the last to go when no slot is free. */
  election: ElectionResult = { preferredDeviceIds: [], preferredByDeviceIds: [] };

  readonly #linksByDeviceId = new Map<string, DeviceLink>();
  readonly #timersByLink = new Map<DeviceLink, NodeJS.Timeout[]>();
  readonly #releasesByConnection = new Map<Connection, () => void>();
  readonly #sourcesByConnection = new WeakMap<Connection, string>();
  /** The links that have ended. Work that they caused may go on, and still takes its time from their device's share. */
  readonly #endedLinksByConnection = new WeakMap<Connection, DeviceLink>();
  /** One admission or look-up at a time for each device. By id and key: who only claims an id holds up nobody. */
  readonly #workByDevice = new KeyedQueue();
  /** Until when a user is refused, by their key: anybody can make up device ids. */
  readonly #shutOutUntilByKey = new BoundedMap<string, number>(MAX_SHUT_OUT);
  readonly #metAtByGuestSource = new BoundedMap<string, number>(MAX_GUEST_SOURCES);
  readonly #opened = new Listeners<[DeviceLink]>('Error handling an opened link:');
  readonly #closed = new Listeners<[DeviceLink]>('Error handling a closed link:');
  readonly #sharingChanged = new Listeners<[DeviceLink]>(
    'Error handling a change of shared stores:',
  );
  readonly #resumed = new Listeners('Error handling a resume check:');

  constructor(options: ConnectionManagerOptions) {
    this.MAX_CONNECTIONS = options.maxConnections ?? PeerDeviceConsts.MAX_CONNECTIONS;
    this.userContext = options.userContext;
    this.localDevice = options.localDevice;
    this.getPeerGroupDevice = options.getPeerGroupDevice;
    this.directory = new StoreDirectory(this.userContext, this.localDevice);
    this.directory.onChanged(() => {
      for (const link of this.getLinks()) void this.#refreshSharing(link);
    });
    const service = { deviceId: 'cloud-service', deviceName: 'the cloud service' };
    this.cloudServer = new CloudServer(this.localDevice, () => this.clockMismatches.note(service));
    this.cloudServer.onConnected(() => this.clockMismatches.forget(service.deviceId));
    this.carriedMessages = new CarriedMessages(this);
    // Dialled again, a device with the replaced key is judged by what is known now.
    const keyReplaced = identityRotatedAwayEvent.event.subscribe(({ oldPublicKey }) =>
      this.#dropAllOf(oldPublicKey),
    );
    this.onDisposed.subscribe(() => keyReplaced.unsubscribe());
  }

  /** Register the link's handlers in the listener itself: the device's calls wait until then. */
  onLinkOpened(listener: LinkListener): () => void {
    return this.#opened.add(listener);
  }

  /** Calls the listener once for every opened link that closes, before the link that replaces it is announced. */
  onLinkClosed(listener: LinkListener): () => void {
    return this.#closed.add(listener);
  }

  onSharingChanged(listener: LinkListener): () => void {
    return this.#sharingChanged.add(listener);
  }

  onResume(listener: () => void): () => void {
    return this.#resumed.add(listener);
  }

  getLink(deviceId: string): DeviceLink | undefined {
    return this.#linksByDeviceId.get(deviceId);
  }

  /** The link to the device that has signed for this id in the store. Others can show the same id. */
  async findLinkIn(storeId: string | undefined, deviceId: string): Promise<DeviceLink | undefined> {
    const owner = await this.directory.findOwnerIn(storeId, deviceId);
    return owner ? this.getLinkTo({ deviceId, ...owner }) : this.getLink(deviceId);
  }

  /** The link to this device, told by its owner's key as well: others can show the same id. */
  getLinkTo(device: Pick<DeviceInfo, 'deviceId' | 'userId' | 'publicKey'>): DeviceLink | undefined {
    const links = this.getLinks().filter((link) => link.isTo(device));
    return links.find((link) => link.isOwnedAs(device)) ?? links[0];
  }

  getLinks(storeId?: string): DeviceLink[] {
    const links = [...this.#linksByDeviceId.values()];
    return storeId ? links.filter((link) => link.sharedStoreIds.includes(storeId)) : links;
  }

  getDeviceConnection(deviceId: string): Connection | undefined {
    return this.getLink(deviceId)?.connection;
  }

  getAllConnections(): Connection[] {
    return this.getLinks().map((link) => link.connection);
  }

  getNetworkInfo() {
    const links = this.getLinks();
    return {
      deviceId: this.localDevice.deviceId,
      connections: links.map(({ deviceId, latencyMs, errorRate }) => {
        return { deviceId, latencyMs, errorRate };
      }),
      connectionSlotsAvailable: this.MAX_CONNECTIONS - links.length,
    };
  }

  /** Call it before the handshake: the other end may start calling at once. `source` is whose connection it is. */
  expectConnection(connection: Connection, source = connection.connectionId): void {
    this.#sourcesByConnection.set(connection, source);
    this.#releasesByConnection.set(connection, connection.socket.holdUnknownCalls());
    connection.socket.onClose(() => this.#releasesByConnection.delete(connection));
    connection.on(HAS_CONNECTION_CALL, (id) =>
      [...this.#releasesByConnection.keys()].some(({ connectionId }) => connectionId === id),
    );
    connection.onClocksApart = (device) => {
      this.#noteClocksApart(device).catch((error) =>
        console.error('Could not note a wrong clock:', error),
      );
    };
    // Anybody can finish a handshake, so that alone lifts no limit.
    connection.socket.limitPayloadsBy(() => {
      if (!connection.verified) return 'stranger';
      if (connection.remoteDeviceInfo.publicKey === this.localDevice.publicKey) return 'self';
      if (connection.trustLevel >= TrustLevel.Trusted) return 'member';
      const link = this.#linkOf(connection);
      if (link?.isMember) return 'member';
      return link?.isInvited ? 'guest' : 'stranger';
    });
    connection.socket.shareTimeBy(() => this.#senderOf(connection, source));
  }

  /** Takes a verified connection, or closes it. Answers the link that its device has now. */
  async addConnection(connection: Connection): Promise<DeviceLink | undefined> {
    const link = new DeviceLink(connection, this.#sourcesByConnection.get(connection));
    connection.onEnded(() => {
      if (connection.socket.wasOverloaded) this.#shutOut(link.device);
      this.#endedLinksByConnection.set(connection, link);
      this.#forget(link);
      connection.closeLocal();
    });
    try {
      await this.#workByDevice.run(ownedIdOf(link), () => this.#admit(link));
    } catch (error) {
      void link.close('failed');
      throw error;
    }
    return this.getLinkTo(link.device);
  }

  async removeConnection(connection: Connection): Promise<void> {
    const link = this.getLinks().find((candidate) => candidate.connection === connection);
    if (link) await this.#drop(link, 'removed');
  }

  async disconnectDevice(deviceId: string): Promise<void> {
    const link = this.getLink(deviceId);
    if (link) await this.#drop(link, 'disconnected');
  }

  /** What the device says it lets us read. Until it has, whatever it may read counts as shared. */
  setPeerStores(link: DeviceLink, storeIds: readonly string[]): void {
    this.#changeSharing(link, () => {
      link.peerStoreIds = storeIds;
    });
  }

  /** Probes all links. Call it after sleep, which stops the ping timers and kills links without a word. */
  requestResumeCheck(): void {
    for (const link of this.getLinks()) void link.probe();
    this.cloudServer.check();
    this.#resumed.notify();
  }

  async dispose(): Promise<void> {
    if (this.onDisposed()) return;
    const closings = this.getLinks().map((link) => this.#drop(link, 'disposed'));
    this.directory.dispose();
    this.cloudServer.dispose();
    this.transportSetups.dispose();
    this.admissions.dispose();
    this.onDisposed(true);
    await Promise.all(closings);
  }

  /** Notes for the user that a device's clock and ours differ. Not a stranger's: its name could say anything. */
  async #noteClocksApart(device: DeviceInfo): Promise<void> {
    const isKnown =
      (await this.directory.storeIdsReadableBy(device)).length > 0 ||
      (await this.directory.isContactOrInvited(device)); // such as whoever is to let us into a group
    if (isKnown && !this.getLink(device.deviceId)) this.clockMismatches.note(device);
  }

  /** The link to the device at the other end, maybe an earlier one: the new may wait a ping to take its place. */
  #linkOf({ verified, remoteDeviceInfo }: Connection): DeviceLink | undefined {
    const link = verified ? this.getLinkTo(remoteDeviceInfo) : undefined; // else only a claim
    return link?.isOwnedAs(remoteDeviceInfo) ? link : undefined;
  }

  #senderOf(connection: Connection, source: string): Sender {
    const link = this.#endedLinksByConnection.get(connection) ?? this.#linkOf(connection);
    if (link?.isMember) return { id: link.device.publicKey };
    // Handshakes have a share of their own: it may be the user's other device that is calling.
    const { verified, socket } = connection;
    const isHandshake = !verified && (socket.stats?.bytesReceived ?? 0) <= HANDSHAKE_BYTES;
    if (isHandshake) return { id: 'handshakes', address: source, weight: HANDSHAKE_WEIGHT };
    return { id: 'strangers', address: source };
  }

  async #admit(link: DeviceLink): Promise<void> {
    if (!link.isOpen) return link.close('refused');
    const earlier = this.getLinkTo(link.device);
    if (earlier?.connection === link.connection) return;
    if (link.deviceId === this.localDevice.deviceId) return link.close('refused');
    const shutOutUntil = this.#shutOutUntilByKey.get(link.device.publicKey) ?? 0;
    if (shutOutUntil > performance.now()) return link.close('refused');
    if (earlier?.isOwnedAs(link.device)) {
      await closeIfForgotten(earlier, link);
      if (earlier.isOpen && earlier.isBetterThan(link) && (await earlier.probe())) {
        return link.close('duplicate');
      }
    }

    Object.assign(link, await this.#readSharing(link));
    link.deviceId = await this.#idFor(link);
    if (!link.isOpen || this.onDisposed()) return link.close('disposed');
    const formers = this.getLinks().filter(
      ({ deviceId, device }) =>
        deviceId === link.deviceId ||
        (device.deviceId === link.device.deviceId && link.isOwnedAs(device)),
    );
    for (const former of formers) void this.#drop(former, 'duplicate');
    if (this.#linksByDeviceId.size >= this.MAX_CONNECTIONS) {
      const dropped = chooseLinkToDrop(this.getLinks(), link, this.election);
      if (dropped === link) return link.close('full');
      void this.#drop(dropped, 'full');
    }
    this.#open(link);
  }

  /**
   * The id by which the device goes here: the one that it shows, or a second one if that belongs to another device.
   * So nobody can take a device's place by showing its id first.
   */
  async #idFor(link: DeviceLink): Promise<string> {
    const { device } = link;
    const owner = await this.directory.findDevice(device.deviceId);
    const rival = this.getLink(device.deviceId);
    const isFree = owner ? link.isTo(owner) : !rival || rival.isOwnedAs(device);
    return isFree ? device.deviceId : secondDeviceId(device);
  }

  #open(link: DeviceLink): void {
    this.#linksByDeviceId.set(link.deviceId, link);
    if (!link.isMember) {
      link.sourceMetAt = this.#metAtByGuestSource.getOrMake(link.source, () => link.openedAt);
    }
    this.clockMismatches.forget(link.deviceId);
    const ping = () => {
      if (!link.isStranger) void link.probe();
    };
    let hadBusiness = false;
    const closeIfIdle = () => {
      const hasBusiness = link.sharedStoreIds.length > 0 || link.isInvited;
      if (!hasBusiness && !hadBusiness) void this.#drop(link, 'stranger');
      hadBusiness = hasBusiness;
    };
    this.#timersByLink.set(link, [
      unrefTimer(setInterval(ping, PING_INTERVAL_MS)),
      unrefTimer(setInterval(closeIfIdle, STRANGER_GRACE_MS)),
    ]);
    this.#opened.notify(link);
    this.#releasesByConnection.get(link.connection)?.();
    ping();
    void this.#refreshSharing(link); // the stores may have changed while it was being admitted
  }

  async #readSharing({ device }: DeviceLink) {
    const [readableStoreIds, isInvited] = await Promise.all([
      this.directory.storeIdsReadableBy(device),
      this.directory.hasPendingInvite(device),
    ]);
    return { readableStoreIds, isInvited };
  }

  async #refreshSharing(link: DeviceLink): Promise<void> {
    try {
      await this.#workByDevice.run(ownedIdOf(link), async () => {
        if (!link.isOpen) return;
        const sharing = await this.#readSharing(link);
        this.#changeSharing(link, () => Object.assign(link, sharing));
      });
    } catch (error) {
      if (link.isOpen) console.error(`Could not read what is shared with ${link.deviceId}:`, error);
    }
  }

  #changeSharing(link: DeviceLink, change: () => void): void {
    const sharing = () => [link.readableStoreIds, link.sharedStoreIds, link.isInvited];
    const before = sharing();
    change();
    if (link.isOpen && !deepEqual(before, sharing())) this.#sharingChanged.notify(link);
  }

  #shutOut({ publicKey, deviceId }: DeviceInfo): void {
    console.warn(`Device ${deviceId} sent more than we can take, and is shut out for five minutes`);
    this.#shutOutUntilByKey.set(publicKey, performance.now() + SHUT_OUT_MS);
    this.#dropAllOf(publicKey);
  }

  #dropAllOf(publicKey: string): void {
    for (const link of this.getLinks()) {
      if (link.device.publicKey === publicKey) void this.#drop(link, 'refused');
    }
  }

  #drop(link: DeviceLink, reason: string): Promise<void> {
    link.connection.closeIntent ??= reason;
    this.#forget(link);
    return link.close(reason);
  }

  #forget(link: DeviceLink): void {
    if (this.getLink(link.deviceId) !== link) return;
    this.#linksByDeviceId.delete(link.deviceId);
    for (const timer of this.#timersByLink.get(link) ?? []) clearInterval(timer);
    this.#timersByLink.delete(link);
    this.#closed.notify(link);
  }
}

function ownedIdOf({ device }: DeviceLink): string {
  return `${device.deviceId} ${device.publicKey}`;
}

/** Closes a link that looks fine from here, if its device knows it no more since it lost power or its network. */
async function closeIfForgotten({ connection }: DeviceLink, newer: DeviceLink): Promise<void> {
  const asked = newer.connection.emit(HAS_CONNECTION_CALL, connection.connectionId);
  const isKnown = await withTimeout(asked, PING_TIMEOUT_MS, 'No answer').catch(() => true);
  if (isKnown === false) connection.closeLocal();
}
