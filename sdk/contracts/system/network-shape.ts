import type { SyncRecoveryEntry } from '../../data/changes/recovery-entry';
import type { ConsoleLog, LogLevel } from '../../logging/console-logs-table';
import type { TrustLevel } from '../../system/levels';

export interface NetworkDiagnosticsContract {
  tools: {
    getMeshStats(input?: { limit?: number }): Promise<{ stats: object }>;
    getOverview(): Promise<{ overview: NetworkOverview }>;
    getConnections(): Promise<{ connections: ConnectionSummary[] }>;
    getGroupSyncStatus(input?: { groupId?: string }): Promise<{ groups: GroupSyncStatus[] }>;
    getDeviceDetails(input: { deviceId: string }): Promise<{ device?: DeviceDetails }>;
    getGroupDetails(input: { groupId: string }): Promise<{ group?: GroupDetails }>;
    getDisconnectedDevices(): Promise<{ devices: DisconnectedDevice[] }>;
    queryRemoteLogs(input: { deviceId: string; query?: RemoteLogQuery }): Promise<RemoteLogs>;
    getSyncRecoveryEntries(input?: {
      dataContextId?: string;
    }): Promise<{ entries: SyncRecoveryListEntry[] }>;
  };
  observables: { status: NetworkStatus };
}

export interface NetworkControlContract {
  tools: NetworkControlTools;
}

export interface NetworkControlTools {
  refreshNetworkInfo(): Promise<NetworkControlResult>;
  connectToDevice(input: { deviceId: string }): Promise<NetworkControlResult>;
  disconnectDevice(input: { deviceId: string }): Promise<NetworkControlResult>;
  deleteDevice(input: { deviceId: string }): Promise<NetworkControlResult>;
  syncGroupNow(input: { groupId: string }): Promise<NetworkControlResult>;
  resetChangeTracking(input?: { dataContextId?: string }): Promise<NetworkControlResult>;
  resetDeviceSyncInfo(input?: { dataContextId?: string }): Promise<NetworkControlResult>;
  retrySyncRecovery(input: {
    dataContextId: string;
    tableName?: string;
    recordId?: string;
    syncRecoveryId?: string;
  }): Promise<NetworkControlResult>;
  resolveSyncRecovery(input: {
    dataContextId: string;
    tableName: string;
    recordId: string;
    resolution: SyncRecoveryResolution;
    syncRecoveryId?: string;
  }): Promise<NetworkControlResult>;
}

export interface NetworkControlResult {
  success: boolean;
  message: string;
}

export type SyncRecoveryResolution = 'keepLocal' | 'deleteEverywhere' | 'ignoreLocal';

/** Published anew whenever a recovery queue changes, also when no number here does. */
export interface NetworkStatus {
  state: 'offline' | 'syncing' | 'synced' | 'error';
  connectionCount: number;
  /** Stores, the personal one included, that some connected device shares. */
  connectedContextCount: number;
  disconnectedContextCount: number;
  syncingContextCount: number;
  errorCount: number;
  /** Recovery entries that need a person's attention. */
  stuckRecoveryCount: number;
  lastSuccessfulSyncAt?: number;
  errors: NetworkSyncError[];
}

export interface NetworkSyncError {
  message: string;
  dataContextId: string;
  deviceId: string;
}

export interface NetworkOverview {
  localDeviceId: string;
  localUserId: string;
  totalConnections: number;
  maxConnections: number;
  totalGroups: number;
  /** The load of the whole computer, from 0 to 100. */
  cpuPercent: number;
  memPercent: number;
}

export interface ConnectionSummary {
  deviceId: string;
  deviceName?: string;
  userId: string;
  userName?: string;
  connectionState: string;
  pathType: 'direct' | 'indirect';
  userTrustLevel?: TrustLevel;
  deviceTrustLevel?: TrustLevel;
  /** The other device dialled this one. */
  isServer: boolean;
  connectionAddress?: string;
  /** Data context ids. */
  sharedGroups: string[];
  latencyMs: number;
  /** Between 0 and 1. */
  errorRate: number;
  sendRateMBps?: number;
  receiveRateMBps?: number;
  bytesSent?: number;
  bytesReceived?: number;
}

export interface DeviceDetails extends ConnectionSummary {
  throughDeviceIds?: string[];
  canReadRemoteLogs: boolean;
  /** The user's role by data context id, as a name. */
  roles: Record<string, string>;
  syncStatsByGroup: Record<string, { isPreferred: boolean; lastSyncTime: number }>;
  networkInfo?: RemoteNetworkInfo;
}

export interface RemoteNetworkInfo {
  /** Told only by the user's own devices. */
  cpuPercent?: number;
  memPercent?: number;
  connectionSlotsAvailable: number;
  connections: { deviceId: string }[];
  preferredDeviceIds: string[];
}

export interface GroupSyncStatus {
  groupId: string;
  groupName: string;
  connectedDevices: GroupSyncDevice[];
  preferredDeviceIds: string[];
  /** 0 means never. */
  lastSyncTimestamp: number;
  totalMembers: number;
}

export interface GroupSyncDevice {
  deviceId: string;
  closed: boolean;
  latencyMs: number;
  errorRate: number;
  timestampLastApplied?: number;
}

export interface GroupDetails {
  groupId: string;
  groupName: string;
  founderUserId: string;
  founderUserName?: string;
  members: { userId: string; userName?: string; role: string; trustLevel?: TrustLevel }[];
}

export interface DisconnectedDevice {
  deviceId: string;
  userId: string;
  userName?: string;
  trustLevel?: TrustLevel;
  name?: string;
  firstSeen: Date;
  lastSeen: Date;
}

export interface RemoteLogQuery {
  sinceTimestamp?: number;
  level?: LogLevel;
  process?: string;
  /** Words that the message must hold. */
  search?: string;
  pageSize?: number;
  timeoutMs?: number;
}

export interface RemoteLogs {
  deviceId: string;
  truncated: boolean;
  /** Newest first. */
  logs: ConsoleLog[];
  queriedAt: number;
}

/** A queue entry with what a person needs to decide about it. */
export interface RecoveryEntryView extends SyncRecoveryEntry {
  status: 'retrying' | 'parked';
  latestError: string;
  /** Whether this device has a row that "keepLocal" could keep. */
  localRowExists: boolean;
  recordSummary?: string;
  changeCreatedAt?: number;
  conflictingRecordId?: string;
  /** What "keepLocal" would delete everywhere. */
  tombstoneRecordId?: string;
  keptRecordPreview?: string;
  queuedRecordPreview?: string;
  /** Shown where neither of the two above is given. */
  recordPreview?: string;
}

export interface SyncRecoveryListEntry extends RecoveryEntryView {
  dataContextId: string;
  dataContextName: string;
}
