import type { DataFilter, Row, SortBy } from '../orm/types';
import type { TrustLevel } from '../system/levels';
import { environmentSetting } from '../util/environment';
import { platform } from '../util/platform';
import type { NamedEvent } from './events';

/** Calls from the window or the command-line tool to the host. The keys are the wire names. */
export interface RpcServerCalls {
  /** Takes the group's key or, without a group id, that of the personal store. */
  encryptData(value: string, groupId?: string): Promise<string>;
  tableMethodCall(
    dataContextId: string,
    tableName: string,
    methodName: string,
    ...args: unknown[]
  ): Promise<unknown>;
  deleteLocalDatabase(): Promise<void>;
  getOldDataDirInfo(): Promise<{ path: string; sizeMB: number } | null | undefined>;
  cleanupOldDataDir(): Promise<void>;
  dbQuery(query: string, dataContextId?: string): Promise<DbQueryResult | undefined>;
  listConnectedDevices(): Promise<ConnectedDevice[] | undefined>;
  getRemoteDeviceStatus(deviceId: string, dataContextId?: string): Promise<unknown>;
  remoteDbQuery(deviceId: string, query: string, dataContextId?: string): Promise<unknown>;
  remoteListTools(deviceId: string, limit?: number, dataContextId?: string): Promise<unknown>;
  remoteGetTool(deviceId: string, toolIdOrName: string, dataContextId?: string): Promise<unknown>;
  remoteRunTool(deviceId: string, input: RemoteToolRun, dataContextId?: string): Promise<unknown>;
  remoteQueryLogs(deviceId: string, query?: RemoteLogsQuery): Promise<Row[] | undefined>;
  flushDatabases(): Promise<void>;
  subscribeEvents(names: string[]): Promise<void>;
  unsubscribeEvents(names: string[]): Promise<void>;
  subscribePrefixes(prefixes: string[]): Promise<void>;
  unsubscribePrefixes(prefixes: string[]): Promise<void>;
}

export interface RpcClientCalls {
  emitEvent(event: NamedEvent): Promise<boolean>;
}

export interface DbQueryResult {
  columns: string[];
  /** Each row's values in column order. */
  rows: unknown[][];
  rowCount: number;
}

export interface ConnectedDevice {
  deviceId: string;
  userId: string;
  connectionId: string;
  connectionAddress?: string;
  trustLevel: TrustLevel;
  verified: boolean;
  frameCipherArmed: boolean;
}

export interface RemoteToolRun {
  toolIdOrName: string;
  args?: Record<string, unknown>;
}

export interface RemoteLogsQuery {
  dataContextId?: string;
  filter?: DataFilter;
  pageSize?: number;
  sortBy?: SortBy;
  textSearch?: string;
}

/** The host assigns its handlers to the entries; a client's link replaces them all with senders. */
export const rpcServerCalls: RpcServerCalls = {
  async encryptData(...args) {
    warnOfMissingHandler('encryptData', args);
    // An answer of nothing would be stored in place of the secret, and reported as saved.
    throw new Error('encryptData: rpc fn not set');
  },
  tableMethodCall: unhandled('tableMethodCall'),
  deleteLocalDatabase: unhandled('deleteLocalDatabase'),
  getOldDataDirInfo: unhandled('getOldDataDirInfo'),
  cleanupOldDataDir: unhandled('cleanupOldDataDir'),
  dbQuery: unhandled('dbQuery'),
  listConnectedDevices: unhandled('listConnectedDevices'),
  getRemoteDeviceStatus: unhandled('getRemoteDeviceStatus'),
  remoteDbQuery: unhandled('remoteDbQuery'),
  remoteListTools: unhandled('remoteListTools'),
  remoteGetTool: unhandled('remoteGetTool'),
  remoteRunTool: unhandled('remoteRunTool'),
  remoteQueryLogs: unhandled('remoteQueryLogs'),
  flushDatabases: async () => {},
  subscribeEvents: unhandled('subscribeEvents'),
  unsubscribeEvents: unhandled('unsubscribeEvents'),
  subscribePrefixes: unhandled('subscribePrefixes'),
  unsubscribePrefixes: unhandled('unsubscribePrefixes'),
};

export const rpcClientCalls: RpcClientCalls = {
  emitEvent: async () => false,
};

export const isClient: boolean =
  (platform.window !== undefined && platform.document !== undefined) ||
  environmentSetting('ORVEL_IS_CLIENT') === 'true';

let isSingleProcess = false;

/** Says that the client's side and the host's side run in this one process. */
export function setSingleProcessClient(flag: boolean): void {
  isSingleProcess = flag;
}

export function isSingleProcessClient(): boolean {
  return isSingleProcess;
}

/** Whether this process leaves table calls, signing and encryption to the host. */
export function isRemoteClient(): boolean {
  return isClient && !isSingleProcess;
}

function unhandled(rpcName: keyof RpcServerCalls): (...args: unknown[]) => Promise<undefined> {
  return async (...args) => {
    warnOfMissingHandler(rpcName, args);
  };
}

/** Types in place of values: arguments can be secrets, and other devices can read our log. */
function warnOfMissingHandler(rpcName: string, args: unknown[]): void {
  console.warn(
    `${rpcName}: rpc fn not set. This means that an RPC call is happening before the RPC function has been set. This is either a race condition or the RPC handler was never set.`,
    JSON.stringify({ rpcName, args: args.map((arg) => typeof arg) }, null, 2),
  );
}
