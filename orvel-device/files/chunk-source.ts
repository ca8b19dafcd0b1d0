import { errorMessage } from '../../sdk/util/errors';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import type { PeerIdentity } from '../sync/types';

/** `{ hash, storeId }` → the chunk's bytes, or nothing. */
export const CHUNK_CALL = 'files.chunk';

export interface ChunkPeer extends PeerIdentity {
  /** Fails with "files.chunk timed out …" when the device stays silent. */
  call(name: typeof CHUNK_CALL, request: unknown): Promise<unknown>;
}

/** Enough to fill a link. More would only make changes wait behind megabytes of file. */
const REQUESTS_AT_ONCE = 4;
const NO_ANSWER = `${CHUNK_CALL} timed out`;

/** A connected device, as one to ask for chunks. */
export class ChunkSource {
  readonly peer: ChunkPeer;
  readonly #lines = new KeyedQueue<number>();
  #requestCount = 0;
  #timeoutCount = 0;

  constructor(peer: ChunkPeer) {
    this.peer = peer;
  }

  /** Whatever the device answers, unchecked; nothing when it fails or stays silent. */
  request(hash: string, storeId: string): Promise<unknown> {
    const timeoutCount = this.#timeoutCount;
    return this.#lines.run(this.#requestCount++ % REQUESTS_AT_ONCE, async () => {
      // Those that waited behind a silence go on to the next device, not into one of their own.
      if (timeoutCount !== this.#timeoutCount) return undefined;
      try {
        return await this.peer.call(CHUNK_CALL, { hash, storeId });
      } catch (error) {
        if (errorMessage(error).startsWith(NO_ANSWER)) this.#timeoutCount++;
        return undefined;
      }
    });
  }
}
