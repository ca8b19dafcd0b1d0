import { downloadChunk, getChunkStore } from './chunk-registry';

/** A chunk for one of a store's files, from this device or from others. */
export type ChunkReader = (hash: string) => Promise<Uint8Array | undefined>;

/**
 * Reads for the user, who may see whatever is on this device. What it has for another store only is
 * fetched for this one too, so that the store's other readers can then have it from here.
 */
export function userChunkReader(storeId?: string): ChunkReader {
  return async (hash) => {
    const store = await getChunkStore();
    const own = storeId ? store.ofStore?.(storeId) : undefined;
    const held = await (own ?? store).get(hash);
    if (held) return held;
    const download = downloadChunk(hash, storeId);
    download.catch(() => {}); // surfaces below, unless the chunk was here
    return (own && (await store.get(hash))) ?? download;
  };
}

/** Reads for a package, which may pass on what it reads: only what this device has for the store. */
export function packageChunkReader(storeId: string): ChunkReader {
  return async (hash) => {
    const store = await getChunkStore();
    const own = store.ofStore?.(storeId) ?? store;
    return (await own.get(hash)) ?? downloadChunk(hash, storeId);
  };
}

/** Brings a chunk onto this device for a store. True when it is there, if only for another store. */
export async function fetchChunk(hash: string, storeId?: string): Promise<boolean> {
  const store = await getChunkStore();
  const own = (storeId && store.ofStore?.(storeId)) || store;
  if (await own.has(hash)) return true;
  const isFetched = await downloadChunk(hash, storeId).then(Boolean, () => false);
  return isFetched || (own !== store && store.has(hash));
}
