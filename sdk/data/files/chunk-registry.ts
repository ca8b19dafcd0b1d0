import { processState } from '../../util/process-slot';
import type { ChunkStore } from './chunk-store';

/** Fetches a chunk from other devices for a file of that store, and keeps it. Nothing when none of them has it. */
export type ChunkDownloader = (hash: string, storeId?: string) => Promise<Uint8Array | undefined>;

interface ChunkRegistry {
  store?: ChunkStore;
  downloader?: ChunkDownloader;
  waiters: ((store: ChunkStore) => void)[];
}

const registry = processState<ChunkRegistry>('@orvel-app/orvel-sdk/chunk-registry', () => ({
  waiters: [],
}));

export function setChunkStore(store: ChunkStore): void {
  registry.store = store;
  for (const resolve of registry.waiters.splice(0)) resolve(store);
}

/** Waits for the boot, however long that takes. */
export async function getChunkStore(): Promise<ChunkStore> {
  return registry.store ?? new Promise((resolve) => registry.waiters.push(resolve));
}

export function setChunkDownloader(downloader: ChunkDownloader): void {
  registry.downloader = downloader;
}

export async function downloadChunk(
  hash: string,
  storeId?: string,
): Promise<Uint8Array | undefined> {
  return registry.downloader?.(hash, storeId);
}

/** Notes that the chunks belong to a store, when a file row is written there. The window has none and leaves it to the host. */
export async function claimChunks(
  hashes: readonly string[] = [],
  storeId?: string,
  copiedFromStoreId?: string,
): Promise<void> {
  if (storeId) await registry.store?.ofStore?.(storeId).claim(hashes, copiedFromStoreId);
}

export function resetChunkStore(): void {
  registry.store = undefined;
  registry.downloader = undefined;
  registry.waiters = [];
}
