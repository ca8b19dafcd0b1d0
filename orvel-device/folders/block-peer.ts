import {
  LOCAL_FOLDERS_GETBLOCKS_MAX_BLOCKS,
  LOCAL_FOLDERS_HAVE_BATCH,
} from '../../sdk/contracts/system/local-folders';
import type { LocalFolderBlock } from '../../sdk/data/packages/local-folders';
import { unlessAborted } from '../../sdk/util/abort';
import { batchesOf } from '../../sdk/util/batches';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import type { DeviceLink } from '../net/device-link';
import { isBlock } from './blocks';

/** `{ groupId, hashes }` → those of the hashes that the device has indexed. */
export const HAVE_CALL = 'blocks.have';
/** `{ groupId, hashes }` → for each hash in order its bytes or null; cut short at the byte limit. */
export const GET_CALL = 'blocks.get';

/** The bytes that are asked for at once. An answer has to arrive within the link's time limit. */
const BYTES_PER_REQUEST = 4 * 1024 * 1024;
/** Calls for no more go side by side, in 16 lines: a long way would else hold up thousands of small files one by one. */
const SMALL_REQUEST_BYTES = 64 * 1024;

/** A connected device, as one to ask for blocks. */
export class BlockPeer {
  readonly #link: DeviceLink;
  /** Large calls go one after another: the device answers one at a time, and those waiting there would run out of time. */
  readonly #calls = new KeyedQueue();

  constructor(link: DeviceLink) {
    this.#link = link;
  }

  get deviceId(): string {
    return this.#link.deviceId;
  }

  get latencyMs(): number {
    return this.#link.latencyMs;
  }

  /**
   * Gives those of the blocks that arrive with the right hash, as long as they are wanted, and nothing for an answer that
   * brings none: then it is another device's turn. One that fails gives no more.
   */
  async *pull<Block extends LocalFolderBlock>(
    groupId: string,
    blocks: readonly Block[],
    isWanted: (block: Block) => boolean,
    signal: AbortSignal,
  ): AsyncGenerator<{ block: Block; bytes: Uint8Array } | undefined> {
    for (const batch of batchesOf(blocks, LOCAL_FOLDERS_HAVE_BATCH)) {
      const asked = batch.filter(isWanted);
      const had = asked.length > 0 ? await this.#call(HAVE_CALL, groupId, asked, signal) : [];
      if (!had) return;
      const hadHashes = new Set(had);
      for (const request of requestsFor(asked.filter(({ hash }) => hadHashes.has(hash)))) {
        const wanted = request.filter(isWanted);
        if (wanted.length === 0) continue;
        const contents = await this.#call(GET_CALL, groupId, wanted, signal);
        if (!contents) return;
        let isInVain = true;
        for (const [position, block] of wanted.entries()) {
          const bytes = contents[position];
          if (!isBlock(bytes, block)) continue;
          isInVain = false;
          yield { block, bytes };
        }
        if (isInVain) yield undefined;
      }
    }
  }

  async #call(
    name: string,
    groupId: string,
    blocks: readonly LocalFolderBlock[],
    signal: AbortSignal,
  ): Promise<unknown[] | undefined> {
    const request = { groupId, hashes: blocks.map(({ hash }) => hash) };
    const byteCount = blocks.reduce((sum, { size }) => sum + size, 0);
    const line = byteCount <= SMALL_REQUEST_BYTES ? name + request.hashes[0]?.[0] : name;
    const call = this.#calls.run(line, () =>
      signal.aborted || !this.#link.isOpen ? undefined : this.#link.connection.emit(name, request),
    );
    const answer = await unlessAborted(
      call.catch(() => undefined),
      signal,
    );
    return Array.isArray(answer) ? answer : undefined;
  }
}

function* requestsFor<Block extends LocalFolderBlock>(
  blocks: readonly Block[],
): Generator<Block[]> {
  let request: Block[] = [];
  let byteCount = 0;
  for (const block of blocks) {
    request.push(block);
    byteCount += block.size;
    if (byteCount < BYTES_PER_REQUEST && request.length < LOCAL_FOLDERS_GETBLOCKS_MAX_BLOCKS)
      continue;
    yield request;
    request = [];
    byteCount = 0;
  }
  if (request.length > 0) yield request;
}
