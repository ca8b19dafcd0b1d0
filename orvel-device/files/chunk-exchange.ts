import { z } from 'zod';
import { hashBytes } from '../../sdk/crypto/hashes';
import type { ChunkStore } from '../../sdk/data/files/chunk-store';
import { isChunkHash } from '../../sdk/data/files/file-hash';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { errorMessage } from '../../sdk/util/errors';
import type { PeerIdentity } from '../sync/types';
import type { ChunkIndex } from './chunk-index';
import { CHUNK_CALL, type ChunkPeer, ChunkSource } from './chunk-source';

/** This device's side of one connection. */
export interface ChunkLink {
  /** Hand it every `files.chunk` that the peer sends, unparsed. */
  answer(request: unknown): Promise<Uint8Array | undefined>;
  dispose(): void;
}

/** The stores that a verified device may read now. Asked for every chunk, since roles change. */
export type ReadableStores = (peer: PeerIdentity) => Promise<readonly string[]>;

/** Dials further devices of the wanted stores. A dial that succeeds has called `connect` by its end. */
export type SharerDialler = (
  isWanted: (storeId: string) => Promise<boolean>,
) => Promise<Promise<void>[]>;

const requestSchema = z.object({ hash: z.string() });

/** Fetches chunks from connected devices, and serves them ours. It knows no sockets. */
export class ChunkExchange {
  readonly #store: ChunkStore;
  readonly #index: ChunkIndex;
  readonly #storeIdsReadableBy: ReadableStores;
  readonly #dialSharers?: SharerDialler;
  /** In the order of asking. */
  readonly #sources = new Set<ChunkSource>();
  readonly #downloadsByHash = new Map<string, Promise<Uint8Array | undefined>>();

  constructor(
    store: ChunkStore,
    index: ChunkIndex,
    storeIdsReadableBy: ReadableStores,
    dialSharers?: SharerDialler,
  ) {
    this.#store = store;
    this.#index = index;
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

  /** Stores what it answers. Readers that want one chunk at the same time share its download. */
  download(hash: string): Promise<Uint8Array | undefined> {
    const running = this.#downloadsByHash.get(hash);
    if (running !== undefined) return running;
    const download = this.#find(hash).finally(() => this.#downloadsByHash.delete(hash));
    this.#downloadsByHash.set(hash, download);
    return download;
  }

  dispose(): void {
    this.#sources.clear();
  }

  /** A refusal looks like a chunk we lack, or anybody could test whether we hold a known file. */
  async #serve(peer: PeerIdentity, request: unknown): Promise<Uint8Array | undefined> {
    const hash = requestSchema.safeParse(request).data?.hash;
    if (hash === undefined) throw new Error(`Malformed ${CHUNK_CALL} request`);
    return (await this.#isSharedWith(peer, hash)) ? this.#store.get(hash) : undefined;
  }

  /** Rows are passed on from device to device, chunks are not: the holder may be no neighbour. */
  async #find(hash: string): Promise<Uint8Array | undefined> {
    if (!isChunkHash(hash)) return undefined;
    const asked = new Set<ChunkSource>();
    const nearby = await this.#askInTurn(hash, asked);
    if (nearby || !this.#dialSharers) return nearby;

    const dials = new Set(await this.#dialSharers((storeId) => this.#isListedIn(storeId, hash)));
    for (const dial of dials) void dial.then(() => dials.delete(dial));
    for (;;) {
      const isLastRound = dials.size === 0;
      const nextDial = Promise.race(dials);
      const bytes = await this.#askInTurn(hash, asked);
      if (bytes || isLastRound) return bytes;
      await nextDial;
    }
  }

  async #askInTurn(hash: string, asked: Set<ChunkSource>): Promise<Uint8Array | undefined> {
    for (const source of [...this.#sources].filter((one) => !asked.has(one))) {
      asked.add(source);
      // Asking gives the hash away, and whoever knows a hash can list it in a store we share.
      if (!(await this.#isSharedWith(source.peer, hash)) || !this.#sources.has(source)) continue;
      const bytes = await source.request(hash);
      if (isChunk(bytes, hash)) {
        await this.#store.put(hash, bytes);
        return bytes;
      }
      // To the back: the file's next chunk is likely to be where this one is.
      if (this.#sources.delete(source)) this.#sources.add(source);
    }
    return undefined;
  }

  async #isSharedWith(peer: PeerIdentity, hash: string): Promise<boolean> {
    for (const storeId of await this.#storeIdsReadableBy(peer)) {
      if (await this.#isListedIn(storeId, hash)) return true;
    }
    return false;
  }

  async #isListedIn(storeId: string, hash: string): Promise<boolean> {
    try {
      return await this.#index.isListedIn(storeId, hash);
    } catch (error) {
      console.error(`Could not read the files of store ${storeId}: ${errorMessage(error)}`);
      return false;
    }
  }
}

function isChunk(bytes: unknown, hash: string): bytes is Uint8Array {
  return (
    bytes instanceof Uint8Array && bytes.length <= FILE_CHUNK_SIZE && hashBytes(bytes) === hash
  );
}
