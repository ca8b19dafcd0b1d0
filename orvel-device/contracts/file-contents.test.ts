/*
 * Runs the file tools against a booted device through contract consumers, with or without a
 * package id, and checks both their answers and what is left in the chunk store. The tests share
 * one device, so its personal store and its chunk count carry over from one test to the next. A
 * test that needs rows of its own joins or founds a group. Contents are measured in chunks, so
 * offsets and pieces are multiples of FILE_CHUNK_SIZE.
 */
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { after, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import {
  FILES_MAX_CALL_BYTES,
  type FilesContract,
  getFilesContractDefinition,
  readWholeFile,
  saveWholeFile,
} from '../../sdk/contracts/system/file-contents';
import { getFileStorageContractDefinition } from '../../sdk/contracts/system/file-storage';
import type { FileStorageContract } from '../../sdk/contracts/system/file-storage-shape';
import { getChunkStore } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { chunkDbPath } from '../../server/database/paths';
import { eventually } from '../../test/support/eventually';
import { contentOf } from '../../test/support/files';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { consumerIn } from '../../test/support/system-consumer';
import { MAX_OPEN_SAVES, SAVE_IDLE_LIMIT_MS } from '../files/context-files';

const device = await bootDevice();
after(device.close);

const filesIn = (context: DataContext, packageId?: string) =>
  consumerIn<FilesContract>(context, getFilesContractDefinition(), packageId).tools;
const storageIn = (context: DataContext) =>
  consumerIn<FileStorageContract>(context, getFileStorageContractDefinition()).tools;

test('a file that a Writer saves in pieces is read back, whole or by range, in its own store only', async (t) => {
  const files = filesIn(await device.joinAs(GroupMemberRole.Writer));
  const bytes = contentOf(17.5);
  const saved = await saveWholeFile(files, { name: 'film.mp4', mimeType: 'video/mp4', bytes });
  const { fileId } = saved;
  const description = { name: 'film.mp4', mimeType: 'video/mp4', fileSize: bytes.length };
  assert.deepEqual(saved, { ...description, fileId, fileHash: saved.fileHash });
  const { bytes: whole, ...read } = await readWholeFile(files.read, fileId);
  assert.deepEqual([Buffer.compare(whole, bytes), read], [0, description]);

  const loads = t.mock.method(await getChunkStore(), 'get');
  // Each row gives the offset, the length asked for, the length expected and the number of chunks
  // that may be loaded. Two bytes from the last byte of chunk 0 touch chunks 0 and 1, so two
  // loads. A length of 1e9 is cut to the call limit, which is eight chunks. No length means up to
  // the end or that limit. A read at the very end, or of zero bytes, is valid and loads nothing.
  for (const [offset, length, expectedLength, chunkCount] of [
    [FILE_CHUNK_SIZE - 1, 2, 2, 2],
    [0, 1e9, FILES_MAX_CALL_BYTES, 8],
    [bytes.length - 3, undefined, 3, 1],
    [bytes.length, 5, 0, 0],
    [7, 0, 0, 0],
  ] as const) {
    // The count has to start at zero for each range, or the loads of the row before would be
    // added.
    loads.mock.resetCalls();
    const range = (await files.read({ fileId, offset, length })).bytes;
    assert.equal(Buffer.compare(range, bytes.subarray(offset, offset + expectedLength)), 0);
    assert.equal(loads.mock.callCount(), chunkCount);
  }
  // An offset equal to the size gave an empty answer above; one byte further is an error.
  await assert.rejects(files.read({ fileId, offset: bytes.length + 1 }), /beyond file size/);
  await assert.rejects(files.read({ fileId, length: -1 }), /whole number of bytes/);
  // The file was saved in the group's store, so the personal store of the same device does not
  // find it.
  await assert.rejects(filesIn(device.personal).read({ fileId }), /not found/);
});

test('a Reader reads and lists, but neither saves nor collects', async () => {
  const group = await device.joinAs(GroupMemberRole.Reader);
  const file = await Files(device.personal).saveFile({ name: 'a.txt' }, 'abc');
  // A Reader may not save through the tools, so the row goes straight into the last source of the
  // group's chain. The chunks are already on the device from the save in the personal store, which
  // is what lets the read below succeed.
  const groupRows = dataSourceChain(Files(group).dataSource).at(-1);
  await groupRows?.save({ ...file }); // as synchronisation would bring it
  const { fileId } = file;
  const [files, storage] = [filesIn(group), storageIn(group)];
  assert.equal((await files.read({ fileId })).fileSize, 3);
  assert.deepEqual(
    (await storage.listFiles()).files.map((file) => file.fileId),
    [fileId],
  );
  assert.equal((await storage.getStatus()).collection.state, 'idle');
  for (const call of [
    () => files.save({ name: 'a', bytes: new Uint8Array(1) }),
    () => files.startSave({ name: 'a' }),
    storage.collect,
    storage.reindex,
    storage.migrate,
    storage.removeLegacyChunks,
  ]) {
    await assert.rejects(call(), /Permission denied/);
  }
});

test('whoever was removed from a group still reads and lists the files that they have of it', async () => {
  const atFounder = await foundGroup(await openPerson('Founder'));
  const group = await joinGroup(atFounder, device, GroupMemberRole.Writer);
  const bytes = contentOf(0.5);
  const { fileId } = await filesIn(group).save({ name: 'sea.jpg', bytes });
  const member = (await membershipOf(atFounder, device.userId))!;
  // Both the deleted mark and the role None go into one row. The founder signs it, and the device
  // then stores that signed row as it would one that came from the founder.
  const removal = { ...member, deleted: true, role: GroupMemberRole.None };
  await GroupMembers(group).save(await GroupMembers(atFounder).signAndSave(removal));

  assert.deepEqual(new Uint8Array((await filesIn(group).read({ fileId })).bytes), bytes);
  assert.equal((await storageIn(group).listFiles()).files[0]?.chunks, 'all');
  // What the removed user may still read is not open to a package that calls in the same group.
  await assert.rejects(filesIn(group, newid()).read({ fileId }), /Permission denied/);
  await assert.rejects(filesIn(group).save({ name: 'new', bytes }), /Permission denied/);
});

test("a save in pieces is its starter's alone, and once it has lost a piece it saves nothing", async (t) => {
  const group = await foundGroup(device);
  const packageId = newid();
  // Two packages in one data context: the session id alone must not be enough to use a save.
  const [files, others] = [filesIn(group, packageId), filesIn(group, newid())];
  const start = () => files.startSave({ name: 'a' });
  const bytes = new Uint8Array(3);

  const session = await start();
  await assert.rejects(others.appendSave({ ...session, bytes }), /has ended/);
  assert.deepEqual(await others.cancelSave(session), { cancelled: false });
  // A new consumer with the same package id goes on with the save, so a session is tied to the
  // package and not to the connection that began it.
  const reconnected = filesIn(group, packageId);
  assert.deepEqual(await reconnected.appendSave({ ...session, bytes }), { bytesWritten: 3 });
  assert.deepEqual(await files.cancelSave(session), { cancelled: true });
  assert.deepEqual(await files.cancelSave(session), { cancelled: false });

  const tooMany = new Uint8Array(FILES_MAX_CALL_BYTES + 1);
  await assert.rejects(files.save({ name: 'a', bytes: tooMany }), /at most 8388608 bytes/);
  const holed = await start();
  // A refused piece ends the whole save. Were it merely skipped, finishSave would store a file
  // with a hole in it.
  await assert.rejects(files.appendSave({ ...holed, bytes: tooMany }), /at most 8388608 bytes/);
  await assert.rejects(files.finishSave(holed), /has ended/);

  // The fake timers must be in place before the saves start, since a timeout set earlier would run
  // on the real clock and ignore the tick.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // The earlier sessions were cancelled or have ended, so all the places are free and exactly the
  // limit can be opened.
  const abandoned = await Promise.all(Array.from({ length: MAX_OPEN_SAVES }, start));
  await assert.rejects(start(), /At most 64 files/);
  t.mock.timers.tick(SAVE_IDLE_LIMIT_MS);
  await assert.rejects(files.finishSave(abandoned[0]!), /has ended/);
  // The idle saves have given back their places, or this start would be refused like the one
  // above.
  await start();
  assert.equal(await Files(group).count(), 0);
});

test('a save that fails or is broken off gives back its room, but no chunk that others need', async (t) => {
  const [files, storage] = [filesIn(device.personal), storageIn(device.personal)];
  // Counts the chunks of the whole store, including those of earlier tests, so the checks compare
  // with countBefore.
  const chunkCount = async () => (await storage.getStatus()).store.count;
  const countBefore = await chunkCount();
  const bytes = contentOf(6);
  const pieceOf = (from: number, to: number) =>
    bytes.subarray(from * FILE_CHUNK_SIZE, to * FILE_CHUNK_SIZE);
  // Pieces overlap on purpose: first holds chunk 0, slow holds chunk 1, and failing writes chunks
  // 0 to 3. Equal chunks are stored once, so the count grows by 4 and not by 6.
  const first = await files.save({ name: 'first', bytes: pieceOf(0, 1) });
  const slow = await files.startSave({ name: 'slow' });
  const failing = await files.startSave({ name: 'failing' });
  await files.appendSave({ ...failing, bytes: pieceOf(0, 4) });
  await files.appendSave({ ...slow, bytes: pieceOf(1, 2) });
  assert.equal(await chunkCount(), countBefore + 4);

  const chunks = await getChunkStore();
  const full = t.mock.method(chunks, 'put', () => Promise.reject(new Error('disk is full')));
  await assert.rejects(files.appendSave({ ...failing, bytes: pieceOf(4, 6) }), /disk is full/);
  // Chunks 2 and 3 belonged to the failed save alone and go. Chunk 0 stays for the file first and
  // chunk 1 for slow, which is still open and has no row yet.
  await eventually(async () => assert.equal(await chunkCount(), countBefore + 2));
  full.mock.restore();
  const { fileId } = await files.finishSave(slow);
  assert.deepEqual(new Uint8Array((await files.read({ fileId })).bytes), pieceOf(1, 2));
  assert.equal((await files.read({ fileId: first.fileId })).bytes.length, FILE_CHUNK_SIZE);

  const cancelled = await files.startSave({ name: 'cancelled' });
  await files.appendSave({ ...cancelled, bytes });
  await files.cancelSave(cancelled);
  // Here the chunks are written and only the row fails, so chunks 2 to 5 have to be taken back
  // afterwards.
  t.mock.method(Files(device.personal), 'saveFileRecord', () => Promise.reject(new Error('full')));
  await assert.rejects(files.save({ name: 'unlisted', bytes: pieceOf(2, 6) }), /full/);
  await eventually(async () => {
    const { store } = await storage.getStatus();
    assert.equal(store.count, countBefore + 2);
    assert.ok(
      statSync(chunkDbPath(device.userId)).size < 1.1 * store.bytes,
      'the disk has it back',
    );
  });
});

test('a saved file that no row refers to is collected in time', async (t) => {
  const group = await foundGroup(device);
  const storage = storageIn(group);
  await filesIn(group).save({ name: 'draft', bytes: contentOf(0.5) });
  const listed = async () =>
    (await storage.listFiles()).files.map(({ state, chunks }) => [state, chunks]);
  assert.deepEqual(await listed(), [['waiting', 'all']]);
  // With a delay of 0 the unused file need not wait. It still takes two rounds: one notes that
  // nothing refers to the file, the next frees its chunks.
  process.env.ORVEL_FILE_COLLECTION_DELAY_MS = '0';
  t.after(() => delete process.env.ORVEL_FILE_COLLECTION_DELAY_MS);
  for (const _round of ['noting it unused', 'freeing it']) await storage.collect();
  assert.deepEqual(await listed(), [['expired', 'none']]);
});
