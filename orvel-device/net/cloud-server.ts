import { CLOCKS_APART } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import { ICE_SERVERS_CALL, type IceServer } from '../../sdk/services/calls';
import { NO_SERVICE_MESSAGE } from '../../sdk/services/origin';
import { errorMessage } from '../../sdk/util/errors';
import { Listeners } from '../../sdk/util/listeners';
import { cutOutsideText } from '../../sdk/util/outside-text';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { Backoff, STABLE_LINK_MS } from './backoff';
import { CloudConnection } from './cloud-connection';
import { PING_TIMEOUT_MS } from './device-link';

/** A traveller's connection is back for minutes only, and nothing tells us so. */
const LONGEST_RETRY_MS = 30_000;
// Someone is waiting at a dialog.
const REACH_TIMEOUT_MS = 4000;
// Relay credentials are good for a limited time.
const ICE_REFRESH_MS = 60 * 60_000;
/** When to ask again for ICE servers. Most devices behind routers are out of direct reach without one. */
const ICE_RETRY_MS = 5 * 60_000;

/** Stays connected to the optional cloud service, once it has been told where that is. */
export class CloudServer {
  current: CloudConnection | undefined;

  readonly #localDevice: Device;
  readonly #onClocksApart: (() => void) | undefined;
  readonly #backoff = new Backoff(LONGEST_RETRY_MS);
  readonly #connected = new Listeners<[CloudConnection]>('Error handling a cloud connection:');
  readonly #iceListeners = new Listeners<[IceServer[]]>('Error handling new ICE servers:');
  #serverUrl: string | undefined;
  #opening: Promise<CloudConnection> | undefined;
  /** The next try while there is no connection, the next refresh while there is one. */
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(localDevice: Device, onClocksApart?: () => void) {
    this.#localDevice = localDevice;
    this.#onClocksApart = onClocksApart;
  }

  start(serverUrl: string): void {
    this.#serverUrl = serverUrl;
    this.check();
  }

  /** Called with every new connection. Register its handlers in the listener itself. */
  onConnected(listener: (current: CloudConnection) => void): () => void {
    return this.#connected.add(listener);
  }

  onIceServers(listener: (servers: IceServer[]) => void): () => void {
    return this.#iceListeners.add(listener);
  }

  /** The connection, dialled now if need be. Fails within seconds, in words for the user. */
  async reach(): Promise<CloudConnection> {
    const serverUrl = this.#serverUrl;
    if (!serverUrl) throw new Error(NO_SERVICE_MESSAGE);
    try {
      const opened = this.current ?? this.#connect(serverUrl);
      return await withTimeout(Promise.resolve(opened), REACH_TIMEOUT_MS, 'no answer');
    } catch (error) {
      throw new Error(`Could not reach the cloud service at ${serverUrl}: ${briefly(error)}`);
    }
  }

  /** Dials now, or makes sure that the connection still lives. */
  check(): void {
    const { current } = this;
    if (current) {
      withTimeout(current.connection.ping(), PING_TIMEOUT_MS, 'No answer').catch(() =>
        current.dispose(),
      );
    } else if (this.#serverUrl && !this.#isDisposed) {
      this.#connect(this.#serverUrl).catch(() => {}); // logged, and tried again
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
    this.current?.dispose();
  }

  #connect(serverUrl: string): Promise<CloudConnection> {
    this.#opening ??= this.#open(serverUrl).finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  async #open(serverUrl: string): Promise<CloudConnection> {
    clearTimeout(this.#timer);
    try {
      const cloud = await CloudConnection.open(serverUrl, this.#localDevice);
      if (this.#isDisposed) cloud.dispose();
      if (!cloud.connection.socket.connected) throw new Error('The connection was closed');
      this.#keep(cloud);
      return cloud;
    } catch (error) {
      if (errorMessage(error) === CLOCKS_APART) this.#onClocksApart?.();
      // Being offline is ordinary: say it once, not at every try.
      if (this.#backoff.failures === 0 && !this.#isDisposed) {
        console.warn(`Could not connect to ${serverUrl}: ${briefly(error)}`);
      }
      this.#retryLater();
      throw error;
    }
  }

  #keep(cloud: CloudConnection): void {
    const openedAt = performance.now();
    cloud.connection.onEnded(() => {
      this.current = undefined;
      cloud.dispose();
      if (performance.now() - openedAt >= STABLE_LINK_MS) this.#backoff.reset();
      this.#retryLater();
    });
    this.current = cloud;
    void this.#fetchIceServers(cloud);
    this.#connected.notify(cloud);
  }

  async #fetchIceServers(cloud: CloudConnection): Promise<void> {
    try {
      const servers = await cloud.call(ICE_SERVERS_CALL, undefined);
      this.#iceListeners.notify(servers);
      this.#fetchIceServersIn(ICE_REFRESH_MS, cloud);
    } catch (error) {
      if (cloud === this.current)
        console.warn(`Could not fetch the ICE servers: ${briefly(error)}`);
      this.#fetchIceServersIn(ICE_RETRY_MS, cloud);
    }
  }

  #fetchIceServersIn(delayMs: number, cloud: CloudConnection): void {
    if (cloud !== this.current) return; // the timer is that of the next dial by now
    this.#timer = unrefTimer(setTimeout(() => void this.#fetchIceServers(cloud), delayMs));
  }

  #retryLater(): void {
    clearTimeout(this.#timer);
    if (this.#isDisposed) return;
    this.#backoff.fail();
    this.#timer = unrefTimer(setTimeout(() => this.check(), this.#backoff.remainingMs));
  }
}

function briefly(error: unknown): string {
  return cutOutsideText(errorMessage(error));
}
