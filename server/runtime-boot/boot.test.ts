// One process boots once, so the tests follow each other: signed out, paired, running.
import '../../sdk/index';
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { connectionManagerPromise, networkManagerPromise } from '../../orvel-device/net/managers';
import { schedulerOf } from '../../orvel-device/scheduler/scheduler';
import { getUserContext, peekUserContext } from '../../sdk/context/current';
import { encryptData } from '../../sdk/crypto/boxes';
import { newKeys } from '../../sdk/crypto/keys';
import { Notifications } from '../../sdk/data/notifications/notifications';
import { Packages } from '../../sdk/data/packages/packages';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import { newid } from '../../sdk/util/ids';
import { savedConsole } from '../../sdk/util/saved-console';
import { eventually } from '../../test/support/eventually';
import { installFakeDesktop } from '../../test/support/fake-desktop';
import { startKeyring } from '../../test/support/keyring';
import { packageRow } from '../../test/support/package-rows';
import { openPerson } from '../../test/support/people';
import { enterScratchHome } from '../../test/support/scratch';
import { credentialStore } from '../credentials/credential-store';
import { DBServer } from '../database/db-server';
import { openForWriting } from '../database/encrypted-file';
import { noticingDamage } from '../database/known-damage';
import { dbsFolder, storeFilePath } from '../database/paths';
import { probeUserDatabases } from '../database/probe';
import { doInit, initializeDesktopRuntimeForPairing, signInWithCredentials } from './boot';
import { resolveLocalContractVariable } from './contract-variables';

// This set-up runs before the first test, and its desktop and environment serve them all.
enterScratchHome();
Object.assign(process.env, await startKeyring());
// Errors are left audible. The test of the damaged store replaces `console.error` itself, to read
// what was printed.
for (const output of [console, savedConsole]) {
  for (const level of ['log', 'warn'] as const) mock.method(output, level, () => {});
}
const desktop = installFakeDesktop();
await desktop.windows.create({ page: '', isMaximized: false });
/**
 * The user who is running from the third test onwards. Later tests use the same id and keys to
 * check what the running user can open.
 */
const record = { userId: newid(), secretKey: newKeys().secretKey, dbSecret: 'the database key' };

test('a boot that finds nobody, or that fails, leaves room for the next', async (t) => {
  // No credentials are stored yet, so this boot has to end without an error.
  await doInit();
  // Makes the boot fail on its first look at the credentials. The raw SQLite error has to come out
  // as a message that a user can understand.
  const read = t.mock.method(credentialStore, 'getCredentialRecord', async () => {
    throw new Database.SqliteError('disk I/O error', 'SQLITE_IOERR_SHMSIZE');
  });
  await assert.rejects(doInit(), /The disk is full/);
  // Restored at once, so that the pairing below fails for its own reason.
  read.mock.restore();
  const obstacle = storeFilePath(record.userId);
  // A folder in the place of the store's file cannot be opened as a database, which makes the
  // pairing fail.
  mkdirSync(obstacle);
  desktop.windows.isHeadless = true;
  await assert.rejects(initializeDesktopRuntimeForPairing(record), /unable to open/);
  assert.deepEqual(desktop.shownBoxes, []); // the pairing would wait for ever until somebody closes one
  desktop.windows.isHeadless = false;
  // Neither failure may leave a half-made context behind, since the tests below boot in this same
  // process.
  assert.equal(peekUserContext(), undefined);
  rmSync(obstacle, { recursive: true });
});

// Ann's real store is on disk, and the attempts use her id with a freshly made key. They have to
// be refused because of the key's owner, although the database secret is the right one.
test("somebody else's key opens nobody's account, typed or paired, and is never stored", async (t) => {
  const dbSecret = 'her database key';
  const ann = await openPerson('Ann', { dbSecret });
  await Packages(ann.personal).save({ ...packageRow(), signature: '' });
  // Closed so that the attempts open the store themselves.
  ann.close();
  const { userId, keys } = ann;
  await credentialStore.rememberDbSecret({ userId, ...keys, dbSecret });
  credentialStore.setExistingDatabaseHooks({ probe: probeUserDatabases, setAside: () => [] });
  const stored = t.mock.method(credentialStore, 'setUserIdAndSecretKey');
  const { secretKey } = newKeys();
  const signIn = () => signInWithCredentials(userId, secretKey);
  const pair = () => initializeDesktopRuntimeForPairing({ userId, secretKey, dbSecret });
  // The two typed sign-ins run side by side, so neither may slip through because the other is
  // under way. The pairing follows once both have been refused.
  for (const attempts of [[signIn, signIn], [pair]]) {
    const refusals = attempts.map((attempt) => assert.rejects(attempt, /does not belong to this/));
    await Promise.all(refusals);
  }
  assert.match(desktop.shownBoxes.at(-1)!.message, /does not belong to this/);
  // Refusing is not enough: the wrong key must not have reached the credential store either, where
  // a later boot would find it.
  assert.equal(stored.mock.callCount(), 0);
  assert.equal(peekUserContext(), undefined);
});

test('a damaged store is left where it is until its user signs in again', async (t) => {
  const path = storeFilePath(record.userId);
  // Stores the record as a finished sign-in would, so that `doInit` finds a user and goes on to
  // open the damaged file.
  const reservation = await credentialStore.reserveCredentialInstall();
  await credentialStore.commitCredentialInstall(reservation, record);
  // The key opens a file whose first page is whole. Otherwise it looks like a wrong one.
  for (const wholeBytes of [16 * 1024, 0]) {
    // With 16 * 1024 the first 16384 bytes stay intact and the rest is spoilt; with 0 the file is
    // spoilt from its first byte.
    writeDamagedStore(path, wholeBytes);
    const found = readFileSync(path);
    await assert.rejects(doInit(), /does not open.* File → Logout and sign in again/);
    // Comparing the bytes shows that the failed boot neither repaired nor replaced the file.
    assert.deepEqual(readFileSync(path), found);
  }
  // The file from the last round, spoilt throughout. It is compared below with the copy that was
  // set aside.
  const damaged = readFileSync(path);

  // The new store turns out to be damaged as well, in a place that does not stop the boot.
  const printed = t.mock.method(console, 'error', () => {});
  // Stands for a read that meets a spoilt page in the store at this path.
  const readDamagedPage = () =>
    noticingDamage(path, () => {
      throw new Database.SqliteError('spoilt', 'SQLITE_CORRUPT');
    });
  t.mock.method(credentialStore, 'keepRotations', async () => readDamagedPage());
  // Clears the credentials as a logout does, so the pairing that follows counts as signing in
  // again.
  await credentialStore.clearUserIdAndSecretKey();
  // Left unawaited on purpose: `doInit` has to join the boot that is already running, and the
  // context must be there when it returns, before `boot` itself is awaited.
  const boot = initializeDesktopRuntimeForPairing(record);
  await doInit(); // waits for that boot
  const { userId, userDataContext } = peekUserContext()!;
  await boot;
  assert.equal(userId, record.userId);
  // The window reads both as soon as it hears that the sign-in has ended.
  assert.ok(await Users(userDataContext).get(userId));
  assert.ok(await PersistentVars(userDataContext).getPersistentVarValue('thisDeviceId'));
  // Booting for a pairing has used the record without storing its user, so the credentials are
  // still empty.
  assert.equal(await credentialStore.getUserId(), undefined);
  // The old file must survive under a new name with its bytes unchanged, so the damaged data is
  // not lost.
  const aside = readdirSync(dbsFolder()).find((name) => name.includes('.sqlite.stale-'));
  assert.deepEqual(readFileSync(join(dbsFolder(), aside!)), damaged);
  // Polled because the notice may be written after the boot has ended.
  await eventually(async () => {
    const [notice] = await Notifications(userDataContext).list();
    assert.match(notice?.title ?? '', /had to begin with an empty database$/);
  });

  await eventually(() =>
    assert.match(
      printed.mock.calls.map(({ arguments: texts }) => texts).join(),
      /store is damaged.* sign in again/,
    ),
  );
});

/**
 * Writes a real encrypted store and then overwrites everything from `wholeBytes` to the end. Each
 * of the 500 tables takes at least one page, which makes the file far longer than the 16 KiB that
 * one case keeps.
 */
function writeDamagedStore(path: string, wholeBytes: number): void {
  // The file left by the round before is spoilt and could not be opened for writing.
  rmSync(path, { force: true });
  const store = openForWriting(path, record.dbSecret);
  for (let index = 0; index < 500; index++) store.exec(`CREATE TABLE Notes${index} (title, text)`);
  store.close();
  writeFileSync(path, readFileSync(path).fill('spoilt', wholeBytes));
}

test("another user's sign-in is only stored: new stores still get the running user's key", async () => {
  // The running user's own id with a foreign key is refused, whereas the unknown id below is
  // accepted and stored.
  const signInWithOtherKey = signInWithCredentials(record.userId, newKeys().secretKey);
  await assert.rejects(signInWithOtherKey, /does not belong to this/);
  const otherUserId = newid();
  await signInWithCredentials(otherUserId, newKeys().secretKey);
  assert.equal(await credentialStore.getUserId(), otherUserId);

  const userContext = await getUserContext();
  // The stored user has changed, but the context in this process still belongs to the first one.
  assert.equal(userContext.userId, record.userId);
  const groupId = newid();
  // The first use of this group's store creates its file, at a moment when the stored credentials
  // name somebody else.
  await PersistentVars(userContext.getDataContext(groupId)).count();
  // Opens the file afresh with the running user's database secret. The read would fail if the file
  // had been encrypted with another one.
  const afterRestart = new DBServer(() => record.dbSecret, record.userId, groupId);
  assert.ok(await afterRestart.get('SELECT name FROM sqlite_master'));
});

test("a tool gets a variable as text, and a secret in the clear by the running user's key", async () => {
  const dataContext = (await getUserContext()).userDataContext;
  // Adds one layer of encryption with the running user's key.
  const wrap = (value: unknown) => encryptData(value, record.secretKey);
  // Two wrappings come off a secret. 'token' wrapped twice is therefore read in full, while 'deep'
  // wrapped three times comes back as this inner ciphertext.
  const onceTooOften = wrap('deep');
  const cases: [value: unknown, isSecret: boolean, expected: string][] = [
    ['plain~text', false, 'plain~text'],
    [0, false, '0'],
    [null, false, ''],
    [undefined, true, ''],
    ['token', true, 'token'],
    ['pass~word', true, 'pass~word'],
    [wrap(wrap('token')), true, 'token'],
    [wrap(wrap(onceTooOften)), true, onceTooOften],
  ];
  for (const [value, isSecret, expected] of cases) {
    // A new name for each case keeps the rows of earlier cases out of the lookup.
    const name = newid();
    const row = { persistentVarId: '', name, value: { value }, isSecret };
    await PersistentVars(dataContext).save({ ...row, scope: 'user' });
    assert.equal(await resolveLocalContractVariable({ dataContext, variableName: name }), expected);
  }
  // An unknown name gives an empty string, not an error.
  assert.equal(await resolveLocalContractVariable({ dataContext, variableName: 'none' }), '');
});

test('every wake from sleep has the links checked and holds missed schedules, until the connections are disposed', async (context) => {
  // Both promises belong to the boot made by the earlier tests, so this test cannot run by itself.
  const connectionManager = await connectionManagerPromise;
  const { protocolManagers } = await networkManagerPromise;
  assert.deepEqual(
    protocolManagers.map(({ protocolName }) => protocolName),
    ['ws'],
  );
  const checks = context.mock.method(connectionManager, 'requestResumeCheck').mock;
  const holds = context.mock.method(schedulerOf(await getUserContext()), 'holdOverdue').mock;
  desktop.power.emit('resume');
  await connectionManager.dispose();
  // The second wake comes after the disposal and must have no effect, which is why both counts
  // below stay at 1.
  desktop.power.emit('resume');
  assert.equal(checks.callCount(), 1);
  assert.equal(holds.callCount(), 1);
});
