import type { DataContext } from '../../sdk/context/data-context';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import type { ITableMetaData, Row, TableWriteCheck } from '../../sdk/orm/types';

/** The calls that two engines make on each other. Their shapes are in `protocol.ts`. */
export const SYNC_CALLS = [
  'sync.stores',
  'sync.changed',
  'sync.list',
  'sync.get',
  'sync.record',
  'sync.count',
] as const;
export type SyncCall = (typeof SYNC_CALLS)[number];

/** Another device whose clock agrees with ours, as the handshake proved it. It is called with plain data and bytes. */
export interface SyncPeer extends DeviceIdentity {
  /** Must fail, not hang, when the device is gone. */
  call(name: SyncCall, request: unknown): Promise<unknown>;
  /** Completes when we may be busy for the device again: see `PeerSocket.turn`. */
  turn(): Promise<void>;
  /** Between steps of work on its behalf that holds up others: see `PeerSocket.pause`. */
  pause(): Promise<void>;
}

export interface PullStatus {
  readonly isSyncing: boolean;
  /** When this device last had everything that the peer offers. */
  readonly lastSyncedAt?: number;
  /** Why the latest pull failed; absent once one succeeds. */
  readonly error?: string;
}

/** What the engine is told about people. The clock is the one given to the data-source factory. */
export interface SyncRules {
  /** An `AccessLevel`; asked again for every call and page. */
  accessLevelOf(dataContext: DataContext, peer: DeviceIdentity): Promise<number>;
  /** Whether a key is the signed-in user's. Only devices that prove one share the personal store. */
  isOwnKey(publicKey: string): boolean;
  /** The check that a table's rows must pass: the registered one, or that which an owner-signed table's definition gives. */
  writeCheckFor(metaData: ITableMetaData): TableWriteCheck | undefined;
  /** The row with this user's signature over it. Without it no row is signed again. */
  resign?(row: Row, tableName: string): Row;
}

export interface SyncEngineOptions extends SyncRules {
  /** Whether a device hears of changes at once; the others poll. By default all do. */
  isPartner?(storeId: string, deviceId: string): boolean;
  /** Called when people's roles may have changed. */
  onAuthorityChanged?(): void;
}
