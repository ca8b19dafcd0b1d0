/*
 * Boots the device runtime against scratch stores and checks what must hold from one start to the
 * next. Most tests follow one pattern: boot a user, change or damage something, stop, then boot
 * the same user again and look at what the second start made of it. The `boot` helper returns the
 * user's id and keys along with the runtime, so its result can be passed straight back in for that
 * second start. `stop` has to come first, because a user's stores are locked while a runtime has
 * them. The last test uses real processes, since only they can die without releasing anything.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import type { UserContext } from '../sdk/context/user-context';
import { decryptData, encryptData } from '../sdk/crypto/boxes';
import { newKeys } from '../sdk/crypto/keys';
import { Devices, isDeviceOwnerSigned } from '../sdk/data/devices/devices';
import { createGroup } from '../sdk/data/groups/lifecycle';
import { deviceVar } from '../sdk/data/settings/persistent-var';
import { PersistentVars } from '../sdk/data/settings/persistent-vars-table';
import { isSelfSignedUser } from '../sdk/data/users/signing';
import { Users } from '../sdk/data/users/users';
import { rpcServerCalls } from '../sdk/events/rpc';
import { newid } from '../sdk/util/ids';
import { nextTurn, sleep } from '../sdk/util/timers';
import { buildChunkStorage } from '../server/database/chunk-storage';
import { storeFilePath } from '../server/database/paths';
import { userDatabaseFiles } from '../server/database/user-files';
import { captureConsole } from '../test/support/console';
import { ensureScratchHome, TEST_DB_SECRET, testDatabase } from '../test/support/database';
import { eventually } from '../test/support/eventually';
import { NOTES, notesMetaData } from '../test/support/notes-table';
import { newUser, type PeerProgram, peerEnvironment, startPeer } from '../test/support/peers';
import { startProgram } from '../test/support/program';
import { initializePeerDevice, type PeerDeviceOptions } from './boot';
import { leaveRetiredKey } from './identity/retired-key';
import { findPackagesToAdd } from './packages/descriptions';
import { getDeviceRuntime } from './runtime/device-runtime';

ensureScratchHome();

/**
 * Left out, `dbSecret` is the shared test secret and `getSecretKey` answers at once with the key
 * of the user who boots.
 */
interface BootOptions extends Partial<PeerDeviceOptions> {
  dbSecret?: string;
  getSecretKey?: () => string | Promise<string>;
  setUserContext?: (userContext: UserContext) => void;
}

/** Many boots in one process: none becomes the process's user context, and `stop` frees the lock. */
async function boot({ userId, keys } = newUser(), options: BootOptions = {}) {
  const { dbSecret = TEST_DB_SECRET, getSecretKey = () => keys.secretKey } = options;
  const files = userDatabaseFiles(userId, () => dbSecret);
  // Taken once here and handed to the boot as the same promise, so that `stop` can release the
  // very lock that the boot holds. A boot that fails releases it by itself.
  const locking = files.lock();
  const userContext = await initializePeerDevice(
    userId,
    (groupId) => testDatabase({ userId, groupId, dbSecret }),
    options.setUserContext ?? (() => {}),
    buildChunkStorage(userId, () => dbSecret),
    getSecretKey,
    { databaseFiles: { ...files, lock: () => locking }, ...options },
  );
  const runtime = getDeviceRuntime(userContext);
  // The runtime goes before the lock, or the next boot could open stores that this one is still
  // using.
  const stop = async () => {
    await runtime.dispose();
    (await locking).release();
  };
  return { userId, keys, userContext, personal: userContext.userDataContext, runtime, stop };
}

test('the first start signs the profile and the device; the next keeps both and writes nothing', async (t) => {
  captureConsole(t);
  const configuredId = newid();
  process.env.DEVICE_ID = configuredId;
  const onNetworkReady = t.mock.fn();
  const first = await boot(newUser(), { onNetworkReady });
  // The second boot has to find the id in what the first one stored, so the variable must be gone
  // by then.
  delete process.env.DEVICE_ID;
  const { connectionManager, networkManager } = first.runtime;
  assert.deepEqual(
    onNetworkReady.mock.calls.map((call) => call.arguments),
    [[connectionManager, networkManager]],
  );
  const me = (await Users(first.personal).get(first.userId))!;
  const row = (await Devices(first.personal).get(configuredId))!;
  assert.ok(isSelfSignedUser(me) && isDeviceOwnerSigned(row, first.keys.publicKey));

  await Users(first.personal).signAndSave({ ...me, name: 'Ada' });
  await Devices(first.personal).save({ ...row, name: 'Desk' });
  const { localDevice } = connectionManager;
  // The local device follows the saved rows in its own time, so the names are awaited rather than
  // read at once.
  await eventually(() =>
    assert.deepEqual([localDevice.userName, localDevice.deviceName], ['Ada', 'Desk']),
  );
  const latestChange = async ({ runtime, userId }: typeof first) =>
    (await runtime.syncEngine.store(userId)).store.log.latestAppliedAt();
  // Measured after both edits, so that any change the second boot writes, such as a profile signed
  // anew, would move the time on.
  const written = await latestChange(first);
  await first.stop();
  assert.equal(connectionManager.onDisposed(), true);

  const second = await boot(first);
  assert.equal(second.userContext.deviceId(), configuredId);
  assert.equal(await latestChange(second), written);
  await second.stop();
});

test('a boot that fails sets no user context and frees the stores for the next', async (t) => {
  captureConsole(t);
  // Creates the store under the right secret. Without an existing file, the wrong secret below
  // would have nothing that it fails to open.
  const first = await boot();
  await first.stop();
  const setUserContext = t.mock.fn();
  await assert.rejects(boot(first, { dbSecret: 'wrong', setUserContext }), /not a database/);
  assert.equal(setUserContext.mock.callCount(), 0);
  // Works only if the failed boot released the lock, and shows that `setUserContext` receives the
  // same object that the boot returns.
  const next = await boot(first, { setUserContext });
  assert.equal(setUserContext.mock.calls[0]?.arguments[0], next.userContext);
  await next.stop();
});

test('a damaged group store does not keep the user from the others', async (t) => {
  captureConsole(t);
  const first = await boot();
  const { groupId } = await createGroup(first.userContext, { name: 'Damaged' });
  const { groupId: otherId } = await createGroup(first.userContext, { name: 'Whole' });
  await first.stop();
  // 8192 letters are no database, yet they are a file of known size: the same 8192 comes back
  // below as the `bytes` of the damaged store.
  writeFileSync(storeFilePath(first.userId, groupId), 'x'.repeat(8192));
  const second = await boot(first);
  await second.personal.tableContainer.getTable(notesMetaData()).save({ title: 'still here' });
  assert.deepEqual(await findPackagesToAdd(second.personal), []);

  const { storage, syncEngine } = second.runtime;
  const { db } = (await syncEngine.store(otherId)).store;
  // Dropping a table of 3,000,000 random bytes leaves its pages unused inside the file. That is
  // why `freeBytes` exceeds 2e6 before the vacuum and falls below 1e5 after it.
  await db.exec('CREATE TABLE Ballast AS SELECT randomblob(3000000) AS bytes');
  await db.exec('DROP TABLE Ballast');
  const usageOf = async (id: string) =>
    (await storage.list()).find(({ dataContextId }) => dataContextId === id)!;
  assert.deepEqual(
    [(await usageOf(groupId)).bytes, (await usageOf(otherId)).freeBytes! > 2e6],
    [8192, true],
  );
  // The damaged store makes the whole call fail, but only after the others have had their turn, as
  // the next line proves.
  await assert.rejects(storage.vacuum(), /is damaged/);
  assert.ok((await usageOf(otherId)).freeBytes! < 1e5);
  await second.stop();
});

test('an interrupted rotation is finished, and the old key is kept until it is', async (t) => {
  const logged = captureConsole(t);
  const first = await boot();
  const { userId, keys } = first;
  const old = newKeys();
  // The three states in which an interrupted rotation can leave a secret: still under the old key,
  // under the old key twice over, and already under the new one.
  const storedByName = {
    old: encryptData('a', old.secretKey),
    twice: encryptData(encryptData('b', old.secretKey), old.secretKey),
    done: encryptData('c', keys.secretKey),
  };
  for (const [name, stored] of Object.entries(storedByName)) {
    const variables = PersistentVars(first.personal);
    const row = { persistentVarId: '', name, scope: 'user', isSecret: true } as const;
    // An ordinary save comes first to create the row; the prepared ciphertext then replaces its
    // value as it is.
    await variables.replaceEncryptedValue(
      await variables.save({ ...row, value: { value: '' } }),
      stored,
    );
  }
  // Lets the rewrap fail at one row of three, while updates of the other rows still go through.
  const failWrites = `CREATE TRIGGER full BEFORE UPDATE ON PersistentVars WHEN NEW.name = 'twice'
    BEGIN SELECT RAISE(FAIL, 'disk full'); END`;
  await first.stop();

  const completeRewrap = t.mock.fn(async () => {});
  const rotation = { oldSecretKey: old.secretKey, newSecretKey: keys.secretKey, issuedAt: 'today' };
  const credentialStore = {
    unfinishedRotations: async () => [rotation],
    keepRotations: async () => {},
    completeRewrap,
  };
  const db = testDatabase({ userId });
  await db.exec(failWrites);
  // The boot itself must succeed although the rewrap could not finish. `completeRewrap` stays
  // uncalled, so the rotation, and with it the old key, is still there for the next start.
  await (await boot(first, { credentialStore })).stop();
  assert.equal(completeRewrap.mock.callCount(), 0);
  await db.exec('DROP TRIGGER full');

  const last = await boot(first, { credentialStore });
  const open = (value: unknown) => decryptData(String(value), keys.secretKey);
  const read = async (name: string) =>
    open(await PersistentVars(last.personal).getPersistentVarValue(name));
  // `twice` is opened two times with the new key: both of its layers have been moved over, not
  // just the outer one. `done` shows that a value already under the new key is left readable.
  assert.deepEqual(
    [await read('old'), open(await read('twice')), await read('done')],
    ['a', 'b', 'c'],
  );
  assert.equal(completeRewrap.mock.callCount(), 1);
  assert.ok(!logged().includes(old.secretKey));
  await last.stop();
});

test('a secret that only this device holds survives a rotation elsewhere, and later edits win over it', async (t) => {
  captureConsole(t);
  const first = await boot();
  const { userId, keys: old, userContext } = first;
  const row = { persistentVarId: '', name: 'token', scope: 'user', isSecret: true } as const;
  const { persistentVarId } = await PersistentVars(first.personal).save({
    ...row,
    value: { value: 'secret' },
  });
  // Keeps the save and `editedElsewhereAt` out of the same millisecond, which the strict
  // comparison at the end could not tell apart.
  await sleep(2);
  const editedElsewhereAt = Date.now();
  const keys = newKeys();
  // Runs while the old key is still at hand. The second boot knows only the new key, so whatever
  // it needs to open the secret has to be left behind now.
  await leaveRetiredKey(
    { userContext, keys: old },
    {
      userId,
      oldPublicKey: old.publicKey,
      newPublicKey: keys.publicKey,
      detectedAt: new Date().toISOString(),
    },
  );
  await first.stop();

  // The same user with a new key, as after a rotation on another device.
  const second = await boot({ userId, keys });
  const stored = await PersistentVars(second.personal).getPersistentVarValue('token');
  assert.equal(decryptData(String(stored), keys.secretKey), 'secret');
  const { db } = (await second.runtime.syncEngine.store(userId)).store;
  const [latest] = await db.all<{ at: number }>(
    'SELECT max(createdAt) AS at FROM ChangeTrackingV2 WHERE recordId = ?',
    [persistentVarId],
  );
  // The re-encrypted value must not pass for a fresh edit. Its change is dated before the moment
  // of an edit made elsewhere, so that edit would still count as the later one.
  assert.ok(latest && latest.at < editedElsewhereAt);
  await second.stop();
});

test('flushDatabases answers once a setting that was only set has been written', async (t) => {
  captureConsole(t);
  const user = newUser();
  // Answers a turn late, so that the write is still under way when `token('secret')` returns. With
  // a key at hand at once, the test might pass without any waiting.
  const slowKeychain = () => nextTurn().then(() => user.keys.secretKey);
  const { userContext, personal, stop } = await boot(user, { getSecretKey: slowKeychain });
  const token = await deviceVar<string>('token', { userContext, isSecret: true }).loadingPromise;
  token('secret');
  await rpcServerCalls.flushDatabases();
  const stored = await PersistentVars(personal).getPersistentVarValue('token');
  assert.equal(decryptData(String(stored), user.keys.secretKey), 'secret');
  await stop();
});

test("a store's upkeep reaches that store: history goes, rows stay, a deleted table goes", async (t) => {
  captureConsole(t);
  const { runtime, personal, userId, stop } = await boot();
  const { db } = (await runtime.syncEngine.store(userId)).store;
  const changeCount = async () =>
    (await db.all('SELECT 1 FROM ChangeTrackingV2 WHERE tableName = ?', [NOTES])).length;
  const notes = personal.tableContainer.getTable(notesMetaData());
  // One id for all saves, so that they are three changes to a single row.
  const noteId = newid();
  const upkeep = runtime.connectionManager.getPeerGroupDevice(personal);
  for (const title of ['one', 'two', 'three']) await notes.save({ noteId, title });
  // Without a time the three recent changes are all kept. A time one second ahead lies after every
  // save, and then one of the three goes.
  await upkeep.compactDatabase();
  assert.equal(await changeCount(), 3);
  await upkeep.compactDatabase(Date.now() + 1000);
  assert.equal(await changeCount(), 2);
  await notes.save({ noteId, title: 'four' });
  // The fourth save brings the count from 2 to 3, and the reset takes it back to 2 without
  // touching the row's latest title.
  await upkeep.resetChangeTracking();
  assert.deepEqual([await changeCount(), (await notes.get(noteId))?.title], [2, 'four']);
  await upkeep.deleteTable(NOTES);
  assert.equal(await changeCount(), 0);
  await stop();
});

test('a second process waits for the stores until the first has died', async (t) => {
  const first = await startPeer(t, newUser());
  // Shares the first program's home and therefore its stores, which is what makes the two compete
  // for the lock.
  const second: PeerProgram = await startProgram('test/support/programs/peer-process.ts', {
    home: first.program.home,
    env: peerEnvironment(first.port),
    isShippedBuild: true,
  });
  t.after(() => second.stop('SIGKILL'));
  // Not awaited yet: it can settle only after the first process is gone.
  const started = second.call('start', { userId: first.userId, keys: first.keys });
  await eventually(() => assert.match(second.output, /Waiting for another Orvel process/));
  // SIGKILL leaves a process no chance to clean up, so the lock has to end with the process
  // itself. The second then answers with the same device id, read from the shared home.
  await first.program.stop('SIGKILL');
  assert.equal(await started, first.deviceId);
});
