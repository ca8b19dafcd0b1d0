import { environmentDelayMs } from '../../util/environment';

const MIB = 1024 * 1024;
const DAY_MS = 86_400_000;

export const FILE_CHUNK_SIZE = MIB;
export const FILE_MAX_CHUNKS = 1024;
export const FILE_MAX_SIZE = FILE_MAX_CHUNKS * FILE_CHUNK_SIZE;
export const FILE_MAX_SIZE_TEXT = `${FILE_MAX_SIZE / MIB} MiB`;
/** How many chunks are fetched or read ahead at a time. */
export const FILE_FETCH_WINDOW = 16;

export const FILE_RETENTION_MS = 30 * DAY_MS;
export const FILE_COLLECTION_GRACE_MS = 7 * DAY_MS;
export const FILE_CHUNK_FLOOR_MS = DAY_MS;

export interface FileCollectionDelays {
  /** How long a file that nothing references is kept, unless its group says otherwise. */
  retentionMs: number;
  /** Added to the retention, for references that are still on their way from another device. */
  graceMs: number;
  /** A younger chunk is never freed: it may belong to a file that is being saved. */
  chunkFloorMs: number;
}

export function fileCollectionDelays(): FileCollectionDelays {
  const delayMs = environmentDelayMs('ORVEL_FILE_COLLECTION_DELAY_MS');
  if (delayMs !== undefined) {
    return { retentionMs: delayMs, graceMs: delayMs, chunkFloorMs: delayMs };
  }
  return {
    retentionMs: FILE_RETENTION_MS,
    graceMs: FILE_COLLECTION_GRACE_MS,
    chunkFloorMs: FILE_CHUNK_FLOOR_MS,
  };
}

export function assertFileSizeFits(size: number): void {
  if (size > FILE_MAX_SIZE) throw new Error(`A file can be at most ${FILE_MAX_SIZE_TEXT}`);
}
