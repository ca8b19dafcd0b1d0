/*
 * Turns one sidecar process into many channels. Commands and channel frames go out through
 * SidecarProcess.write; reports and data come back with a channel id and are routed through one
 * map. Channels start in three ways: a pairing session, a link dialled or answered by WebRtcLinks,
 * or a browser that the program accepted over WebTransport. The process status drives the rest:
 * "ready" starts listening again if WebTransport is enabled, and a failure or stop closes the open
 * channels. Opening a channel requires "ready", so callers wait with whenReady() or check
 * isAvailable first.
 */
import type { Device } from '../../sdk/device-links/device';
import {
  encodeControlFrame,
  type SidecarCommand,
  type SidecarReport,
  type WebRtcSignal,
} from '../../sdk/device-links/sidecar/sidecar-wire';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import {
  formatWebTransportAddress,
  webTransportConnectionId,
} from '../../sdk/device-links/web-transport-address';
import { wrapBinaryPeer } from '../../sdk/device-links/wire/wrap-binary-peer';
import type { IceServer } from '../../sdk/services/calls';
import { deferred } from '../../sdk/util/deferred';
import { acceptConnection } from '../net/accept';
import type { ConnectionManager } from '../net/connection-manager';
import { isLoopbackOnly, LOOPBACK_ADDRESS } from '../net/loopback-only';
import type { ProtocolManager } from '../net/protocol-manager';
import type { KnownDevice } from '../net/store-directory';
import { toIceEndpoints } from './ice-endpoints';
import { SidecarChannel } from './sidecar-channel';
import { SidecarProcess, type SidecarStatus } from './sidecar-process';
import { WebRtcLinks } from './web-rtc-links';

export interface WebRTCSidecarOptions {
  binaryPath: string;
  getIceServers?(): IceServer[];
  onIceServersChanged?(callback: (servers: IceServer[]) => void): () => void;
  onStatus?(status: SidecarStatus, detail?: string): void;
}

export interface SidecarPairingOptions {
  /** Names the session in errors. */
  connectionId: string;
  /** The initiator makes the offer. */
  initiator: boolean;
  /**
   * Used for this session alone; the list that the sidecar follows for device links is not added
   * to it.
   */
  iceServers: readonly IceServer[];
  /** Takes a signal that is to be passed to the other side. If it throws, the peer closes with that error. */
  onSignal(signal: WebRtcSignal): void;
}

/** A bare data channel, for messages of up to 96 KiB. The caller carries its signals. */
export interface SidecarPairingSession {
  readonly peer: SidecarChannel;
  signal(signal: WebRtcSignal): void;
  dispose(): void;
}

export interface WebTransportOptions {
  port: number;
  keyFile: string;
  /** Asked afresh each time: the addresses of a machine change. */
  getHosts(): readonly string[];
}

/** WebRTC and WebTransport, through the sidecar program. The program starts with this object. */
export class WebRTCSidecar implements ProtocolManager {
  readonly protocolName = 'wrtc';

  readonly #process: SidecarProcess;
  readonly #channelsById = new Map<number, SidecarChannel>();
  readonly #stopFollowingIceServers: (() => void) | undefined;
  /**
   * Settles once, on the first listening result or the first failure or stop of the process, and
   * stays settled through restarts.
   */
  readonly #firstListen = deferred();
  #statusChanged = deferred();
  #iceServers: IceServer[];
  /**
   * Goes up by two from -1, so channels opened here get 1, 3, 5 and so on, while the ids of
   * accepted ones come from the program. It is not reset by a restart, so an old id is not given
   * out twice.
   */
  #lastOpenedId = -1;
  #attached: { manager: ConnectionManager; localDevice: Device; links: WebRtcLinks } | undefined;
  #webTransport: WebTransportOptions | undefined;
  #certificateHashes: string[] | undefined;
  /**
   * Kept across restarts, so a listen that is refused for the same reason again is not warned of
   * again.
   */
  #notListeningReason: string | undefined;

  constructor({ binaryPath, getIceServers, onIceServersChanged, onStatus }: WebRTCSidecarOptions) {
    this.#iceServers = getIceServers?.() ?? [];
    this.#stopFollowingIceServers = onIceServersChanged?.((servers) => {
      this.#iceServers = servers;
    });
    this.#process = new SidecarProcess(binaryPath, {
      onStatus: (status, detail) => {
        this.#followStatus(status);
        onStatus?.(status, detail);
      },
      onReport: (report) => this.#takeReport(report),
      onData: (id, message) => this.#channelsById.get(id)?.takeMessage(message),
    });
    // start() reports "starting" before it returns, so the caller's onStatus first runs inside
    // this constructor, before the caller holds the object.
    this.#process.start();
  }

  get status(): SidecarStatus {
    return this.#process.status;
  }

  get isAvailable(): boolean {
    return this.status === 'ready';
  }

  /**
   * Stays true after "ready" while a wanted WebTransport listen has no result yet, because
   * getAdvertisedAddresses() is still empty then. Without WebTransport it turns false at "ready".
   */
  get isStarting(): boolean {
    const isUndecided = !this.#certificateHashes && !this.#notListeningReason;
    return this.status === 'starting' || (this.isAvailable && !!this.#webTransport && isUndecided);
  }

  /** Waits through restarts, and fails once there will be no other. */
  async whenReady(): Promise<void> {
    // A loop, as one wait may end in another passing state: "starting", "down", "starting" and
    // then "ready" takes three rounds.
    while (this.status === 'starting' || this.status === 'down') await this.#statusChanged.promise;
    this.#assertReady();
  }

  createPairingSession({
    connectionId,
    initiator,
    iceServers,
    onSignal,
  }: SidecarPairingOptions): SidecarPairingSession {
    const peer = this.#openChannel(initiator, iceServers, onSignal);
    return {
      peer,
      signal: (signal) => peer.signal(signal),
      dispose: () => peer.destroy(`Pairing session ${connectionId} was closed`),
    };
  }

  /** Dials other devices for the manager from now on, and answers them. */
  attachConnectionManager(manager: ConnectionManager, localDevice: Device): void {
    this.#attached?.links.dispose();
    const links = new WebRtcLinks(manager, localDevice, {
      isAvailable: () => this.isAvailable,
      // Reads the list at each opening, so changed ICE servers apply to the next link without
      // attaching again.
      openChannel: (isInitiator, onSignal) =>
        this.#openChannel(isInitiator, this.#iceServers, onSignal),
    });
    this.#attached = { manager, localDevice, links };
  }

  /** Completes when the first try to listen has ended, either way. Every restart tries again. */
  enableWebTransport(options: WebTransportOptions): Promise<void> {
    this.#webTransport = options;
    if (this.isAvailable) this.#listen();
    return this.#firstListen.promise;
  }

  getAdvertisedAddresses(): string[] {
    const hashes = this.#certificateHashes;
    if (!hashes || !this.#webTransport) return [];
    const { port, getHosts } = this.#webTransport;
    return getHosts().map((host) => formatWebTransportAddress(host, port, hashes));
  }

  async connect(device: KnownDevice, reason: string): Promise<void> {
    if (this.isAvailable) await this.#attached?.links.connect(device, reason);
  }

  /**
   * The process goes last: its "stopped" status closes the remaining channels and wakes those who
   * wait in whenReady() or for the first listen. The manager is detached before that, so a browser
   * accepted late would be turned away.
   */
  dispose(): void {
    this.#stopFollowingIceServers?.();
    this.#attached?.links.dispose();
    this.#attached = undefined;
    this.#process.dispose();
  }

  #followStatus(status: SidecarStatus): void {
    // The old promise is resolved before it is replaced; the other way round, those already
    // waiting on it would never wake.
    this.#statusChanged.resolve();
    this.#statusChanged = deferred();
    if (status === 'ready') this.#listen();
    else if (status !== 'starting') {
      this.#certificateHashes = undefined;
      this.#firstListen.resolve();
      // SidecarProcess has let go of its child before it reports such a status, so anything a
      // channel writes while closing is dropped and cannot reach the next program.
      for (const channel of this.#channelsById.values())
        channel.destroy(`WebRTC sidecar ${status}`);
    }
  }

  #takeReport(report: Exclude<SidecarReport, { type: 'ready' }>): void {
    if (report.type === 'accepted') this.#acceptBrowser(report);
    else if (report.type === 'listening') {
      this.#certificateHashes = report.certificateHashes;
      this.#firstListen.resolve();
    } else if (report.type === 'not-listening') {
      if (report.reason !== this.#notListeningReason) {
        console.warn(`[Sidecar] WebTransport is not served: ${report.reason}`);
      }
      this.#notListeningReason = report.reason;
      // These reports belong to one channel. If it has closed in the meantime, its id is no longer
      // in the map and the report is dropped.
      this.#firstListen.resolve();
    } else this.#channelsById.get(report.id)?.takeReport(report);
  }

  #acceptBrowser({ id, clientId, address }: SidecarReport & { type: 'accepted' }): void {
    // Added at once, before acceptConnection decides: messages for this id may follow in the same
    // chunk, and those for an unknown id are lost.
    const channel = this.#addChannel(id);
    if (!this.#attached) return void channel.destroy();
    const { manager, localDevice } = this.#attached;
    const open = async () =>
      wrapBinaryPeer(
        webTransportConnectionId(clientId),
        channel,
        localDevice,
        false,
        { protocol: 'wt' },
        getTrustLevelFn(localDevice, undefined, manager.userContext),
      );
    acceptConnection(manager, { address, source: address, path: 'webtransport', open }).catch(() =>
      channel.destroy(),
    );
  }

  #listen(): void {
    if (!this.#webTransport) return;
    const { port, keyFile } = this.#webTransport;
    this.#command({ type: 'listen', port, keyFile, bindAddress: bindAddress() });
  }

  #openChannel(
    isInitiator: boolean,
    iceServers: readonly IceServer[],
    onSignal: (signal: WebRtcSignal) => void,
  ): SidecarChannel {
    // Without a running process the command would vanish in write() without an error, and the
    // channel would wait for an answer that cannot come.
    this.#assertReady();
    this.#lastOpenedId += 2;
    const id = this.#lastOpenedId;
    const ice = toIceEndpoints(iceServers);
    // Sent before the channel exists here, so that no frame of the channel can precede its "open".
    // No report can slip in between, since the program's output is read in a later turn of the
    // event loop.
    this.#command({
      type: 'open',
      id,
      isInitiator,
      ice,
      bindAddress: bindAddress(),
    });
    return this.#addChannel(id, onSignal);
  }

  #addChannel(id: number, onSignal?: (signal: WebRtcSignal) => void): SidecarChannel {
    const channel = new SidecarChannel(id, {
      write: (frame) => this.#process.write(frame),
      onClosed: () => this.#channelsById.delete(id),
      onSignal,
    });
    this.#channelsById.set(id, channel);
    return channel;
  }

  #command(command: SidecarCommand): void {
    this.#process.write(encodeControlFrame(command));
  }

  #assertReady(): void {
    if (!this.isAvailable) throw new Error(`WebRTC sidecar ${this.status}`);
  }
}

/**
 * Worked out anew for each command; undefined means that no address is prescribed to the program.
 */
function bindAddress(): string | undefined {
  return isLoopbackOnly() ? LOOPBACK_ADDRESS : undefined;
}
