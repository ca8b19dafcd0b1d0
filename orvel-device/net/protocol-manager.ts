import type { KnownDevice } from './store-directory';

/** One way of reaching other devices. */
export interface ProtocolManager {
  /** The protocol's short name, such as "ws" or "wrtc". */
  readonly protocolName: string;
  /** Absent counts as available. */
  readonly isAvailable?: boolean;
  /** True until the protocol knows whether it is available, and at which addresses. */
  readonly isStarting?: boolean;
  getAdvertisedAddresses?(): readonly string[];
  /** Finishes in bounded time. Also called for a device that is connected by a worse path. */
  connect(device: KnownDevice, reason: string): Promise<void>;
  /** Looks for devices that no store lists, and greets them. */
  scanNeighbours?(): Promise<void>;
  dispose(): void;
}
