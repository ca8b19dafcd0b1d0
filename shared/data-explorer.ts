/** The page's `desktopAPI.dataExplorer`. Every request is about the active store. */
export interface DataExplorerApi {
  getCurrentContext(): Promise<ExplorerContext>;
  getAllTables(): Promise<ExplorerTable[]>;
  executeQuery(query: string, writeEnabled: boolean): Promise<ExplorerQueryResult>;
  /** Removes the history from before the time; by default, what is two weeks old. */
  compactDatabase(beforeTimestamp?: number): Promise<void>;
  resetChangeTracking(): Promise<void>;
  deleteTable(tableName: string): Promise<void>;
  getDeletedTables(): Promise<ExplorerDeletedTable[]>;
}

export interface ExplorerContext {
  contextId: string;
  contextName: string;
  isPersonal: boolean;
}

export interface ExplorerTable {
  tableName: string;
  /** False for a table that only the store's schema knows. */
  isRegistered: boolean;
  /** The statement that made an unregistered table. */
  sql?: string;
  type: 'table';
  rowCount: number;
  bytes: number;
}

export interface ExplorerQueryResult {
  columns: string[];
  /** Each row's values in column order. */
  rows: unknown[][];
  rowCount: number;
  isWriteOperation?: true;
  changesCount?: number;
}

export interface ExplorerDeletedTable {
  tableName: string;
  tableId: string;
  /** ISO-8601. */
  deletedAt: string;
}
