import { Connection } from '../../sdk/device-links/connection';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import type { IceServer } from '../../sdk/services/calls';
import { deepEqual } from '../../sdk/util/deep-equal';
import { Listeners } from '../../sdk/util/listeners';
import type { CloudConnection } from './cloud-connection';
import type { ConnectionManager } from './connection-manager';
import type { DeviceLink } from './device-link';
import { type DialOptions, dial } from './dial';
import { orFallbackStun } from './fallback-stun';
import { LanDiscovery, type LanDiscoveryOptions } from './lan-discovery';
import { openWebSocket, toWebSocketAddress } from './web-socket';

export interface WebSocketClientOptions {
  /** Where this device's own listener answers: a scan never greets those. */
  getServerAddresses(): Promise<readonly string[]>;
  /** The cloud service's origin, or nothing. */
  cloudServerAddresses: readonly [] | readonly [string];
  /** How to look for devices on the own networks. Left out, nothing is scanned. */
  lan?: LanDiscoveryOptions;
}

// How long an address may take to answer: a stale one must leave time for the next.
const OPEN_TIMEOUT_MS = 4000;

/** Dials the listeners of other devices, finds those on the LAN, and keeps to the cloud service. */
export class WebSocketConnectionClient {
  readonly #options: WebSocketClientOptions;
  readonly #iceListeners = new Listeners<[IceServer[]]>('Error handling new ICE servers:');
  readonly #cloudListeners = new Listeners<[CloudConnection]>('Error handling a cloud connection:');
  #discovery: LanDiscovery | undefined;
  #manager: ConnectionManager | undefined;
  #iceServers = orFallbackStun([]);

  constructor(options: WebSocketClientOptions) {
    this.#options = options;
  }

  /** Starts scanning and connecting, until the manager is disposed. Finishes with the first scan. */
  async setup(manager: ConnectionManager): Promise<void> {
    if (this.#manager || manager.onDisposed()) return;
    manager.onDisposed.subscribe(() => this.dispose());
    this.#manager = manager;
    const { cloudServer } = manager;
    const [serverUrl] = this.#options.cloudServerAddresses;
    cloudServer.onConnected((current) => this.#cloudListeners.notify(current));
    cloudServer.onIceServers((servers) => this.#takeIceServers(orFallbackStun(servers)));
    if (serverUrl) cloudServer.start(serverUrl);

    const { lan } = this.#options;
    this.#discovery = lan && new LanDiscovery(lan, (address) => this.#greet(manager, address));
    await this.scan();
  }

  /** Answers the link to the device at the address, or fails with the reason. */
  async connect(
    manager: ConnectionManager,
    givenAddress: string,
    { reason, wanted }: Pick<DialOptions, 'reason' | 'wanted'>,
  ): Promise<DeviceLink> {
    const address = toWebSocketAddress(givenAddress);
    if (!address) throw new Error(`Not a WebSocket address: ${givenAddress}`);
    const { localDevice, userContext } = manager;
    const getTrustLevel = getTrustLevelFn(localDevice, address, userContext);
    return dial(manager, {
      address,
      path: 'websocket',
      reason,
      wanted,
      open: async () =>
        new Connection(
          await openWebSocket(address, OPEN_TIMEOUT_MS),
          localDevice,
          undefined,
          getTrustLevel,
        ),
      onIdentified: ({ deviceId }) => this.#discovery?.noteResident(address, deviceId),
    });
  }

  async scan(): Promise<void> {
    await this.#discovery?.scan();
  }

  getDiscoveredAddresses(deviceId: string): string[] {
    return this.#discovery?.addressesOf(deviceId) ?? [];
  }

  getServerIceServers(): IceServer[] {
    return this.#iceServers;
  }

  onIceServersChanged(callback: (servers: IceServer[]) => void): () => void {
    return this.#iceListeners.add(callback);
  }

  onCloudServerConnected(
    callback: (current: CloudConnection) => void,
    { emitCurrent = false } = {},
  ): () => void {
    const current = this.#manager?.cloudServer.current;
    if (emitCurrent && current) callback(current);
    return this.#cloudListeners.add(callback);
  }

  dispose(): void {
    this.#discovery?.dispose();
    this.#manager?.cloudServer.dispose();
    this.#manager = undefined;
  }

  async #greet(manager: ConnectionManager, address: string): Promise<void> {
    const ownAddresses = (await this.#options.getServerAddresses()).map(toWebSocketAddress);
    if (!ownAddresses.includes(address))
      await this.connect(manager, address, { reason: 'lan-scan' });
  }

  #takeIceServers(servers: IceServer[]): void {
    if (deepEqual(servers, this.#iceServers)) return;
    this.#iceServers = servers;
    this.#iceListeners.notify(servers);
  }
}
