/** The channel behind each request that the page can make of the desktop host. */
export const BRIDGE_CHANNELS = {
  getPort: 'get-port',
  getClientToken: 'get-client-token',
  runDiagnostics: 'network-viewer:run-diagnostics',
  getCurrentContext: 'data-explorer:get-current-context',
  getAllTables: 'data-explorer:get-all-tables',
  executeQuery: 'data-explorer:execute-query',
  compactDatabase: 'data-explorer:compact-database',
  resetChangeTracking: 'data-explorer:reset-change-tracking',
  deleteTable: 'data-explorer:delete-table',
  getDeletedTables: 'data-explorer:get-deleted-tables',
} as const;

/** The variables of the host's environment that the page's code reads too. None is a secret. */
export const PAGE_SETTINGS = [
  'ORVEL_CORE_PUBLISH_PUBLIC_KEY',
  'ORVEL_CORE_REVOKED_PUBLISH_PUBLIC_KEYS',
] as const;

/** Carries each `orvel://` link to the page, as its one argument. */
export const OPEN_URL_CHANNEL = 'orvel-open-url';

export interface HostChannel {
  on(channel: string, callback: HostChannelCallback): void;
  send(channel: string, ...args: unknown[]): void;
  removeAllListeners(channel: string): void;
}

export type HostChannelCallback = (event: { channel: string }, ...args: unknown[]) => void;
