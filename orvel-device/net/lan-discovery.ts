import { CLOCKS_APART } from '../../sdk/device-links/connection';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { unrefTimer } from '../../sdk/util/timers';
import { neighbourAddresses, scanHosts } from './lan-scan';

export interface LanDiscoveryOptions {
  /** This device's IPv4 addresses on the networks to scan. */
  getLanAddresses(): readonly string[];
  getPort(): number;
  /** Tried in this order where the port answers. */
  schemes: readonly string[];
  intervalMs: number;
}

/** Dials an address, and tells `noteResident` who lives there. */
export type Greet = (address: string) => Promise<unknown>;

const ADDRESS_CHECK_INTERVAL_MS = 5000;

type Resident = { deviceId: string; address: string };

/** Finds the listeners of other devices on this device's own networks. */
export class LanDiscovery {
  readonly #options: LanDiscoveryOptions;
  readonly #greet: Greet;
  /** Every host that has answered on these networks; without a resident, it is greeted again. */
  readonly #residentsByHost = new Map<string, Resident | undefined>();
  readonly #stop = new AbortController();
  readonly #timers: NodeJS.Timeout[];
  #scannedAddresses: readonly string[] | undefined;
  #scan: Promise<void> | undefined;

  constructor(options: LanDiscoveryOptions, greet: Greet) {
    this.#options = options;
    this.#greet = greet;
    this.#timers = [
      setInterval(() => void this.scan(), options.intervalMs),
      setInterval(() => void (this.#hasMoved() && this.scan()), ADDRESS_CHECK_INTERVAL_MS),
    ].map(unrefTimer);
  }

  addressesOf(deviceId: string): string[] {
    return [...this.#residentsByHost.values()].flatMap((resident) =>
      resident?.deviceId === deviceId ? resident.address : [],
    );
  }

  /** Notes who lives at an address. Any dial may find that it has passed to another device. */
  noteResident(address: string, deviceId: string): void {
    const { hostname, port } = new URL(address);
    if (!this.#residentsByHost.has(hostname) || Number(port) !== this.#options.getPort()) return;
    this.#residentsByHost.set(hostname, { deviceId, address });
  }

  /** Looks for devices at every address: a neighbour may have been asleep, or a packet lost, the time before. */
  scan(): Promise<void> {
    this.#scan ??= this.#scanOnce()
      .catch((error) => console.error('LAN scan failed:', error))
      .finally(() => {
        this.#scan = undefined;
      });
    return this.#scan;
  }

  dispose(): void {
    for (const timer of this.#timers) clearInterval(timer);
    this.#stop.abort();
  }

  async #scanOnce(): Promise<void> {
    if (this.#hasMoved()) this.#residentsByHost.clear();
    this.#scannedAddresses = this.#options.getLanAddresses();
    const hosts = neighbourAddresses(this.#scannedAddresses);

    const silent = new Set(this.#residentsByHost.keys());
    const greetings: Promise<void>[] = [];
    await scanHosts(hosts, this.#options.getPort(), this.#stop.signal, (host) => {
      silent.delete(host);
      // A device that we know is dialled when a store wants it, and a stranger is met only once.
      if (!this.#residentsByHost.get(host)) greetings.push(this.#greetHost(host));
    });
    for (const host of silent) this.#residentsByHost.set(host, undefined);
    await Promise.all(greetings);
  }

  async #greetHost(host: string): Promise<void> {
    this.#residentsByHost.set(host, undefined);
    for (const scheme of this.#options.schemes) {
      const address = `${scheme}://${host}:${this.#options.getPort()}`;
      // Any program may listen on the port; the metrics keep the reason.
      await this.#greet(address).catch((error) => {
        // Somebody may set the clock right.
        if (errorMessage(error) === CLOCKS_APART) this.#residentsByHost.set(host, undefined);
      });
      if (this.#residentsByHost.get(host) || this.#stop.signal.aborted) return;
    }
  }

  #hasMoved(): boolean {
    return !deepEqual(this.#options.getLanAddresses(), this.#scannedAddresses);
  }
}
