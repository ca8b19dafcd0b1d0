import type { ConnectionManager } from './connection-manager';
import type { ProtocolManager } from './protocol-manager';
import type { KnownDevice } from './store-directory';
import { toWebSocketAddress } from './web-socket';
import type { WebSocketConnectionClient } from './web-socket-client';

/** Reaches a device at its own listener. */
export class WebSocketProtocolManager implements ProtocolManager {
  readonly protocolName = 'ws';
  readonly getAdvertisedAddresses: () => readonly string[];

  readonly #connections: ConnectionManager;
  readonly #client: WebSocketConnectionClient;
  #isDisposed = false;

  constructor(
    connectionManager: ConnectionManager,
    client: WebSocketConnectionClient,
    getAdvertisedAddresses: () => readonly string[],
  ) {
    this.#connections = connectionManager;
    this.#client = client;
    this.getAdvertisedAddresses = getAdvertisedAddresses;
  }

  /** Tries the addresses that the device has published, and those that a scan found. */
  async connect(device: KnownDevice, reason: string): Promise<void> {
    const known = [...device.addresses, ...this.#client.getDiscoveredAddresses(device.deviceId)];
    for (const address of new Set(known.map(toWebSocketAddress))) {
      if (this.#isDisposed || this.#connections.getLinkTo(device)?.path === 'ws') return;
      if (!address) continue;
      // A device that is switched off is no error; the metrics keep the reason.
      await this.#client
        .connect(this.#connections, address, { reason, wanted: device })
        .catch(() => {});
    }
  }

  scanNeighbours(): Promise<void> {
    return this.#client.scan();
  }

  dispose(): void {
    this.#isDisposed = true;
  }
}
