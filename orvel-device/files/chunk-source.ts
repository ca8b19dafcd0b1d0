import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import { errorMessage } from '../../sdk/util/errors';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { withTimeout } from '../../sdk/util/timers';

/** `{ hash, storeId }` → the chunk's bytes, or nothing. */
export const CHUNK_CALL = 'files.chunk';

export interface ChunkPeer extends DeviceIdentity {
  /** Fails with "files.chunk timed out …" when the device stays silent. */
  call(name: typeof CHUNK_CALL, request: unknown): Promise<unknown>;
  bytesReceived?(): number;
}

/** The requests to one device at once. They fill a link; with more, changes would wait behind megabytes of file. */
const REQUESTS_AT_ONCE = 4;
const NO_ANSWER = `${CHUNK_CALL} timed out`;

/** Time for a piece of a chunk on a slow line. */
const SILENCE_MS = 3000;
/** A device that has sent less within `SILENCE_MS` counts as silent. Pings and notices come to less. */
const SIGN_OF_LIFE_BYTES = 8 * 1024;
/** How long an answer may take: as long as all requests at once on a line of 60 kB a second. */
const LONGEST_WAIT_MS = 120_000;
/** How long a device's first chunk may take: anybody can keep a line busy with something else. */
const LONGEST_FIRST_WAIT_MS = 18_000;

/** A connected device, as one to ask for chunks. */
export class ChunkSource {
  readonly peer: ChunkPeer;
  /** Whether the device has sent a chunk lately, so that what keeps its line busy is likely to be the next one. */
  hasSentChunk = false;
  readonly #lines = new KeyedQueue<number>();
  #requestCount = 0;
  #timeoutCount = 0;

  constructor(peer: ChunkPeer) {
    this.peer = peer;
  }

  /** Whatever the device answers, unchecked; nothing when it fails, stays silent or need not be asked. */
  request(hash: string, storeId: string, isNeeded: () => boolean): Promise<unknown> {
    const timeoutCount = this.#timeoutCount;
    return this.#lines.run(this.#requestCount++ % REQUESTS_AT_ONCE, async () => {
      // A request that waited behind one that timed out is given up, so that the next device is asked at once.
      if (timeoutCount !== this.#timeoutCount || !isNeeded()) return undefined;
      try {
        return await this.peer.call(CHUNK_CALL, { hash, storeId });
      } catch (error) {
        if (errorMessage(error).startsWith(NO_ANSWER)) this.#timeoutCount++;
        return undefined;
      }
    });
  }

  /** Whether others should be asked too, since next to nothing comes. On a slow line, each would bring every chunk. */
  async isSilentUntil(answer: Promise<unknown>): Promise<boolean> {
    const bytesReceived = () => this.peer.bytesReceived?.() ?? 0;
    const longestWaitMs = () => (this.hasSentChunk ? LONGEST_WAIT_MS : LONGEST_FIRST_WAIT_MS);
    for (let waitedMs = 0; waitedMs < longestWaitMs(); waitedMs += SILENCE_MS) {
      const receivedBefore = bytesReceived();
      const isAnswered = await withTimeout(answer, SILENCE_MS, 'No answer').then(
        () => true,
        () => false,
      );
      if (isAnswered) return false;
      if (bytesReceived() - receivedBefore < SIGN_OF_LIFE_BYTES) break;
    }
    this.hasSentChunk = false;
    return true;
  }
}
