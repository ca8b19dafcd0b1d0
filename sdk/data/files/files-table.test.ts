/*
 * Runs the files table of a test user against chunks held in memory, from saving and streaming to
 * reading, fetching and deleting. Each test starts with a new empty chunk store, while the user
 * and the table's rows are shared by all of them, so tests find their own rows by id. Failures are
 * brought about by mocking one method for one call or by a downloader that lacks a chunk. Several
 * tests leave promises unawaited on purpose, to prove that calls keep their order.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import { installHostCodecs } from '../../../orvel-device/native/codecs';
import { contentOf } from '../../../test/support/files';
import { openTestUser } from '../../../test/support/user-context';
import { hashBytes } from '../../crypto/hashes';
import { newid } from '../../util/ids';
import { nextTurn } from '../../util/timers';
import {
  getChunkStore,
  resetChunkStore,
  setChunkDownloader,
  setChunkStore,
} from './chunk-registry';
import { computeFileHash, cutIntoChunks, fileHashOf } from './file-hash';
import { Files } from './files-table';
import { FILE_CHUNK_SIZE, FILE_MAX_SIZE, fileCollectionDelays } from './limits';
import { MemoryChunkStore } from './memory-chunk-store';
import { FileReadStream } from './read-stream';

// The codecs are installed before the user is opened, and both happen once for all tests.
installHostCodecs();
const user = await openTestUser();
const files = Files(user.userContext.userDataContext);
let store: MemoryChunkStore;

beforeEach(() => {
  resetChunkStore();
  store = new MemoryChunkStore();
  setChunkStore(store);
});

test('a file comes back as it was saved, cut at each MiB', async () => {
  const sha256 = (data: Uint8Array | string) =>
    createHash('sha256').update(data).digest('base64url');
  for (const [size, chunkCount] of [
    [0, 0],
    [FILE_CHUNK_SIZE, 1],
    [FILE_CHUNK_SIZE + 1, 2],
  ] as const) {
    const bytes = contentOf(size / FILE_CHUNK_SIZE);
    const file = await files.saveFile({ name: 'data' }, bytes);
    // At exactly 1 MiB the second piece is empty, and at 0 bytes both are. Cutting the list to the
    // chunk count drops them, as an empty piece is no chunk.
    const pieces = [bytes.subarray(0, FILE_CHUNK_SIZE), bytes.subarray(FILE_CHUNK_SIZE)];
    const hashes = pieces.slice(0, chunkCount).map(sha256);

    // The file hash is the SHA-256 of the chunk hashes written as a JSON list. The template joins
    // them with commas, so two chunks give ["h1","h2"] and an empty file gives [].
    assert.deepEqual(await files.get(file.fileId), {
      ...{ fileId: file.fileId, name: 'data', fileSize: size, mimeType: '', keep: true },
      ...{ chunkHashes: hashes, fileHash: sha256(`[${hashes.map((hash) => `"${hash}"`)}]`) },
    });
    assert.equal(computeFileHash(bytes), file.fileHash);
    assert.deepEqual(await files.getFileContents(file.fileId), bytes);
    assert.equal(await files.fetchFile(file.fileId), true);
  }
  assert.equal(await files.getFileContents(newid()), undefined);
});

test('the same file is one row; only a bundle is written again, deleted and brought back', async () => {
  const letter = await files.saveFile({ name: '\uFEFF\uFEFFle\ud800\0.exe' }, 'Dear…');
  const bundle = { name: `${newid()}-package.bundle.js`, mimeType: 'application/javascript' };
  const saveBundle = () => files.saveFile({ ...bundle, keep: false }, 'code');
  const changeCount = (recordId: string) =>
    user.databaseOf().allSync('SELECT 1 FROM ChangeTrackingV2 WHERE recordId = ?', [recordId])
      .length;

  assert.deepEqual(await files.saveFile({ name: 'le\uFFFD' }, 'Dear…'), letter);
  // The second save found the row and returned it without writing, so only one change is tracked.
  assert.equal(changeCount(letter.fileId), 1);
  // keep is part of what the id is derived from, so the same name and bytes make a second row.
  // Having keep false doesn't make it deletable, since it is no bundle.
  const loose = await files.saveFile({ name: letter.name, keep: false }, 'Dear…');
  assert.notEqual(loose.fileId, letter.fileId);
  await assert.rejects(files.deleteFile(loose.fileId), /Files: a file can't be deleted/);
  await assert.rejects(files.saveFileRecord({ ...letter, name: 'x' }), /a file can't change/);

  const { fileId } = await saveBundle();
  await saveBundle();
  // A bundle is saved again even though its row stands, which adds a second change.
  assert.equal(changeCount(fileId), 2);
  await files.deleteFile(fileId);
  assert.equal(await files.get(fileId), undefined);
  await saveBundle();
  assert.equal((await files.get(fileId))?.name, bundle.name);
});

test('rows cannot be written past the rules', async () => {
  const row = await files.saveFile({ name: 'row' }, 'row');
  await assert.rejects(files.insert(row), /^Error: Direct inserts forbidden/);
  await assert.rejects(files.update(row), /^Error: Direct updates forbidden/);
  await assert.rejects(files.bulkSave([row]), /^Error: Direct saves forbidden/);
  await assert.rejects(files.delete(row), /^Error: Direct deletes forbidden/);

  const fileId = newid();
  // A random id isn't checked against the content, so two different rows can claim it. Both saves
  // start before either is awaited, and the later one must fail rather than answer with the
  // other's row.
  const saves = ['one', 'other'].map((name) => files.saveFileRecord({ ...row, fileId, name }));
  await assert.rejects(saves[1]!, /a file can't change/);
  assert.deepEqual(await files.get(fileId), await saves[0]);
});

test('writes that are not awaited, from one reused buffer, keep their order', async () => {
  const bytes = contentOf(3.3);
  // 300,001 doesn't divide a chunk evenly, so pieces straddle chunk borders. The 3.3 MiB take
  // twelve writes and end up as four chunks.
  const buffer = Buffer.alloc(300_001);
  const stream = files.createWriteStream({ name: 'stream' });
  const writes: Promise<void>[] = [];
  for (let start = 0; start < bytes.length; start += buffer.length) {
    const piece = bytes.subarray(start, start + buffer.length);
    // This overwrites the bytes of the previous write, which may still be pending. The stream has
    // to take its own copy before `write` returns.
    buffer.set(piece);
    writes.push(stream.write(buffer.subarray(0, piece.length)));
  }
  // Finalizing is asked for while writes are pending. Those made before it still count, and one
  // made after it is refused.
  const finalizing = stream.finalize();
  await assert.rejects(stream.write(buffer), /Cannot write to finalized stream/);
  await Promise.all(writes);

  assert.deepEqual(await files.getFileContents((await finalizing).fileId), bytes);
  assert.deepEqual([stream.getChunkCount(), stream.isFinalized()], [4, true]);
  await assert.rejects(stream.finalize(), /Stream already finalized/);
  await assert.rejects(stream.abort(), /Cannot abort finalized stream/);
});

test('a stream goes on after the store or the row failed, and loses nothing', async (t) => {
  const bytes = contentOf(2.5);
  const stream = files.createWriteStream({ name: 'retried' });
  const fail = () => Promise.reject(new Error('disk full'));
  // Each mock fails once and then lets the real method through. The first write passes 1 MiB and
  // so hits the store failure, which leaves the row failure for `finalize`.
  t.mock.method(store, 'put', fail, { times: 1 });
  t.mock.method(files, 'saveFileRecord', fail, { times: 1 });

  await assert.rejects(stream.write(bytes.subarray(0, 1_500_000)), /disk full/);
  await assert.rejects(stream.finalize(), /disk full/);
  assert.equal(stream.isFinalized(), false);
  // Only the rest is written. The 1,500,000 bytes of the failed write were kept by the stream, and
  // passing them again would put them in twice.
  await stream.write(bytes.subarray(1_500_000));
  assert.deepEqual(await files.getFileContents((await stream.finalize()).fileId), bytes);
});

test('an aborted stream takes nothing more', async () => {
  const stream = files.createWriteStream({ name: 'aborted' });
  const write = stream.write(contentOf(2));
  await stream.abort();
  // The pending write resolves rather than rejects, though its chunks no longer count.
  await write;
  assert.equal(stream.getChunkCount(), 0);
  await assert.rejects(stream.write(Uint8Array.of(1)), /Cannot write to aborted stream/);
  await assert.rejects(stream.finalize(), /Cannot finalize aborted stream/);
});

test('a file takes 1 GiB and not a byte more', async () => {
  const stream = files.createWriteStream({ name: 'largest' });
  // All chunks of this piece are equal, so the memory store keeps a single 1 MiB entry for the
  // whole GiB. It takes 128 writes to reach the limit.
  const piece = new Uint8Array(8 * FILE_CHUNK_SIZE);
  while (stream.getBytesWritten() < FILE_MAX_SIZE) await stream.write(piece);
  await assert.rejects(stream.write(Uint8Array.of(1)), /A file can be at most 1024 MiB/);
  // The refused byte leaves the stream usable and its size unchanged.
  assert.equal((await stream.finalize()).fileSize, FILE_MAX_SIZE);
});

test('a read stream reads across chunks from wherever it is moved to', async () => {
  const bytes = contentOf(2.5);
  const stream = new FileReadStream(await files.saveFile({ name: 'video' }, bytes));
  const start = FILE_CHUNK_SIZE - 3;
  await stream.seek(start);
  // The first read takes 3 bytes of chunk 0 and 7 of chunk 1. The second goes from there to byte 7
  // of chunk 2, and the third gets the 524,281 bytes left.
  assert.deepEqual(await Promise.all([stream.read(10), stream.read(), stream.read()]), [
    bytes.subarray(start, start + 10),
    bytes.subarray(start + 10, start + 10 + FILE_CHUNK_SIZE),
    bytes.subarray(start + 10 + FILE_CHUNK_SIZE),
  ]);
  assert.deepEqual([stream.isEOF(), await stream.read()], [true, undefined]);
  assert.deepEqual(await stream.readAll(), bytes);

  // Moving to the very end is allowed and leaves nothing to read. One byte further is an error.
  await stream.seek(bytes.length);
  assert.deepEqual([stream.isEOF(), stream.getBytesRemaining()], [true, 0]);
  await assert.rejects(stream.seek(bytes.length + 1), /Seek position beyond file size/);
  await assert.rejects(stream.seek(-1), /Seek position cannot be negative/);
});

test('chunks are downloaded a little ahead, and a missing one fails only its own read', async () => {
  const chunks = cutIntoChunks(contentOf(4));
  const hashes = chunks.map(hashBytes);
  const asked: number[] = [];
  let missing = 1;
  setChunkDownloader(async (hash) => {
    asked.push(hashes.indexOf(hash));
    return hash === hashes[missing] ? undefined : chunks[hashes.indexOf(hash)];
  });
  const stream = new FileReadStream(legacyRow(hashes, 4 * FILE_CHUNK_SIZE));

  assert.deepEqual(await stream.read(5), chunks[0]!.subarray(0, 5));
  await nextTurn();
  // With the default of two chunks, reading 5 bytes also asks for chunk 1. That load fails unseen,
  // because nothing has read the chunk yet.
  assert.deepEqual(asked, [0, 1]);
  // From position 5 a full-length read needs the first 5 bytes of chunk 1, so it fails and the
  // position stays at 5.
  await assert.rejects(stream.read(), {
    message: new RegExp(`^No connected device .*${hashes[1]}`),
  });
  // No hash has the index -1, so from here on every chunk can be had.
  missing = -1;
  assert.deepEqual(await stream.read(FILE_CHUNK_SIZE - 5), chunks[0]!.subarray(5));
  assert.deepEqual(await stream.read(), chunks[1]);
});

test('a missing or altered chunk reads as nothing, a broken row as a failure', async () => {
  const bytes = Uint8Array.of(1, 2, 3);
  const hash = hashBytes(bytes);
  const readAll = (changes: object, skipVerification = false) =>
    new FileReadStream({ ...legacyRow([hash], 3), ...changes }, 2, skipVerification).readAll();
  assert.equal(await readAll({}), undefined);

  // The store doesn't compare bytes with their hash, so altered bytes can lie under the right one.
  // The reader has to notice.
  await store.put(hash, Uint8Array.of(1, 2, 4));
  assert.equal(await readAll({}), undefined);
  assert.deepEqual(await readAll({ fileHash: 'other' }, true), Uint8Array.of(1, 2, 4));
  await assert.rejects(
    readAll({ fileHash: 'other' }),
    /File integrity check failed for .*expected other/,
  );
  await assert.rejects(readAll({ chunkHashes: undefined }), /has no chunk list/);
  // The chunk holds 3 bytes and the row claims 4, so the read goes on to a chunk that isn't
  // listed.
  await assert.rejects(readAll({ fileSize: 4 }, true), /Chunk index 1 out of bounds/);
});

test('fetching goes window by window, and on past a chunk that cannot be had', async () => {
  // Made-up hashes pass because the row has a legacy id. Forty chunks make windows of 16, 16 and
  // 8.
  const hashes = Array.from({ length: 40 }, (_, index) => `chunk${index}`);
  const { fileId } = await files.saveFileRecord(legacyRow(hashes, 40 * FILE_CHUNK_SIZE));
  await store.put('chunk39', Uint8Array.of(1));
  let [running, most, asked] = [0, 0, 0];
  setChunkDownloader(async (hash) => {
    asked++;
    // Each download stays open for a turn, so those of one window overlap and the peak can be
    // measured.
    most = Math.max(most, ++running);
    await nextTurn();
    running--;
    if (hash === 'chunk3') throw new Error('link lost');
    return Uint8Array.of(1);
  });
  // chunk39 is already in the store, which leaves 39 to ask for. chunk3 fails in the first window,
  // and the later windows are still fetched.
  assert.deepEqual([await files.fetchFile(fileId), asked, most], [false, 39, 16]);
  // With no chunks listed but a size of 1 there is nothing to fetch, and the file still doesn't
  // count as complete.
  assert.equal(await files.fetchFile((await files.saveFileRecord(legacyRow([], 1))).fileId), false);
});

test('whoever asks for the chunk store before the boot waits for it', async () => {
  resetChunkStore();
  const waiting = getChunkStore();
  setChunkStore(store);
  assert.equal(await waiting, store);
});

test('one setting replaces all collection delays, unless it is no delay', (t) => {
  t.after(() => delete process.env.ORVEL_FILE_COLLECTION_DELAY_MS);
  const defaults = [2_592_000_000, 604_800_000, 86_400_000];
  // Only '0' counts as a delay here. The blank needs care, since `Number(' ')` is 0 in JavaScript
  // and would wrongly switch all delays off.
  for (const setting of ['0', '-5', 'abc', ' ', 'Infinity']) {
    process.env.ORVEL_FILE_COLLECTION_DELAY_MS = setting;
    assert.deepEqual(Object.values(fileCollectionDelays()), setting === '0' ? [0, 0, 0] : defaults);
  }
});

/**
 * The random id and the matching file hash let any chunk list through, so tests can name chunks
 * that were never stored.
 */
function legacyRow(chunkHashes: string[], fileSize: number) {
  return { fileId: newid(), name: 'old', fileSize, fileHash: fileHashOf(chunkHashes), chunkHashes };
}
