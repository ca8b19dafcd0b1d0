/*
 * Checks, on real files, how a user's databases are probed for a key, searched for damage, set
 * aside, listed and deleted. Each test makes fresh ids, which keeps its files apart from those of
 * the others in the one folder they share. Stores are brought into a state by opening them with
 * the test key or by writing bytes straight over them, and the answers are then compared with the
 * names left in the folder. The last test leaves environment variables set that change every path,
 * so it has to stay last.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { test } from 'node:test';
import { newDbSecret } from '../../sdk/identity/credential-record';
import { newid } from '../../sdk/util/ids';
import { ensureScratchHome, openTestDatabase, TEST_DB_SECRET } from '../../test/support/database';
import { isDatabaseDamaged } from './damage-check';
import { openForWriting } from './encrypted-file';
import { isKnownAsDamaged } from './known-damage';
import {
  chunkDbPath,
  dbsFolder,
  legacyFilesDir,
  migrationRecordPath,
  storeFilePath,
} from './paths';
import { probeUserDatabases } from './probe';
import {
  hasLostPersonalStore,
  localAccountIds,
  setAsideUserDatabases,
  userDatabaseFiles,
} from './user-files';

ensureScratchHome();

/**
 * Matches the id anywhere in the name, so journals and files that were set aside count as well.
 */
const fileNamesWith = (id: string) => readdirSync(dbsFolder()).filter((name) => name.includes(id));

test('the probe tells a missing store from a lost key, and finds the right one', async () => {
  const userId = newid();
  writeFileSync(storeFilePath(userId), ''); // which any key opens
  assert.equal(probeUserDatabases(userId, [TEST_DB_SECRET]), 'none');
  const found = () => probeUserDatabases(userId, [newDbSecret(), TEST_DB_SECRET]);
  // The personal store is still empty and therefore skipped, so this answer can come from the
  // group's store alone.
  await openTestDatabase({ userId, groupId: newid() });
  assert.deepEqual(found(), { opensWith: TEST_DB_SECRET });
  (await openTestDatabase({ userId })).close();
  // An empty key is refused without a file being opened. Files exist and no key fits, hence
  // "stale" and not "none".
  assert.equal(probeUserDatabases(userId, [newDbSecret(), '']), 'stale');
  assert.deepEqual(found(), { opensWith: TEST_DB_SECRET });
  // The wrong keys were tried on this same file. Opening it with the right one has to wipe out any
  // damage noted on their account, or a sound store would be reported as damaged.
  assert.equal(isKnownAsDamaged(storeFilePath(userId)), false);
  // Without its first page, a file looks as if the key were wrong.
  writeFileSync(storeFilePath(userId), 'spoilt'.repeat(1000));
  // No key opens the personal store now, so the probe goes on to the group's store, which still
  // vouches for the key.
  assert.deepEqual(found(), { opensWith: TEST_DB_SECRET });
});

test('a store that its key opens is searched for damage to its end', async () => {
  const userId = newid();
  const path = storeFilePath(userId);
  const store = openForWriting(path, TEST_DB_SECRET);
  // The blob spreads the store over many pages, so that its end lies far from what is read on
  // opening.
  store.exec('CREATE TABLE Notes (text); INSERT INTO Notes VALUES (randomblob(100000))');
  store.close();
  assert.equal(await isDatabaseDamaged(path, TEST_DB_SECRET), false);
  const bytes = readFileSync(path);
  // Only the last 100 bytes are overwritten. The first page stays whole, so the probe still
  // accepts the key, and only the full search comes upon the damage.
  writeFileSync(path, bytes.fill('spoilt', bytes.length - 100));
  assert.deepEqual(probeUserDatabases(userId, [TEST_DB_SECRET]), { opensWith: TEST_DB_SECRET });
  assert.equal(await isDatabaseDamaged(path, TEST_DB_SECRET), true);
});

test('a personal store that is missing or empty beside others has been lost', async () => {
  const userId = newid();
  assert.equal(hasLostPersonalStore(userId), false);
  await openTestDatabase({ userId, groupId: newid() });
  assert.equal(hasLostPersonalStore(userId), true);
  // A file of zero bytes counts as missing, since the group's store beside it shows that the user
  // had data here.
  writeFileSync(storeFilePath(userId), '');
  assert.equal(hasLostPersonalStore(userId), true);
  (await openTestDatabase({ userId })).close();
  assert.equal(hasLostPersonalStore(userId), false);
});

test('a locked store is a failure, not a lost key', () => {
  const userId = newid();
  const holder = openForWriting(storeFilePath(userId), TEST_DB_SECRET);
  // The write takes the lock, and exclusive mode keeps it after the commit, until the holder
  // closes.
  holder.exec('PRAGMA locking_mode = EXCLUSIVE; CREATE TABLE Notes (title)');
  // The error must come through: the answer "stale" would pass for a lost key.
  assert.throws(() => probeUserDatabases(userId, [TEST_DB_SECRET]), { code: 'SQLITE_BUSY' });
  holder.close();
});

test("setting aside moves all of one user's files, the personal store last, and only once", async () => {
  const [userId, otherId] = [newid(), newid()];
  await openTestDatabase({ userId });
  await openTestDatabase({ userId, groupId: newid() });
  await openTestDatabase({ userId: otherId });
  mkdirSync(dirname(migrationRecordPath(userId)), { recursive: true });
  for (const path of [
    chunkDbPath(userId),
    `${chunkDbPath(userId)}-wal`,
    migrationRecordPath(userId),
  ]) {
    // Empty files will do, because they are only renamed or deleted, never opened.
    writeFileSync(path, '');
  }
  const moved = setAsideUserDatabases(userId);
  assert.match(moved.at(-1)!, /_personal\.sqlite\.stale-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/);
  // Four are the personal store, the group's store, the chunk database and its journal. The two
  // stores are still open when the call begins. It closes them before it lists the files, so they
  // leave no journals of their own to move.
  assert.equal(moved.filter(existsSync).length, 4);
  assert.equal(fileNamesWith(userId).length, 4);
  // The record is deleted, not renamed: the next chunk database will lack the copy it vouches for.
  assert.equal(existsSync(migrationRecordPath(userId)), false);
  assert.equal(existsSync(storeFilePath(otherId)), true);
  // Names that bear the stale mark are passed over, so a second call finds nothing to move.
  assert.deepEqual(setAsideUserDatabases(userId), []);
});

test("a user's stores are listed, and a group's is closed before it is deleted", async () => {
  const [userId, groupId] = [newid(), newid()];
  (await openTestDatabase({ userId })).close();
  const group = await openTestDatabase({ userId, groupId });
  await group.exec('CREATE TABLE Notes (title)');
  writeFileSync(chunkDbPath(userId), '');
  // The path functions accept this name, but it lacks the form of an id, so the list leaves it
  // out, as it does the chunk database.
  writeFileSync(storeFilePath(userId, 'no-id'), '');
  const files = userDatabaseFiles(userId, () => TEST_DB_SECRET);
  assert.deepEqual(
    files.list().map((file) => [file.groupId, file.bytes > 0, 'journalBytes' in file]),
    [
      [groupId, true, true],
      [undefined, true, false],
    ],
  );
  assert.throws(() => files.delete('../x'), { message: 'Not a group id: ../x' });
  files.delete(groupId);
  assert.deepEqual(fileNamesWith(groupId), []);
  // The connection was closed before the file went. Were it still open, this insert would seem to
  // succeed and be lost.
  assert.throws(() => group.execSync("INSERT INTO Notes VALUES ('lost')"), /Database not open/);
});

test('accounts of another namespace count only when the chunk folder is shared', async () => {
  const plain = await openTestDatabase();
  process.env.DB_NAME = 'beta';
  const named = await openTestDatabase();
  assert.ok(fileNamesWith(named.userId).includes(`OrvelDB_beta_${named.userId}_personal.sqlite`));
  assert.match(legacyFilesDir(), /files_beta$/);
  // Both accounts lie in the same folder, but without FILES_DIR only those whose namespace is
  // exactly OrvelDB_beta count.
  assert.deepEqual(localAccountIds(), [named.userId]);
  process.env.FILES_DIR = dbsFolder();
  assert.ok(localAccountIds().includes(plain.userId));
});
