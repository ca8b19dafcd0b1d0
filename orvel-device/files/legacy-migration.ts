/*
 * Copies the chunks that local file rows list from the legacy folder into the database, and
 * records the run once it is verified. A survey of the stores gathers the needed hashes first;
 * then they are copied one by one, with a check for an abort before each. A problem in any store
 * means that nothing is copied.
 */
import type { ChunkMigrationResult } from '../../sdk/contracts/system/file-storage-shape';
import { hashBytes } from '../../sdk/crypto/hashes';
import { isRuntimeBundleFile } from '../../sdk/data/files/file-row';
import { errorMessage } from '../../sdk/util/errors';
import { nextTurn } from '../../sdk/util/timers';
import type { FileContext } from './context';
import type { HostChunkStorage } from './host-chunk-storage';
import { localStoreIds, openLocalStore } from './local-stores';
import { surveyStore } from './store-survey';

/** Copies the chunks that this account's rows list; the folder holds other accounts' too. */
export async function migrateLegacyChunks(context: FileContext): Promise<ChunkMigrationResult> {
  const { storage, signal } = context;
  const startedAt = storage.now();
  const { neededHashes, ...found } = await findNeededChunks(context);
  const counts = { alreadyStored: 0, copied: 0, missing: 0, corrupt: 0 };
  // With a store unread, the set of needed hashes may be incomplete, so the counts stay at zero.
  for (const hash of found.problems.length === 0 ? neededHashes : []) {
    await nextTurn();
    signal.throwIfAborted();
    counts[await migrateChunk(storage, hash)]++;
  }
  // Missing chunks do not stand in the way, as the folder has nothing to give for them: 7 copied,
  // 2 already stored and 1 missing is verified, but a single corrupt one is not.
  const verified = found.problems.length === 0 && counts.corrupt === 0;
  const needed = neededHashes.size;
  const result = { verified, ...found, needed, ...counts, startedAt, finishedAt: storage.now() };
  if (verified && storage.legacy.exists()) await storage.legacy.recordMigration(result);
  return result;
}

async function findNeededChunks({ sources, storage, disuse, signal }: FileContext) {
  const neededHashes = new Set<string>();
  const unusedBundleHashes = new Set<string>();
  const problems: string[] = [];
  const isFirst = storage.legacy.exists() && !storage.legacy.isMigrated();
  let contexts = 0;
  let files = 0;
  for (const storeId of localStoreIds(sources)) {
    // Outside the `try`, so that an abort ends the run here and is not noted as a problem of the
    // store.
    signal.throwIfAborted();
    try {
      const store = await openLocalStore(sources, storeId);
      const { pages } = await surveyStore(store, { disuse, now: storage.now() });
      for await (const page of pages) {
        files += page.length;
        for (const { file, state } of page) {
          const isUnused = state === 'waiting' || state === 'expired';
          const hashes = isUnused && isRuntimeBundleFile(file) ? unusedBundleHashes : neededHashes;
          for (const hash of file.chunkHashes ?? []) hashes.add(hash);
        }
        // Legacy chunks count for every store that lists them by now, as nobody knows whose they were.
        if (isFirst) {
          const hashes = page.flatMap(({ file }) => file.chunkHashes ?? []);
          await storage.ofStore(storeId).claim(hashes);
        }
      }
      contexts++;
    } catch (error) {
      problems.push(`${storeId}: ${errorMessage(error)}`);
    }
  }
  // A hash that a needed file lists as well is not skipped: if an unused bundle lists h1 and h2,
  // and another file h2, this counts 1.
  const skippedBundleChunks = [...unusedBundleHashes].filter(
    (hash) => !neededHashes.has(hash),
  ).length;
  return { problems, contexts, files, skippedBundleChunks, neededHashes };
}

/** Reads the copy back: on the strength of it, the folder will be deleted. */
async function migrateChunk(
  storage: HostChunkStorage,
  hash: string,
): Promise<'alreadyStored' | 'copied' | 'missing' | 'corrupt'> {
  // Asks the database alone. `storage.has` would copy the chunk from the folder itself, and it
  // would then count as already stored.
  const isStored = (await storage.storedAmong([hash])).size > 0;
  const outcome = isStored ? 'alreadyStored' : await storage.adopt(hash);
  if (outcome === 'missing' || outcome === 'corrupt') return outcome;
  const copy = await storage.get(hash);
  return copy && hashBytes(copy) === hash ? outcome : 'corrupt';
}
