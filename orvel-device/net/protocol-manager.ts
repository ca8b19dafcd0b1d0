import type { KnownDevice } from './store-directory';

/** One way of reaching other devices. */
export interface ProtocolManager {
  /** Such as "ws" or "wrtc". */
  readonly protocolName: string;
  /** Absent counts as available. */
  readonly isAvailable?: boolean;
  /** While true, it does not know yet whether it is available, or at which addresses. */
  readonly isStarting?: boolean;
  getAdvertisedAddresses?(): readonly string[];
  /** Finishes in bounded time. Also called for a device that is connected by a worse path. */
  connect(device: KnownDevice, reason: string): Promise<void>;
  /** Looks for devices that no store lists, and greets them. */
  scanNeighbours?(): Promise<void>;
  dispose(): void;
}
