/*
 * Builds one page of a store's files together with a summary of the whole store. It walks all
 * surveyed rows each time, since the totals include files before the cursor and beyond the page;
 * only rows that make the page are described, which costs a database lookup each.
 */
import type {
  FileListing,
  FileListingOptions,
  ListedFile,
} from '../../sdk/contracts/system/file-storage-shape';
import { isKeptFile, isLegacyFileId, isRuntimeBundleFile } from '../../sdk/data/files/file-row';
import type { FileContext } from './context';
import type { HostChunkStorage } from './host-chunk-storage';
import { localStoreIds, openLocalStore } from './local-stores';
import { type SurveyedFile, surveyStore } from './store-survey';

/** A page of a store's files in id order, as the collector sees them. Nothing is written. */
export async function listFiles(
  { sources, storage, disuse }: FileContext,
  storeId: string,
  { after = '', limit = 50 }: FileListingOptions = {},
): Promise<FileListing> {
  if (!localStoreIds(sources).includes(storeId))
    throw new Error(`No store ${storeId} on this device`);
  const store = await openLocalStore(sources, storeId);
  const { pages, problems, retentionMs } = await surveyStore(store, { disuse, now: storage.now() });
  // A limit of 0 becomes 1, and 500 becomes 200. With at least one file on a page, the cursor
  // always has a file to point to.
  const pageSize = Math.min(Math.max(limit, 1), 200);
  const listing: FileListing = {
    files: [],
    summary: { files: 0, bytes: 0, retentionMs, states: {} },
  };
  const { files, summary } = listing;
  for await (const page of pages) {
    for (const surveyed of page) {
      const { file, state } = surveyed;
      summary.files++;
      summary.bytes += file.fileSize;
      summary.states[state] = (summary.states[state] ?? 0) + 1;
      if (file.fileId <= after) continue;
      // The cursor is set only once a further file turns up. With a page size of 2 and files a to
      // d, c sets it to b, d sets it to b again, and the next call starts after b.
      if (files.length < pageSize) files.push(await describe(surveyed, problems, storage));
      else listing.nextCursor = files.at(-1)?.fileId;
    }
  }
  return listing;
}

async function describe(
  { file, state, use, expiresAt }: SurveyedFile,
  problems: readonly string[],
  storage: HostChunkStorage,
): Promise<ListedFile> {
  const { fileId, name, fileSize, mimeType, chunkHashes = [] } = file;
  const storedCount = (await storage.storedAmong(chunkHashes)).size;
  // Compares distinct hashes, as a file may list the same chunk twice. Without any hashes, only a
  // file of size 0 counts as complete; a larger one gets `none`.
  const hasAll = storedCount === new Set(chunkHashes).size && (storedCount > 0 || fileSize === 0);
  return {
    fileId,
    name,
    fileSize,
    mimeType,
    referenceCount: use?.count ?? 0,
    referenceTables: [...(use?.tableNames ?? [])],
    chunks: hasAll ? 'all' : storedCount > 0 ? 'some' : 'none',
    state,
    expiresAt,
    retainedReason: state === 'unindexed' ? problems.join('; ') : undefined,
    runtimeBundle: isRuntimeBundleFile(file),
    legacy: isLegacyFileId(fileId),
    kept: isKeptFile(file),
  };
}
