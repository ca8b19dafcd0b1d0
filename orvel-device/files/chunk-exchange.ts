import { z } from 'zod';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import { isChunkHash } from '../../sdk/data/files/file-hash';
import { ChunkSearch } from './chunk-search';
import { CHUNK_CALL, type ChunkPeer, ChunkSource } from './chunk-source';
import type { HostChunkStorage } from './host-chunk-storage';

/** This device's side of one connection. */
export interface ChunkLink {
  /** Hand it every `files.chunk` that the peer sends, unparsed. */
  answer(request: unknown): Promise<Uint8Array | undefined>;
  dispose(): void;
}

/** The stores that a verified device may read now. Asked for every chunk, since roles change. */
export type ReadableStores = (peer: DeviceIdentity) => Promise<readonly string[]>;

/** Dials further devices of the store. A dial that succeeds has called `connect` by its end. */
export type SharerDialler = (storeId: string) => Promise<Promise<void>[]>;

const requestSchema = z.object({ hash: z.string(), storeId: z.string() });

/**
 * Fetches chunks from connected devices, and serves them ours. It knows no sockets. Each chunk is
 * asked for and served for one store, where both devices may read it: whoever knows the hash of a
 * chunk can list it in a store of theirs, and would otherwise get it from any device that has it.
 */
export class ChunkExchange {
  readonly #storage: HostChunkStorage;
  readonly #storeIdsReadableBy: ReadableStores;
  readonly #dialSharers?: SharerDialler;
  /** The connected devices, in the order in which they are asked. */
  readonly #sources = new Set<ChunkSource>();
  readonly #downloadsByKey = new Map<string, Promise<Uint8Array | undefined>>();

  constructor(
    storage: HostChunkStorage,
    storeIdsReadableBy: ReadableStores,
    dialSharers?: SharerDialler,
  ) {
    this.#storage = storage;
    this.#storeIdsReadableBy = storeIdsReadableBy;
    this.#dialSharers = dialSharers;
  }

  connect(peer: ChunkPeer): ChunkLink {
    const source = new ChunkSource(peer);
    this.#sources.add(source);
    return {
      answer: async (request) =>
        this.#sources.has(source) ? this.#serve(peer, request) : undefined,
      dispose: () => void this.#sources.delete(source),
    };
  }

  /** Keeps the chunk, for the file's store. Readers that want one at the same time share its download. */
  download(hash: string, storeId?: string): Promise<Uint8Array | undefined> {
    if (storeId === undefined || !isChunkHash(hash)) return Promise.resolve(undefined);
    const key = `${storeId}:${hash}`;
    const running = this.#downloadsByKey.get(key);
    if (running !== undefined) return running;
    const download = this.#download(hash, storeId).finally(() => this.#downloadsByKey.delete(key));
    this.#downloadsByKey.set(key, download);
    return download;
  }

  dispose(): void {
    this.#sources.clear();
  }

  /** Serves a chunk. A refusal looks like a chunk that we lack, or anybody could test whether we hold a known file. */
  async #serve(peer: DeviceIdentity, request: unknown): Promise<Uint8Array | undefined> {
    const { data } = requestSchema.safeParse(request);
    if (!data) throw new Error(`Malformed ${CHUNK_CALL} request`);
    const { hash, storeId } = data;
    const mayRead = (await this.#storeIdsReadableBy(peer)).includes(storeId);
    return mayRead ? this.#storage.ofStore(storeId).get(hash) : undefined;
  }

  /** Fetches a chunk from devices of the store, or of one that its file row was copied from. */
  async #download(hash: string, storeId: string): Promise<Uint8Array | undefined> {
    for (const sourceId of await this.#storage.owners.sourceIds(storeId, hash)) {
      const bytes = await this.#find(hash, sourceId);
      if (bytes) return bytes;
    }
    return undefined;
  }

  async #find(hash: string, storeId: string): Promise<Uint8Array | undefined> {
    const search = new ChunkSearch(hash, storeId);
    const bytes = await Promise.race([search.found, this.#askEveryone(search)]);
    if (bytes) await this.#storage.ofStore(storeId).put(hash, bytes);
    return bytes;
  }

  /** Asks the connected devices, then connects to others and asks those: chunks, unlike rows, are not passed on. */
  async #askEveryone(search: ChunkSearch): Promise<undefined> {
    const asked = new Set<ChunkSource>();
    await this.#askInTurn(search, asked);
    if (search.isOver) return;
    const dials = new Set(await this.#dialSharers?.(search.storeId));
    for (const dial of dials) void dial.then(() => dials.delete(dial));
    for (;;) {
      const isLastRound = dials.size === 0;
      const nextDial = Promise.race(dials);
      await this.#askInTurn(search, asked);
      if (isLastRound || search.isOver) break;
      await nextDial;
    }
    await search.whenAnswered();
  }

  async #askInTurn(search: ChunkSearch, asked: Set<ChunkSource>): Promise<void> {
    for (const source of [...this.#sources].filter((one) => !asked.has(one))) {
      asked.add(source);
      // Asking gives the hash away.
      const isReader = (await this.#storeIdsReadableBy(source.peer)).includes(search.storeId);
      if (search.isOver) return;
      if (!isReader || !this.#sources.has(source)) continue;
      await search.ask(source);
      if (search.isOver) return;
      // The device is asked last from now on: the file's next chunk is likely to be where this one is.
      if (this.#sources.delete(source)) this.#sources.add(source);
    }
  }
}
