/*
 * Measures the indexing of local folders, and then the saving and reading of one large file, on a
 * device booted in this process. Indexing takes turns with plainly reading and hashing the same
 * files; saving and reading are held against direct calls to the chunk store. The parts run one
 * after another on the same device, and the read part needs the file that the save part left
 * behind.
 */
import { createHash, randomFillSync } from 'node:crypto';
import { createReadStream, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  FILES_MAX_CALL_BYTES,
  type FilesContract,
  getFilesContractDefinition,
  saveWholeFile,
} from '../sdk/contracts/system/file-contents';
import { getLocalFoldersContractDefinition } from '../sdk/contracts/system/local-folders';
import type { LocalFoldersContract } from '../sdk/contracts/system/local-folders-shape';
import { hashBytes } from '../sdk/crypto/hashes';
import { getChunkStore } from '../sdk/data/files/chunk-registry';
import { cutIntoChunks } from '../sdk/data/files/file-hash';
import { Files } from '../sdk/data/files/files-table';
import { folderWith, jobEnd, noise } from '../test/support/folders';
import { bootDevice } from '../test/support/running-device';
import { consumerIn } from '../test/support/system-consumer';
import { race, report, takeTurns, timeMs } from './measure';

const MIB = 1024 * 1024;
const ROUNDS = 3;

// Silences what the device logs while it works. The results still appear, because `report` writes
// to stdout directly.
console.log = () => {};
const device = await bootDevice();
await measureIndex('index 1 GiB in 16 files', 16, 64 * MIB, 3);
await measureIndex('index 5,000 files of 4 KiB', 5000, 4096);
await measureFiles();
await device.close();

async function measureIndex(name: string, fileCount: number, fileBytes: number, aim?: number) {
  const { tools } = consumerIn<LocalFoldersContract>(
    device.personal,
    getLocalFoldersContractDefinition(),
  );
  const root = folderWith();
  // One buffer is filled anew for each file, so the contents differ while the setup holds only one
  // file in memory.
  const contents = Buffer.alloc(fileBytes);
  for (let file = 0; file < fileCount; file++)
    writeFileSync(join(root, `${file}`), randomFillSync(contents));

  // The highest growth over all rounds, the warm-up included, as nothing sets it back. It must be
  // read after the turns are over.
  let growthBytes = 0;
  async function index(): Promise<number> {
    // Each round asks for its grant and gives it back outside the clock, so only the job itself is
    // timed.
    const { grantId } = await tools.requestGrant({
      groupId: device.userId,
      mode: 'readwrite',
      absolutePath: root,
    });
    const before = process.memoryUsage.rss();
    // A timer fires only when the event loop is free, so a peak within a long synchronous stretch
    // can slip between two samples.
    const sampler = setInterval(() => {
      growthBytes = Math.max(growthBytes, process.memoryUsage.rss() - before);
    }, 20);
    const ms = await timeMs(async () => {
      // A failed job must throw here, or its early end would pass for a fast round.
      const { error } = await jobEnd(tools, tools.index({ grantId }));
      if (error) throw new Error(error);
    });
    clearInterval(sampler);
    await tools.revokeGrant({ grantId });
    return ms;
  }
  async function readAndHash(): Promise<void> {
    for (const file of readdirSync(root)) {
      const hash = createHash('sha256');
      // Large files are read in pieces of 4 MiB, so 16 for a file of 64 MiB; a file of 4 KiB comes
      // in one.
      const highWaterMark = Math.min(fileBytes, 4 * MIB);
      for await (const piece of createReadStream(join(root, file), { highWaterMark }))
        hash.update(piece);
      hash.digest();
    }
  }
  const timing = await takeTurns(index, () => timeMs(readAndHash), ROUNDS);
  report({ name: `${name} (memory +${Math.round(growthBytes / MIB)} MiB)`, aim, ...timing });
}

async function measureFiles(): Promise<void> {
  const { tools } = consumerIn<FilesContract>(device.personal, getFilesContractDefinition());
  const store = await getChunkStore();
  // Both sides draw from this one counter, so neither gets contents that the other has already
  // stored. With the warm-up, four turns use the seeds 0 to 7.
  let seed = 0;
  let fileId = '';

  // New contents each time: a chunk that is stored already is not written again.
  async function save(): Promise<number> {
    const bytes = noise(256, seed++);
    return timeMs(async () => {
      ({ fileId } = await saveWholeFile(tools, { name: 'large', bytes }));
    });
  }
  async function insertChunks(): Promise<number> {
    // Cutting and hashing are done before the clock starts, which leaves the bare side nothing but
    // the store's own writes.
    const chunks = [...cutIntoChunks(noise(256, seed++))].map(
      (chunk) => [hashBytes(chunk), chunk] as const,
    );
    return timeMs(async () => {
      for (const [hash, chunk] of chunks) await store.put(hash, chunk);
    });
  }
  const per: [number, string] = [256, 'MiB'];
  report({
    name: 'save 256 MiB through Files',
    aim: 2,
    per,
    ...(await takeTurns(save, insertChunks, ROUNDS)),
  });

  // `fileId` is that of the last save, so this has to come after the save rounds. The hashes are
  // looked up once, outside the timing.
  const { fileSize, chunkHashes = [] } = (await Files(device.personal).get(fileId))!;
  async function read(): Promise<void> {
    for (let offset = 0; offset < fileSize; offset += FILES_MAX_CALL_BYTES)
      await tools.read({ fileId, offset });
  }
  // Fetches the chunks of the same file one by one, without putting them together.
  async function selectChunks(): Promise<void> {
    for (const hash of chunkHashes) await store.get(hash);
  }
  report({
    name: 'read 256 MiB through Files',
    aim: 2,
    per,
    ...(await race(read, selectChunks, ROUNDS)),
  });
}
