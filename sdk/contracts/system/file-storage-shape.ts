export interface FileStorageContract {
  tools: FileStorageTools;
}

export interface FileStorageTools {
  getStatus(): Promise<FileStorageStatus>;
  collect(input?: { dryRun?: boolean }): Promise<FileCollectionResult>;
  listFiles(input?: FileListingOptions): Promise<FileListing>;
  reindex(): Promise<{ contexts: number; problems: string[] }>;
  migrate(): Promise<ChunkMigrationResult>;
  removeLegacyChunks(): Promise<{ removed: boolean; location?: string }>;
}

export interface FileStorageStatus {
  store: { count: number; bytes: number };
  /** Absent once the folder is gone. */
  legacy?: { location: string; unmigratedAccountIds: string[] };
  migration: {
    state: 'not-needed' | 'pending' | 'running' | 'verified';
    lastRun?: ChunkMigrationResult;
  };
  collection: FileCollectorStatus;
}

export interface FileCollectorStatus {
  state: 'idle' | 'running';
  lastRun?: FileCollectionResult;
  nextRunAt?: number;
}

export interface FileCollectionResult {
  state: 'completed' | 'skipped' | 'stopped';
  dryRun: boolean;
  reason?: string;
  /** The ids of the stores that were read. */
  contexts: string[];
  problems: string[];
  files: number;
  expiredFiles: number;
  liveChunks: number;
  chunksFreed: number;
  bytesFreed: number;
  rowsDeleted: number;
  startedAt: number;
  finishedAt: number;
}

export interface FileListingOptions {
  after?: string;
  /** Held between 1 and 200. */
  limit?: number;
}

export interface FileListing {
  files: ListedFile[];
  nextCursor?: string;
  summary: {
    files: number;
    /** Shared contents count for each file. */
    bytes: number;
    retentionMs: number | 'never';
    states: Partial<Record<FileState, number>>;
  };
}

export type FileState =
  'referenced' | 'waiting' | 'expired' | 'kept' | 'never' | 'unindexed' | 'disabled';

export interface ListedFile {
  fileId: string;
  name: string;
  fileSize: number;
  mimeType?: string;
  referenceCount: number;
  referenceTables: string[];
  /** How much of the contents is on this device. */
  chunks: 'all' | 'some' | 'none';
  state: FileState;
  expiresAt?: number;
  retainedReason?: string;
  runtimeBundle: boolean;
  legacy: boolean;
  kept: boolean;
}

export interface ChunkMigrationResult {
  /** Whether every needed chunk that the legacy folder had is now stored. */
  verified: boolean;
  /** Why it stopped before copying. */
  problems: string[];
  contexts: number;
  files: number;
  needed: number;
  /** Chunks that only unused package bundles list. */
  skippedBundleChunks: number;
  alreadyStored: number;
  copied: number;
  /** How many this device never had. */
  missing: number;
  corrupt: number;
  startedAt: number;
  finishedAt: number;
}
