/*
 * Types the access that a package gets to folders on the device. A grant comes first: requestGrant
 * returns it, and its grantId goes into the file calls that follow. Short operations answer
 * directly, while index and assemble return a jobId, whose course can be read with getJob,
 * followed through the events or stopped with cancelJob.
 */
import type {
  LocalFolderBlock,
  LocalFolderGrant,
  LocalFolderGrantMode,
} from '../../data/packages/local-folders';

export interface LocalFoldersContract {
  tools: LocalFoldersTools;
  events: LocalFoldersEvents;
}

export interface LocalFoldersTools {
  requestGrant(input: FolderGrantRequest): Promise<ActiveFolderGrant>;
  listGrants(): Promise<{ grants: ActiveFolderGrant[] }>;
  revokeGrant(input: { grantId: string }): Promise<{ revoked: boolean }>;

  list(input: {
    grantId: string;
    relPath?: string;
    recursive?: boolean;
  }): Promise<{ entries: FolderEntry[] }>;
  stat(input: GrantedPath): Promise<FolderEntry>;
  readRange(
    input: GrantedPath & { offset: number; length: number },
  ): Promise<{ dataBase64: string; bytesRead: number }>;

  index(input: { grantId: string; relPath?: string }): Promise<{ jobId: string }>;
  getFileBlocks(input: GrantedPath): Promise<IndexedFileBlocks>;
  assemble(input: AssembleRequest): Promise<{ jobId: string }>;
  getJob(input: { jobId: string }): Promise<FolderJob>;
  cancelJob(input: { jobId: string }): Promise<{ cancelled: boolean }>;

  /**
   * Takes a single grantId for both paths, so a move cannot lead from one grant into another.
   */
  move(input: { grantId: string; from: string; to: string }): Promise<{ moved: boolean }>;
  trash(input: GrantedPath): Promise<{ trashed: boolean; trashPath: string }>;
  purgeTrash(input: { grantId: string; olderThanDays: number }): Promise<{ removed: number }>;
}

export interface LocalFoldersEvents {
  changed: { grantId: string; changes: FolderChange[] };
  /**
   * Carries no kind, so whether done counts files or blocks has to be known from the start call or
   * from getJob.
   */
  jobProgress: Pick<FolderJob, 'jobId' | 'done' | 'total'>;
  /**
   * Leaves out the result; call getJob with the jobId to read it.
   */
  jobFinished: Pick<FolderJob, 'jobId' | 'status' | 'error'>;
}

export interface FolderGrantRequest {
  groupId: string;
  mode: LocalFolderGrantMode;
  packageId?: string;
  /** When absent, the folder picker opens. */
  absolutePath?: string;
}

/**
 * Omit acts at compile time only: it hides revokedAt from callers but does not delete it from an
 * object.
 */
export type ActiveFolderGrant = Omit<LocalFolderGrant, 'revokedAt'>;

export interface GrantedPath {
  grantId: string;
  /** Relative to the grant's root, "/"-separated. */
  relPath: string;
}

export interface FolderEntry {
  relPath: string;
  name: string;
  kind: 'file' | 'dir' | 'symlink';
  size: number;
  mtimeMs: number;
  inode: string;
}

/**
 * There is no kind for a rename, so a listener cannot recognise one from a single change.
 */
export interface FolderChange {
  relPath: string;
  kind: 'created' | 'modified' | 'deleted';
}

/**
 * blocks is present even when indexed is false, so test indexed and not the array.
 */
export interface IndexedFileBlocks {
  indexed: boolean;
  size?: number;
  mtimeMs?: number;
  blocks: LocalFolderBlock[];
}

export interface AssembleRequest extends GrantedPath {
  blocks: LocalFolderBlock[];
  mtimeMs?: number;
  mode?: number;
  /** The devices that may serve blocks; any that has opted in, when absent. */
  sources?: string[];
}

export interface FolderJob {
  jobId: string;
  kind: 'index' | 'assemble';
  status: 'running' | 'done' | 'error' | 'cancelled';
  /** Files for an index, blocks for an assemble. */
  done: number;
  total: number;
  error?: string;
  /**
   * The type does not link result to kind. Check kind first, and expect undefined, as the field is
   * optional.
   */
  result?: FolderIndexResult | AssembleResult;
}

export interface FolderIndexResult {
  files: number;
  rehashed: number;
  skipped: number;
  removed: number;
}

export interface AssembleResult {
  bytesPulled: number;
  bytesReused: number;
  /** The ids of the devices that served blocks. */
  sources: string[];
}
