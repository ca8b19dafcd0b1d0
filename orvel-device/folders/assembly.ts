/*
 * Rebuilds one file of a granted folder from a list of blocks. A run opens the partial file kept
 * for the path, notes which blocks it lacks, fills these from this device or from peers, and moves
 * the result into place in the grant's turn. The map of missing blocks joins the steps: the first
 * check fills it, each finished write removes an entry, and filling ends when it is empty. Sizes
 * and counts add up in the instance, so it serves one run.
 */
import { constants } from 'node:fs';
import { type FileHandle, open, unlink } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  LOCAL_FOLDERS_ASSEMBLE_STALL_MS,
  LOCAL_FOLDERS_HAVE_BATCH,
  LOCAL_FOLDERS_RESERVED_DIR,
} from '../../sdk/contracts/system/local-folders';
import type {
  AssembleRequest,
  AssembleResult,
} from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderBlock, LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { batchesOf } from '../../sdk/util/batches';
import { assertRoomIn } from '../files/host-chunk-storage';
import type { BlockExchange } from './block-exchange';
import type { BlockIndex } from './block-index';
import { blockHashOf, isBlock } from './blocks';
import type { FolderGrants } from './grants';
import type { JobControl } from './jobs';
import { inFolder, type OpenFolder } from './open-folder';
import { readAt } from './reading';
import { splitPath } from './relative-path';
import { moveInto, type Place } from './trash';

export interface AssemblyServices {
  readonly grants: FolderGrants;
  readonly index: BlockIndex;
  readonly exchange: BlockExchange;
  /** Runs a change of the grant's folder when no other is under way. */
  inTurn(grant: LocalFolderGrant, change: () => Promise<void>): Promise<void>;
}

interface MissingBlock extends LocalFolderBlock {
  /**
   * Every place in the file where the block belongs, so a repeated block is fetched once. Blocks
   * A, B, A of 4, 2 and 4 bytes give A the offsets 0 and 6.
   */
  readonly offsets: number[];
}

const PARTIAL_NAMES = [LOCAL_FOLDERS_RESERVED_DIR, 'partial'];
const FIRST_RETRY_MS = 250;
const LAST_RETRY_MS = 10_000;
const PERMISSION_BITS = 0o777;

/** Writes one file from its blocks, in a partial file that takes its place when whole. A later run keeps what fits. */
export class Assembly {
  readonly #services: AssemblyServices;
  readonly #grant: LocalFolderGrant;
  readonly #request: AssembleRequest;
  readonly #job: JobControl;
  readonly #missingByKey = new Map<string, MissingBlock>();
  readonly #sourceIds = new Set<string>();
  #bytesPulled = 0;
  #size = 0;

  constructor(
    services: AssemblyServices,
    grant: LocalFolderGrant,
    request: AssembleRequest,
    job: JobControl,
  ) {
    this.#services = services;
    this.#grant = grant;
    this.#request = request;
    this.#job = job;
  }

  async run(): Promise<AssembleResult> {
    const partialName = partialNameOf(this.#request.relPath);
    this.#job.addProgress({ total: this.#request.blocks.length });
    const assemble = async (partials: OpenFolder) => {
      const file = await openPartial(partials, partialName);
      try {
        await this.#findMissing(file);
        await this.#fill(file);
        await this.#putInPlace(file, [partials, partialName]);
      } finally {
        // A failed or aborted run closes the partial file but leaves it there, and the next run
        // for the path checks its blocks.
        await file.close();
      }
    };
    await inFolder(this.#grant, PARTIAL_NAMES, assemble, {
      create: true,
      exact: true,
    });
    const bytesPulled = this.#bytesPulled;
    // A pulled block counts once, however many places it fills. If a 4-byte block fills both
    // halves of an 8-byte file, 4 bytes are pulled and 4 reused.
    return { bytesPulled, bytesReused: this.#size - bytesPulled, sources: [...this.#sourceIds] };
  }

  async #findMissing(file: FileHandle): Promise<void> {
    const { size: partialSize } = await file.stat();
    for (const block of this.#request.blocks) {
      this.#job.signal.throwIfAborted();
      const offset = this.#size;
      this.#size += block.size;
      // #size is already the end of this block. A partial file of 10 bytes can't hold the third of
      // three 4-byte blocks, which ends at 12, so that one isn't read.
      if (this.#size <= partialSize && isBlock(await readAt(file, offset, block.size), block)) {
        this.#job.addProgress({ done: 1 });
        continue;
      }
      const missing = this.#missingByKey.get(keyOf(block)) ?? { ...block, offsets: [] };
      missing.offsets.push(offset);
      this.#missingByKey.set(keyOf(block), missing);
    }
  }

  /** Asks again and again: the device that has a block may be connecting, or still indexing. */
  async #fill(file: FileHandle): Promise<void> {
    const missing = [...this.#missingByKey.values()];
    const missingBytes = missing.reduce((sum, { size, offsets }) => sum + size * offsets.length, 0);
    await assertRoomIn(this.#grant.absolutePath, missingBytes);
    let progressAt = performance.now();
    // The waits run 250, 500, 1000 and so on up to 8000 ms, then stay at 10000.
    for (let retryMs = FIRST_RETRY_MS; ; retryMs = Math.min(2 * retryMs, LAST_RETRY_MS)) {
      const missingBefore = this.#missingByKey.size;
      await this.#copyLocalBlocks(file);
      await this.#pullBlocks(file);
      const missingCount = this.#missingByKey.size;
      if (missingCount === 0) return;
      if (missingCount < missingBefore) progressAt = performance.now();
      // The limit runs from the last round that brought a block, not from the start, so a large
      // file may take longer in all.
      if (performance.now() - progressAt >= LOCAL_FOLDERS_ASSEMBLE_STALL_MS) {
        throw new Error(
          `Assembling timed out: no connected device has ${missingCount} of the blocks`,
        );
      }
      await this.#services.exchange.dialMembers(this.#grant.groupId);
      await sleep(retryMs, undefined, { signal: this.#job.signal });
    }
  }

  async #copyLocalBlocks(file: FileHandle): Promise<void> {
    const { grants, index } = this.#services;
    const sharing = await grants.ofGroup(this.#grant.groupId);
    for (const batch of batchesOf([...this.#missingByKey.values()], LOCAL_FOLDERS_HAVE_BATCH)) {
      const listed = new Set(
        await index.listedAmong(
          sharing,
          batch.map(({ hash }) => hash),
        ),
      );
      for (const block of batch.filter(({ hash }) => listed.has(hash))) {
        const bytes = await index.readBlock(sharing, block.hash);
        // A block that can't be read, or comes with another length, stays in the map for the peers
        // or the next round.
        if (bytes?.length === block.size) await this.#write(file, block, bytes);
      }
    }
  }

  async #pullBlocks(file: FileHandle): Promise<void> {
    if (this.#missingByKey.size === 0) return;
    const { exchange } = this.#services;
    const { groupId } = this.#grant;
    const wanted = [...this.#missingByKey.values()];
    const isWanted = (block: MissingBlock) => this.#missingByKey.has(keyOf(block));
    const peers = await exchange.peersOf(groupId, this.#request.sources);
    const turns = peers
      .toSorted((a, b) => a.latencyMs - b.latencyMs)
      .map((peer) => ({
        deviceId: peer.deviceId,
        pulled: peer.pull(groupId, wanted, isWanted, this.#job.signal),
      }));
    // A peer keeps its turn while it yields blocks. One that yields nothing goes to the back of
    // the queue, and one that is done leaves it. The loop may end with blocks still missing, and
    // #fill then decides on another round.
    for (let turn = turns.shift(); turn; turn = turns.shift()) {
      const { deviceId, pulled } = turn;
      let next = await pulled.next();
      for (; next.value; next = await pulled.next()) {
        const { block, bytes } = next.value;
        await this.#write(file, block, bytes);
        this.#bytesPulled += block.size;
        this.#sourceIds.add(deviceId);
      }
      if (!next.done) turns.push(turn); // an answer has brought nothing
    }
  }

  async #write(file: FileHandle, block: MissingBlock, bytes: Uint8Array): Promise<void> {
    await assertRoomIn(this.#grant.absolutePath); // many files at once may each have had room
    for (const offset of block.offsets) {
      this.#job.signal.throwIfAborted();
      // A write may take fewer bytes than it was given. After 6 of 10, the next starts at offset +
      // 6 with the remaining 4.
      for (let written = 0; written < bytes.length; ) {
        const rest = bytes.length - written;
        written += (await file.write(bytes, written, rest, offset + written)).bytesWritten;
      }
      this.#job.addProgress({ done: 1 });
    }
    this.#missingByKey.delete(keyOf(block));
  }

  async #putInPlace(file: FileHandle, partial: Place): Promise<void> {
    const grant = this.#grant;
    const { relPath, blocks, mtimeMs, mode } = this.#request;
    // An earlier, longer version may have left bytes past the end: a partial file of 12 bytes is
    // cut to 10 when the blocks add up to 10.
    await file.truncate(this.#size);
    // The system cuts a time to whole microseconds; half of one keeps it from falling short.
    if (mtimeMs !== undefined) await file.utimes(new Date(), (mtimeMs + 0.0005) / 1000);
    // The content must reach the disk before the move, or a crash could leave the real name on an
    // incomplete file.
    await file.sync();

    const { parentNames, name: givenName } = splitPath(relPath);
    const place = async (folder: OpenFolder) => {
      const name = await folder.spell(givenName);
      const replaced = await folder.stat(name);
      // The requested mode wins, then that of the regular file being replaced; without either, the
      // partial file's own mode stays. The mask drops the file type, so 0o100644 becomes 0o644.
      const newMode = mode ?? (replaced?.isFile() ? Number(replaced.mode) : undefined);
      if (newMode !== undefined) await file.chmod(newMode & PERMISSION_BITS);
      await moveInto(grant, partial, folder, name);
      await folder.sync();
      const placed = await folder.describe(name);
      if (placed) await this.#services.index.record(grant.grantId, [{ ...placed, blocks }]);
    };
    await this.#services.inTurn(grant, () => {
      // The wait for a turn can be long, and this is the last check before the folder changes.
      this.#job.signal.throwIfAborted();
      return inFolder(grant, parentNames, place, { create: true });
    });
  }
}

/** The name of a path's partial file: the same for every spelling of the path, and always of one length. */
export function partialNameOf(relPath: string): string {
  const { parentNames, name } = splitPath(relPath);
  // normalize gives composed and decomposed accents one form, and hashing makes a nested path a
  // single name in the one folder for partial files.
  return blockHashOf(Buffer.from([...parentNames, name].join('/').normalize()));
}

async function openPartial(partials: OpenFolder, name: string): Promise<FileHandle> {
  const path = partials.pathOf(name);
  const left = await partials.stat(name);
  // Writing to a link, soft or hard, would change a file that may lie anywhere.
  if (left && (!left.isFile() || left.nlink > 1n)) await unlink(path);
  // Without O_TRUNC the earlier bytes survive for #findMissing. O_NOFOLLOW makes the open fail if
  // the name has become a symbolic link since the check.
  return open(path, constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW);
}

/** Tells blocks apart by hash and size, so that a list which gives one hash two sizes can never be completed. */
function keyOf({ hash, size }: LocalFolderBlock): string {
  return `${hash}:${size}`;
}
