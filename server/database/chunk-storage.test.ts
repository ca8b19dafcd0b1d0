/*
 * Exercises chunk storage on real files: encryption, reclaimed space, damage and salvage, a full
 * disk, and the move out of the legacy folder. Tests build a storage for a new user, often harm or
 * replace bytes on disk behind its back, and then read through the same storage to see what
 * survived. Storages are closed before their file is inspected or spoilt, and they open it again
 * on the next use. The helpers at the end make accounts, legacy chunks and damage.
 */
import assert from 'node:assert/strict';
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  promises,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { hashBytes } from '../../sdk/crypto/hashes';
import { computeFileHash } from '../../sdk/data/files/file-hash';
import { Files } from '../../sdk/data/files/files-table';
import { newDbSecret } from '../../sdk/identity/credential-record';
import { newid } from '../../sdk/util/ids';
import { TEST_DB_SECRET } from '../../test/support/database';
import { contentOf, testFileService } from '../../test/support/files';
import { enterScratchHome } from '../../test/support/scratch';
import { openTestUser } from '../../test/support/user-context';
import { buildChunkStorage } from './chunk-storage';
import { chunkDbPath, legacyFilesDir, migrationRecordPath } from './paths';
import { setAsideUserDatabases, userDatabaseFiles } from './user-files';

// Every test starts in a scratch home, so paths worked out from the home directory don't meet
// files of an earlier test.
beforeEach(() => void enterScratchHome());

test('chunks outlive a restart, encrypted, and open with no other key', async () => {
  const userId = newid();
  const bytes = new TextEncoder().encode('a very private letter');
  const storage = buildChunkStorage(userId, () => TEST_DB_SECRET);
  // Building the storage creates no file; the first write does.
  assert.equal(existsSync(chunkDbPath(userId)), false);
  await storage.put('letter', bytes);
  storage.close();

  assert.equal(readFileSync(chunkDbPath(userId)).includes('private'), false);
  // The function that makes new secrets serves as the provider here, so the key is a different
  // one. With a wrong key SQLite can't make out the file's header and says that it isn't a
  // database.
  await assert.rejects(buildChunkStorage(userId, newDbSecret).get('letter'), /not a database/);
  assert.deepEqual(await buildChunkStorage(userId, () => TEST_DB_SECRET).get('letter'), bytes);
});

test('freed chunks give their space back to the disk', async () => {
  const userId = newid();
  const storage = buildChunkStorage(userId, () => TEST_DB_SECRET);
  const survivor = contentOf(1);
  // Spreads the string into three chunks named "a", "b" and "c", all as large as the survivor.
  for (const hash of 'abc') await storage.put(hash, contentOf(1));
  await storage.put('survivor', survivor);
  await storage.delete([...'abc'], Number.MAX_SAFE_INTEGER);
  storage.close();

  // Four equal chunks went in and one is left. Without giving space back, the file would stay near
  // four times the survivor's length; the limit leaves a fifth for overhead.
  assert.ok(statSync(chunkDbPath(userId)).size < 1.2 * survivor.length);
  assert.deepEqual(await storage.get('survivor'), survivor);
});

test('an open chunk database is set aside with the stores, and written no further', async () => {
  const userId = newid();
  const storage = buildChunkStorage(userId, () => TEST_DB_SECRET);
  await storage.put('old', Uint8Array.of(1));
  assert.equal(setAsideUserDatabases(userId).length, 1);
  // Asked through the storage that was open all along: had it kept using the old file, it would
  // still find the chunk.
  assert.equal(await storage.has('old'), false);
});

// Each row names the damage, the positions of the chunks it costs, and the function that does it.
// That function is given the path and half the file's size. The last row ignores the size and
// spoils byte 100, near the start, so nothing can be opened.
for (const [fault, lost, harm] of [
  ['damaged in its middle', [4], spoil],
  ['cut in half', [4, 5, 6, 7, 8], truncateSync],
  ['that no longer opens', [0, 1, 2, 3, 4, 5, 6, 7, 8], (path: string) => spoil(path, 100)],
] as const)
  test(`of a chunk database ${fault}, every chunk is kept that can still be read`, async () => {
    const userId = newid();
    const storage = buildChunkStorage(userId, () => TEST_DB_SECRET);
    const ofStore = storage.ofStore('store');
    const chunks = Array.from({ length: 9 }, () => contentOf(1));
    // Written one after another, so that the order in the file follows the array: of chunks 0 to
    // 8, the middle of the file falls into chunk 4, and cutting there also loses 5 to 8.
    for (const bytes of chunks) await ofStore.put(hashBytes(bytes), bytes);
    storage.close();
    harm(chunkDbPath(userId), statSync(chunkDbPath(userId)).size / 2);

    const files = userDatabaseFiles(userId, () => TEST_DB_SECRET);
    assert.equal(await files.isDamaged('chunks'), true);
    const salvage = () => storage.salvageTo(files.clearNewChunks());
    if (lost.length < chunks.length) {
      await salvage();
      (await files.lock()).release(); // as after a kill at this moment: the next start begins anew
      // The second run has to cope with whatever the first left behind, and still end with the
      // same chunks.
      await salvage();
    } else await assert.rejects(salvage, /not a database/);
    // Puts the salvaged file in the place of the damaged one. Where salvage failed, this still
    // gives a usable database, with no chunks in it.
    files.replaceChunks();
    // Lost chunks must read as undefined, not throw, so that one bad chunk doesn't hide the
    // others.
    assert.deepEqual(
      await Promise.all(chunks.map((bytes) => ofStore.get(hashBytes(bytes)))),
      chunks.map((bytes, at) => (lost.some((lostAt) => lostAt === at) ? undefined : bytes)),
    );
  });

test('legacy chunks are read before the migration, but never wrong bytes or other paths', async () => {
  const storage = buildChunkStorage(newid(), () => TEST_DB_SECRET);
  const good = writeLegacyChunk('good');
  const damaged = writeLegacyChunk('damaged', 'other bytes');
  // Lies one level above the folder of chunks, just where the name "../secret" would lead.
  writeFileSync(join(legacyFilesDir(), 'secret'), 'secret');

  assert.deepEqual(await storage.get(good), new TextEncoder().encode('good'));
  assert.equal(await storage.get(damaged), undefined);
  assert.equal(await storage.legacy.read('../secret'), undefined);
  // A name this long is more than common file systems accept; the answer must be a plain no, not
  // their error.
  assert.equal(await storage.has('x'.repeat(5000)), false);
  assert.equal((await storage.stats()).count, 1);
});

test('files leave the room on a disk that rows need, and that it takes to free them again', async (t) => {
  const storage = buildChunkStorage(newid(), () => TEST_DB_SECRET);
  const hash = hashOf('film');
  const put = () => storage.put(hash, new TextEncoder().encode('film'));
  // The mock returns this same object each time, so changing it later changes the disk. Free space
  // starts at 5000 blocks of 4096 bytes, about 20 MB of 4 GB, and 50,000 blocks make about 205 MB.
  const room = { blocks: 1e6, bsize: 4096, bavail: 5000 };
  const statfs = t.mock.method(promises, 'statfs', async () => room);
  t.after(() => {
    statfs.mock.restore();
    syncBuiltinESMExports();
  });
  // Named imports of built-in modules keep their old value until they are synced, so the mock
  // would otherwise go unseen. The same is needed after restoring it.
  syncBuiltinESMExports();
  await assert.rejects(put(), { code: 'ENOSPC' });
  room.bavail = 50_000;
  await put();
  assert.equal(await storage.has(hash), true);
});

test('the legacy folder goes only when every account holds a verified copy of its own chunks', async (t) => {
  // Both accounts live in one scratch home and so share the legacy folder, which is what makes its
  // removal depend on both.
  const [first, second] = [await openAccount(), await openAccount()];
  t.after(() => Promise.all([first.service.dispose(), second.service.dispose()]));
  const letterId = await first.addLegacyFile('letter', writeLegacyChunk('letter'));
  // No file is written for this hash, so the migration finds it missing.
  await first.addLegacyFile('lost', hashOf('lost'));
  await first.addLegacyFile('unused', writeLegacyChunk('unused'), `${newid()}-uis.bundle.js`);
  await second.addLegacyFile('photo', writeLegacyChunk('photo', 'damaged'));

  const { startedAt: _started, finishedAt: _finished, ...result } = await first.service.migrate();
  // Three files are recorded. The bundle's chunk is skipped, which leaves two needed: "letter" is
  // copied and "lost" is missing. A chunk that is nowhere to be found doesn't stop the result from
  // being verified, unlike a corrupt one.
  assert.deepEqual(result, {
    ...{ verified: true, problems: [], contexts: 1, files: 3, needed: 2, skippedBundleChunks: 1 },
    ...{ alreadyStored: 0, copied: 1, missing: 1, corrupt: 0 },
  });
  assert.ok(existsSync(migrationRecordPath(first.userId)));
  const failed = await second.service.migrate();
  assert.deepEqual([failed.verified, failed.corrupt], [false, 1]);
  // The refusal names the account that still stands in the way.
  await assert.rejects(first.service.removeLegacyChunks(), new RegExp(second.userId));

  // Now the file holds the bytes its name promises, so the second account's next migration can
  // succeed.
  writeLegacyChunk('photo');
  await second.service.migrateIfNeeded();
  // Added after the first account's migration, so removing the folder must bring this chunk over
  // first. The fetch and the count at the end prove it: "letter" and "late" make two.
  const lateId = await first.addLegacyFile('late', writeLegacyChunk('late'));
  const location = join(legacyFilesDir(), 'file_chunks');
  assert.deepEqual(await first.service.removeLegacyChunks(), { removed: true, location });
  assert.deepEqual(await first.service.removeLegacyChunks(), { removed: false });

  first.service.install();
  assert.equal(new TextDecoder().decode(await first.files.getFileContents(letterId)), 'letter');
  assert.equal(await first.files.fetchFile(lateId), true);
  assert.equal((await first.service.getStatus()).store.count, 2);
});

// The number is the page to spoil, multiplied below by 16 KiB: 2 gives byte 32,768 and 8 gives
// byte 131,072.
for (const [what, page] of [
  ['the list of chunks', 2],
  ['the list of their owners', 8],
] as const)
  test(`without ${what}, every file can still be read`, async (t) => {
    const { userId, files, service, storage } = await openAccount();
    t.after(() => service.dispose());
    service.install();
    const bytes = contentOf(2);
    const { fileId } = await files.saveFile({ name: 'letter' }, bytes);
    storage.close();
    spoil(chunkDbPath(userId), page * 16 * 1024);

    const databaseFiles = userDatabaseFiles(userId, () => TEST_DB_SECRET);
    assert.equal(await databaseFiles.isDamaged('chunks'), true);
    // Unlike the test above, this salvages from the file that was set aside, back into the storage
    // in use.
    await storage.salvage(databaseFiles.setAside('chunks'));
    assert.deepEqual(await files.getFileContents(fileId), bytes);
  });

/**
 * Overwrites six bytes in place. The mode "r+" neither empties the file nor changes its length
 * here, so only the page at that position is harmed.
 */
function spoil(path: string, position: number): void {
  const file = openSync(path, 'r+');
  writeSync(file, 'spoilt', position);
  closeSync(file);
}

async function openAccount() {
  const user = await openTestUser();
  const storage = buildChunkStorage(user.userId, () => TEST_DB_SECRET);
  const files = Files(user.userContext.userDataContext);
  // Saves only the record of a file with a single chunk. Whether that chunk exists is up to the
  // caller, which is how lost and damaged ones are set up.
  async function addLegacyFile(text: string, hash: string, name = text): Promise<string> {
    const content = { fileSize: text.length, fileHash: computeFileHash(text), chunkHashes: [hash] };
    return (await files.saveFileRecord({ fileId: newid(), name, ...content })).fileId;
  }
  const service = testFileService(user, { storage });
  return { userId: user.userId, files, addLegacyFile, service, storage };
}

/**
 * The name is the hash of the first text, whatever is stored. A differing second text therefore
 * makes a corrupt chunk.
 */
function writeLegacyChunk(text: string, storedText = text): string {
  const folder = join(legacyFilesDir(), 'file_chunks');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, hashOf(text)), storedText);
  return hashOf(text);
}

function hashOf(text: string): string {
  return hashBytes(new TextEncoder().encode(text));
}
