import { deviceReachabilitySchema } from '../../sdk/data/devices/devices';
import type { ConnectionManager } from './connection-manager';
import type { ProtocolManager } from './protocol-manager';
import type { KnownDevice } from './store-directory';
import { toWebSocketAddress } from './web-socket';
import type { WebSocketConnectionClient } from './web-socket-client';

const ADDRESSES_TOPIC = 'ws.addresses';

/** Reaches a device at its own listener, and tells others where ours is. */
export class WebSocketProtocolManager implements ProtocolManager {
  readonly protocolName = 'ws';
  readonly getAdvertisedAddresses: () => readonly string[];

  readonly #connections: ConnectionManager;
  readonly #client: WebSocketConnectionClient;
  readonly #stopAnswering: () => void;
  #isDisposed = false;

  constructor(
    connectionManager: ConnectionManager,
    client: WebSocketConnectionClient,
    getAdvertisedAddresses: () => readonly string[],
  ) {
    this.#connections = connectionManager;
    this.#client = client;
    this.getAdvertisedAddresses = getAdvertisedAddresses;
    this.#stopAnswering = connectionManager.carriedMessages.handle(ADDRESSES_TOPIC, () =>
      getAdvertisedAddresses(),
    );
  }

  /** Tries the addresses that the device has published, those that a scan found, and those that it tells when asked. */
  async connect(device: KnownDevice, reason: string): Promise<void> {
    const sources = [
      () => device.addresses,
      () => this.#client.getDiscoveredAddresses(device.deviceId),
      () => this.#askForAddresses(device),
    ];
    const isOver = () => this.#isDisposed || this.#connections.getLinkTo(device)?.path === 'ws';
    const tried = new Set<string>();
    for (const source of sources) {
      if (isOver()) return;
      for (const address of (await source()).map(toWebSocketAddress)) {
        if (!address || tried.has(address) || isOver()) continue;
        tried.add(address);
        // A device that is switched off is no error; the metrics keep the reason.
        await this.#client
          .connect(this.#connections, address, { reason, wanted: device })
          .catch(() => {});
      }
    }
  }

  scanNeighbours(): Promise<void> {
    return this.#client.scan();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#stopAnswering();
  }

  async #askForAddresses(device: KnownDevice): Promise<string[]> {
    const answer = await this.#connections.carriedMessages.ask(device, ADDRESSES_TOPIC);
    return deviceReachabilitySchema.shape.addresses.safeParse(answer).data ?? [];
  }
}
