import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Connection } from '../../sdk/device-links/connection';
import type { TransportType } from '../../sdk/device-links/transport';
import { Refusal } from '../../sdk/util/errors';
import { CONNECTION_CLOSED_MESSAGE } from '../../sdk/util/peer-device-consts';
import { nextTurn, withTimeout } from '../../sdk/util/timers';

export const PING_TIMEOUT_MS = 10_000;
/** Best first. A relay's socket has no transport type of its own. */
const PATHS: readonly TransportType[] = ['ws', 'wt', 'wrtc', 'unknown'];
const NEWEST_SAMPLE_WEIGHT = 0.2;
/** The unsent bytes from which on it counts as a sign of life that some were taken. Even a dead link takes a few. */
const LARGE_BACKLOG_BYTES = 64 * 1024;
/** More than our pings, which pass the backlog, and which the system takes for a dead link too. */
const SIGN_OF_LIFE_BYTES = 1024;

/** The transport side of a connected device: one verified connection, with its path, latency and pings. */
export class DeviceLink {
  readonly connection: Connection;
  /** The device at the other end, as the handshake proved it. */
  readonly device: DeviceInfo;
  /** The one that it shows, unless that is another's here: see `secondDeviceId`. */
  deviceId: string;
  readonly openedAt = Date.now();
  /** What tells strangers apart, such as their address: each can make up any number of keys. */
  readonly source: string;
  /** When a guest first came from there: a crowd that always comes back has had its time to join. */
  sourceMetAt = this.openedAt;
  latencyMs = 0;
  /** The share of recent pings that got no answer in time. */
  errorRate = 0;
  /** The stores that this side lets the device read. */
  readableStoreIds: readonly string[] = [];
  /** The stores that the device lets us read, once it has said so. */
  peerStoreIds: readonly string[] | undefined;
  /** An invite between the two users is pending. */
  isInvited = false;
  /** Synchronisation has shared a store with it, and learns of a new member a moment before us. */
  hasSynchronised = false;
  #probe: Promise<boolean> | undefined;

  constructor(connection: Connection, source = connection.connectionId) {
    this.connection = connection;
    this.source = source;
    this.device = connection.remoteDeviceInfo;
    this.deviceId = this.device.deviceId;
  }

  get sharedStoreIds(): readonly string[] {
    return this.readableStoreIds.filter((id) => this.peerStoreIds?.includes(id) ?? true);
  }

  /** Whether the device has no business with us. A stranger is sent nothing. */
  get isStranger(): boolean {
    return this.readableStoreIds.length === 0 && !this.isInvited;
  }

  /** Whether the device may read one of our stores. An invite is not enough: it can name a user without their key. */
  get isMember(): boolean {
    return this.readableStoreIds.length > 0 || this.hasSynchronised;
  }

  /** Tells apart whose links these are: equal for all links of one person. */
  get person(): string {
    return this.isMember ? this.device.publicKey : this.source;
  }

  get isOpen(): boolean {
    const { verified, closed, closeIntent } = this.connection;
    return verified && !closed && !closeIntent && this.connection.socket.connected;
  }

  get path(): TransportType {
    return this.connection.socket.transportType;
  }

  get isDialledByUs(): boolean {
    return this.connection.localDeviceServerAddresses === undefined;
  }

  /** Whether the device is this user's, under this key. Its id does not tell: two devices can show the same one. */
  isOwnedAs({ userId, publicKey }: Pick<DeviceInfo, 'userId' | 'publicKey'>): boolean {
    return this.device.userId === userId && this.device.publicKey === publicKey;
  }

  /** Whether the link leads to this device. Its owner may have a key that our stores have yet to hear of. */
  isTo(device: Pick<DeviceInfo, 'deviceId' | 'userId' | 'publicKey'>): boolean {
    if (this.device.deviceId !== device.deviceId) return false;
    return this.isOwnedAs(device) || (this.device.userId === device.userId && !this.isStranger);
  }

  get isOwn(): boolean {
    return this.isOwnedAs(this.connection.localDevice);
  }

  hasPathAsGoodAs(path: TransportType): boolean {
    return PATHS.indexOf(this.path) <= PATHS.indexOf(path);
  }

  /** Chooses between two links to one device. Both ends judge by the same facts, and so keep the same one. */
  isBetterThan(other: DeviceLink): boolean {
    if (this.path !== other.path) return this.hasPathAsGoodAs(other.path);
    if (this.isDialledByUs === other.isDialledByUs) {
      return this.connection.connectionId < other.connection.connectionId;
    }
    return this.isDialledByUs === this.connection.localDevice.deviceId < this.deviceId;
  }

  /** Pings, closes the link when it is dead, and answers whether it lives. */
  probe(): Promise<boolean> {
    this.#probe ??= this.#ping().finally(() => {
      this.#probe = undefined;
    });
    return this.#probe;
  }

  /** Await it before each step of work that the device causes. It fails once the link has ended. */
  async turn(): Promise<void> {
    const { socket } = this.connection;
    await socket.turn();
    if (!socket.connected && !this.isOwn) throw new Refusal(CONNECTION_CLOSED_MESSAGE);
  }

  close(reason: string): Promise<void> {
    this.connection.closeIntent ??= reason;
    return this.connection.close();
  }

  async #ping(): Promise<boolean> {
    const { socket } = this.connection;
    const bytesReceived = () => socket.stats?.bytesReceived;
    const receivedBefore = bytesReceived();
    const takenBefore = socket.bytesTaken ?? 0;
    const hasBacklog = (socket.unsentBytes ?? 0) > LARGE_BACKLOG_BYTES;
    socket.measureLine?.();
    try {
      const roundTripMs = await withTimeout(this.connection.ping(), PING_TIMEOUT_MS, 'No answer');
      this.latencyMs = this.latencyMs ? blend(this.latencyMs, roundTripMs) : roundTripMs;
      this.errorRate = blend(this.errorRate, 0);
      return true;
    } catch {
      await nextTurn(); // after a standstill of this process, the timer comes before what has arrived meanwhile
      this.errorRate = blend(this.errorRate, 1);
      // On a slow line the answer can be stuck behind a file that is still arriving, and the ping
      // behind one that is still leaving.
      const isMoving =
        bytesReceived() !== receivedBefore ||
        (hasBacklog && (socket.bytesTaken ?? 0) > takenBefore + SIGN_OF_LIFE_BYTES);
      if (this.isOpen && isMoving) return true;
      this.connection.closeIntent ??= 'unresponsive';
      this.connection.closeLocal();
      return false;
    }
  }
}

function blend(average: number, sample: number): number {
  return average + (sample - average) * NEWEST_SAMPLE_WEIGHT;
}
