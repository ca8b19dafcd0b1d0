import { z } from 'zod';
import { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import { errorMessage } from '../../sdk/util/errors';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { Backoff } from './backoff';
import { SETUP_TIMEOUT_MS } from './transport-setups';
import { openWebSocket, toWebSocketAddress } from './web-socket';

export const ICE_SERVERS_RPC = 'getIceServers';

const iceServerSchema = z.object({
  urls: z.union([z.string(), z.array(z.string())]),
  username: z.string().optional(),
  credential: z.string().optional(),
});
export type IceServer = z.infer<typeof iceServerSchema>;

export interface CloudConnection {
  connection: Connection;
  serverUrl: string;
}

export interface CloudServerEvents {
  onConnected(current: CloudConnection): void;
  onIceServers(servers: IceServer[]): void;
}

const OPEN_TIMEOUT_MS = 10_000;
// Relay credentials are good for a limited time.
const ICE_REFRESH_MS = 60 * 60_000;

/** Stays connected to the optional cloud service. TLS says who it is; it shares no store. */
export class CloudServer {
  current: CloudConnection | undefined;

  readonly #serverUrl: string;
  readonly #localDevice: Device;
  readonly #events: CloudServerEvents;
  readonly #backoff = new Backoff();
  #connection: Connection | undefined;
  /** The next try while there is no connection, the next refresh while there is one. */
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(serverUrl: string, localDevice: Device, events: CloudServerEvents) {
    this.#serverUrl = serverUrl;
    this.#localDevice = localDevice;
    this.#events = events;
  }

  async connect(): Promise<void> {
    try {
      const address = toWebSocketAddress(this.#serverUrl);
      if (!address) throw new Error('not an http or https address');
      const connection = new Connection(
        await openWebSocket(address, OPEN_TIMEOUT_MS),
        this.#localDevice,
      );
      this.#connection = connection;
      if (this.#isDisposed) return connection.closeLocal();
      await withTimeout(connection.doHandshake(address), SETUP_TIMEOUT_MS, 'Handshake timed out');
      connection.onEnded(() => this.#retryLater());
      this.current = { connection, serverUrl: this.#serverUrl };
      this.#events.onConnected(this.current);
      await this.#fetchIceServers(connection);
    } catch (error) {
      // Being offline is ordinary: say it once, not at every try.
      if (this.#backoff.failures === 0 && !this.#isDisposed) {
        console.warn(`Could not connect to ${this.#serverUrl}: ${errorMessage(error)}`);
      }
      this.#retryLater();
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
    this.#connection?.closeLocal();
  }

  async #fetchIceServers(connection: Connection): Promise<void> {
    this.#timer = unrefTimer(
      setTimeout(() => void this.#fetchIceServers(connection), ICE_REFRESH_MS),
    );
    try {
      this.#events.onIceServers(
        z.array(iceServerSchema).parse(await connection.emit(ICE_SERVERS_RPC)),
      );
      this.#backoff.reset();
    } catch (error) {
      if (connection.verified)
        console.warn(`Could not fetch the ICE servers: ${errorMessage(error)}`);
    }
  }

  #retryLater(): void {
    this.current = undefined;
    this.#connection?.closeLocal();
    clearTimeout(this.#timer);
    if (this.#isDisposed) return;
    this.#backoff.fail();
    this.#timer = unrefTimer(setTimeout(() => void this.connect(), this.#backoff.remainingMs));
  }
}
