import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import { Listeners } from '../../sdk/util/listeners';
import { withTimeout } from '../../sdk/util/timers';
import { type DeviceLink, PING_TIMEOUT_MS } from './device-link';

const HAS_CONNECTION_CALL = 'hasConnection';
const SHARED_ID_CALL = 'sharedDeviceId';
/** A device that is back after a power cut or from another network waits as long for its new link. */
const EARLIER_LINK_TIMEOUT_MS = 3000;

/** Of one connection id: a connection to ourselves has two ends here. */
interface Ends {
  count: number;
  openCount: number;
}

/**
 * Notices when two machines go by one device id, as after a copy of a home folder. They would refuse
 * each other, and every other device would take what it has read of one for read of both. So each of
 * the two needs a new id. Only the user's own devices are believed: anybody can claim an id.
 */
export class SharedDeviceId {
  readonly #localDevice: Device;
  readonly #endsByConnectionId = new Map<string, Ends>();
  readonly #found = new Listeners('Error handling a shared device id:');

  constructor(localDevice: Device) {
    this.#localDevice = localDevice;
  }

  /** This device needs a new id. It may be told more than once. */
  onFound(listener: () => void): () => void {
    return this.#found.add(listener);
  }

  /** Call it for every connection, before the handshake. */
  watch(connection: Connection): void {
    const { connectionId, socket } = connection;
    const ends = this.#endsByConnectionId.get(connectionId) ?? { count: 0, openCount: 0 };
    this.#endsByConnectionId.set(connectionId, ends);
    ends.count++;
    ends.openCount++;
    socket.onClose(() => {
      if (--ends.openCount === 0) this.#endsByConnectionId.delete(connectionId);
    });

    connection.on(HAS_CONNECTION_CALL, (id) => this.#endsByConnectionId.has(String(id)));
    connection.on(SHARED_ID_CALL, (deviceId) => {
      const isOurs = deviceId === this.#localDevice.deviceId;
      if (isOurs && this.#isOwnUser(connection.remoteDeviceInfo)) this.#found.notify();
    });
  }

  /** Whether another machine shows our id and key. Only the handshake proves that it has the key. */
  isShownBy(device: DeviceInfo, { connectionId }: Connection): boolean {
    if (device.deviceId !== this.#localDevice.deviceId || !this.#isOwnUser(device)) return false;
    return this.#endsByConnectionId.get(connectionId)?.count === 1;
  }

  /** For a verified link with this device's own id. */
  meet({ device, connection }: DeviceLink): void {
    if (this.isShownBy(device, connection)) this.#found.notify();
  }

  /** Whether two links of one device id lead to two machines, which are told so then. */
  async isBetween(link: DeviceLink, earlier: DeviceLink): Promise<boolean> {
    if (!this.#isOwnUser(link.device) || !earlier.isOpen) return false;
    const ask = (one: DeviceLink, call: string, about: string) =>
      withTimeout(one.connection.emit(call, about), PING_TIMEOUT_MS, 'No answer');
    const { connection } = earlier;
    const isKnown = await ask(link, HAS_CONNECTION_CALL, connection.connectionId).catch(() => true);
    if (isKnown !== false) return false;
    try {
      // A ping of its own: one under way may have been answered before that connection was closed.
      await withTimeout(connection.ping(), EARLIER_LINK_TIMEOUT_MS, 'No answer');
    } catch {
      connection.closeLocal(); // it is dead, as the device has said, and must not be waited for again
      return false;
    }
    const { deviceId } = link;
    await Promise.allSettled([link, earlier].map((one) => ask(one, SHARED_ID_CALL, deviceId)));
    return true;
  }

  #isOwnUser({ userId, publicKey }: DeviceInfo): boolean {
    return userId === this.#localDevice.userId && publicKey === this.#localDevice.publicKey;
  }
}
