import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import { batchesOf } from '../../sdk/util/batches';
import { nextTurn } from '../../sdk/util/timers';
import type { FileContext } from './context';
import { CHUNKS_DELETED_AT_ONCE } from './host-chunk-storage';
import { localStoreIds, storeDatabase } from './local-stores';
import { filePages } from './row-pages';

/** Frees the leftovers that are due, but for those that a file row on this device lists, or a save has. */
export async function freeLeftovers(context: FileContext): Promise<void> {
  const { sources, storage, disuse, signal } = context;
  signal.throwIfAborted();
  const { leftovers } = storage;
  const now = storage.now();
  await disuse.leaveOutAbsence(now);
  const unlisted = new Set(await leftovers.dueBy(now));
  if (unlisted.size === 0) return;
  const listed: string[] = [];
  const spare = ({ chunkHashes = [] }: FileRow) => {
    for (const hash of chunkHashes) if (unlisted.delete(hash)) listed.push(hash);
  };
  const saves = sources.userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
    filesTableName,
    ({ data: { op, dataObject } }) => op !== 'delete' && spare(dataObject),
  );
  try {
    for (const storeId of localStoreIds(sources)) {
      for await (const page of filePages(storeDatabase(sources, storeId))) {
        signal.throwIfAborted();
        page.forEach(spare);
      }
    }
    for (const batch of batchesOf([...unlisted], CHUNKS_DELETED_AT_ONCE)) {
      // Nothing is awaited from here to the delete: in a fresh turn, every write so far has been heard of.
      await nextTurn();
      signal.throwIfAborted();
      const unused = batch.filter((hash) => unlisted.has(hash) && !leftovers.isInUse(hash));
      storage.deleteSync(unused, Number.POSITIVE_INFINITY);
    }
    await leftovers.forget(listed);
    await storage.database.takeInLog(); // until then, the disk has nothing of it back
  } finally {
    saves.unsubscribe();
  }
}
