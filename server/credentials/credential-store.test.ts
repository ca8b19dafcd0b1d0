import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newKeys } from '../../sdk/crypto/keys';
import { legacyDbSecret } from '../../sdk/identity/credential-record';
import { newid } from '../../sdk/util/ids';
import { MemoryKeychain } from '../../test/support/keyring';
import type { DatabaseProbeResult } from '../database/probe';
import { CredentialStore } from './credential-store';

const userId = newid();
const credentials = { userId, secretKey: 'secret' };
/**
 * The tests seed and read this account directly, so the name must match the one the store uses.
 */
const DB_SECRET_ACCOUNT = `Orvel DB Secret ${userId}`;
const LEGACY = legacyDbSecret('secret');
const NEXT = newKeys().secretKey;
const ROTATION = { secretKey: NEXT, oldPublicKey: 'old' };

/**
 * Passing in a used keychain stands for a restart: the new store shares what was persisted but
 * nothing held in memory.
 */
function openStore(environment: NodeJS.ProcessEnv = {}, keychain = new MemoryKeychain()) {
  const store = new CredentialStore(keychain, environment);
  // By default no database exists, and any attempt to set one aside fails the test.
  store.setExistingDatabaseHooks({ probe: () => 'none', setAside: () => assert.fail() });
  return { store, keychain };
}

test('an identity outlives the process, and its database key outlives sign-out', async () => {
  const { store, keychain } = openStore();
  await assert.rejects(store.getSecretKey(), /^Error: No secret key found/);
  await assert.rejects(store.getDbSecret(), /^Error: No credentials found/);
  // The read starts while the write is still pending and must already see the new user, so reads
  // have to wait for writes begun before them.
  const [, readBehindTheWrite] = await Promise.all([
    store.setUserIdAndSecretKey(userId, 'secret'),
    store.getUserId(),
  ]);
  assert.equal(readBehindTheWrite, userId);
  const dbSecret = await store.getDbSecret();

  const restarted = openStore({}, keychain).store;
  assert.deepEqual(await restarted.getCredentialRecord(), { ...credentials, dbSecret });
  await restarted.clearUserIdAndSecretKey();
  assert.equal(await restarted.getUserId(), undefined);
  assert.equal(await keychain.get(DB_SECRET_ACCOUNT), dbSecret);
  assert.ok(!JSON.stringify([...keychain.secretsByAccount]).includes('"secret"'));
  // Signed out, the keychain still holds the database key. The same secret key gives false, a
  // different one with that database key gives true, and a different one with a different database
  // key gives false.
  const isOfAnother = (secretKey: string, dbKey = dbSecret) =>
    restarted.isOfAnother({ userId, secretKey, dbSecret: dbKey });
  assert.deepEqual(
    await Promise.all([isOfAnother('secret'), isOfAnother('other'), isOfAnother('other', 'new')]),
    [false, true, false],
  );
  const anchors = [{ type: 'https', url: 'https://ann.example' } as const];
  // Staging 'other' for this user explains the differing key, so the answer that was true above
  // becomes false.
  await restarted.setStagedKey(userId, { secretKey: 'other', issuedAt: 'today', anchors });
  assert.equal(await isOfAnother('other'), false);
});

test('a sign-in gets the key that opens what is there, and a fresh one only when none can', async (t) => {
  t.mock.method(console, 'warn', () => {});
  // Each row gives the remembered key, what the probe reports and the key expected. For example,
  // 'kept' is used when the probe opens with it, but gives way to a fresh key when the probe
  // reports 'none' or 'stale'.
  const cases: [remembered: string, found: DatabaseProbeResult, expected: string][] = [
    ['', 'none', 'fresh'],
    ['kept', 'none', 'fresh'],
    ['kept', { opensWith: 'kept' }, 'kept'],
    ['kept', { opensWith: LEGACY }, LEGACY],
    [LEGACY, { opensWith: LEGACY }, LEGACY],
    ['kept', 'stale', 'fresh'],
    ['', 'stale', 'fresh'],
  ];
  for (const [remembered, found, expected] of cases) {
    const { store, keychain } = openStore();
    await keychain.set(DB_SECRET_ACCOUNT, remembered);
    const probe = t.mock.fn((_userId: string, _keys: string[]) => found);
    const setAside = t.mock.fn(() => ['moved']);
    store.setExistingDatabaseHooks({ probe, setAside });

    const { dbSecret } = await store.prepareCredentialRecord(credentials);
    // A fresh key cannot be known in advance, so any result that is neither the remembered key nor
    // the legacy one counts as 'fresh'.
    assert.equal([remembered, LEGACY].includes(dbSecret) ? dbSecret : 'fresh', expected);
    // The remembered key is offered before the legacy one, and a remembered key equal to the
    // legacy one is offered once.
    const candidates = remembered === 'kept' ? ['kept', LEGACY] : [LEGACY];
    assert.deepEqual(probe.mock.calls[0]?.arguments, [userId, candidates]);
    assert.equal(setAside.mock.callCount(), found === 'stale' ? 1 : 0);
    // Preparing a record writes nothing: the keychain still holds just the seeded entry, even when
    // a fresh key was chosen.
    assert.deepEqual([...keychain.secretsByAccount], [[DB_SECRET_ACCOUNT, remembered]]);
  }
});

test('no database key is ever forgotten: each may open some of the files, or those of a backup', async () => {
  const { store, keychain } = openStore();
  await keychain.set(DB_SECRET_ACCOUNT, 'kept');
  await keychain.set('Orvel Key', `${userId}::secret`); // as earlier versions have left it
  // The probe opens only with the key derived from 'secret'. If a sign-in failed to offer it, the
  // answer would be 'stale' and the set-aside hook would fail the test.
  const probe = (_userId: string, keys: string[]) =>
    keys.includes(LEGACY) ? { opensWith: LEGACY } : ('stale' as const);
  store.setExistingDatabaseHooks({ probe, setAside: () => assert.fail() });
  // Neither new secret key derives the legacy database key, so the store must have kept it from
  // the earlier identity across each sign-out.
  for (const secretKey of [NEXT, 'third']) {
    await store.clearUserIdAndSecretKey();
    await store.setUserIdAndSecretKey(userId, secretKey);
    assert.equal(await store.getDbSecret(), LEGACY);
    // The seeded key opened nothing here, yet it must not be overwritten by the one that did.
    assert.equal(await keychain.get(DB_SECRET_ACCOUNT), 'kept');
  }
});

test('a failing keychain or probe stores no record, and the next attempt works', async (t) => {
  const { store, keychain } = openStore();
  // Only the database key's account refuses writes. Others still reach the map, so a record stored
  // without its database key would show up in the size check below.
  const set = t.mock.method(keychain, 'set', async (account: string, secret: string) => {
    if (account === DB_SECRET_ACCOUNT) throw new Error('Locked');
    keychain.secretsByAccount.set(account, secret);
  });
  await assert.rejects(store.setUserIdAndSecretKey(userId, 'secret'), /Locked/);
  set.mock.restore();
  const probe = t.mock.fn((): DatabaseProbeResult => 'none');
  // This applies to the next call alone; the one after it gets 'none' again, which lets the retry
  // succeed.
  probe.mock.mockImplementationOnce(() => assert.fail('Busy'));
  store.setExistingDatabaseHooks({ probe, setAside: () => assert.fail() });
  await assert.rejects(store.setUserIdAndSecretKey(userId, 'secret'), /Busy/);
  assert.equal(keychain.secretsByAccount.size, 0);
  assert.equal(await store.getUserId(), undefined);

  await store.setUserIdAndSecretKey(userId, 'secret');
  assert.equal(await store.getUserId(), userId);
});

test('the database key stays through a rotation, its rewrap, and a sign-in with a new key', async () => {
  const { store, keychain } = openStore();
  await assert.rejects(store.rotateStoredSecretKey(ROTATION), /No credentials found/);
  await store.setUserIdAndSecretKey(userId, 'secret');
  const dbSecret = await store.getDbSecret();
  // Reads through a new store, so the comparisons cover what was persisted and not what the first
  // store remembers.
  const stored = () => openStore({}, keychain).store.getCredentialRecord();

  // The rotation replaces 'secret' with the new key but keeps the old pair in rewrapFrom, which
  // stays in the stored record until the rewrap is reported complete.
  const { rewrapFrom, ...rewrapped } = await store.rotateStoredSecretKey(ROTATION);
  assert.deepEqual(rewrapFrom, { publicKey: 'old', secretKey: 'secret' });
  assert.deepEqual(await stored(), { ...rewrapped, secretKey: NEXT, dbSecret, rewrapFrom });
  await store.completeStoredRewrap();
  assert.deepEqual(await stored(), rewrapped);
  // Signing in again as the same user with another key needs no sign-out, and keeps the database
  // key.
  await store.setUserIdAndSecretKey(userId, 'third');
  assert.deepEqual(await stored(), { userId, secretKey: 'third', dbSecret });
});

test('what a backup brings back under an earlier key can go through every rotation since', async () => {
  const { store, keychain } = openStore();
  const [first, second, third] = [newKeys(), newKeys(), newKeys()];
  await store.setUserIdAndSecretKey(userId, first.secretKey);
  await store.rotateStoredSecretKey({ ...second, oldPublicKey: first.publicKey });
  await store.rotateStoredSecretKey({ ...third, oldPublicKey: second.publicKey });
  await store.completeStoredRewrap();

  // Lists the old secret keys still to be worked through, oldest first, for a profile found under
  // the given public key.
  const oldKeysSince = async (profileKey: string) => {
    const record = (await store.getCredentialRecord())!;
    const rotations = await store.unfinishedRotations(record, profileKey);
    return rotations.map(({ oldSecretKey }) => oldSecretKey);
  };
  const both = [first.secretKey, second.secretKey];
  assert.deepEqual(await oldKeysSince(third.publicKey), []);
  // A key that belongs to no known rotation yields an empty list, not an error.
  assert.deepEqual(await oldKeysSince(newKeys().publicKey), []);
  assert.deepEqual(await oldKeysSince(first.publicKey), both);
  // Killed half-way, they are gone through again, whatever the profile says by then.
  assert.deepEqual(await oldKeysSince(second.publicKey), both);
  // The current key gave an empty list before. It now gives both old keys, because the pass begun
  // from the first key has not been completed.
  assert.deepEqual(await oldKeysSince(third.publicKey), both);
  await store.completeStoredRewrap();
  assert.deepEqual(await oldKeysSince(third.publicKey), []);

  await store.clearUserIdAndSecretKey();
  // After sign-out none of the three secret keys may appear as such in the keychain, yet signing
  // in with the third must make the second available again.
  const left = [...keychain.secretsByAccount].join();
  for (const { secretKey } of [first, second, third]) assert.ok(!left.includes(secretKey));
  await store.setUserIdAndSecretKey(userId, third.secretKey);
  assert.deepEqual(await oldKeysSince(second.publicKey), [second.secretKey]);
});

test('an identity from the environment is taken out of it, and can never be changed', async () => {
  const environment = { USER_ID: userId, SECRET_KEY: 'secret', DB_SECRET: '', OTHER: 'kept' };
  const { store } = openStore(environment);
  assert.deepEqual(await store.getCredentialRecord(), { ...credentials, dbSecret: LEGACY });
  // Reading the record has removed the identity variables from the object passed in, and left the
  // unrelated one alone.
  assert.deepEqual(environment, { OTHER: 'kept' });
  // Unlike the changes below, this call must resolve for a fixed identity.
  await store.completeStoredRewrap();

  const reservation = { ownerId: newid(), revision: 0 };
  // The second store has a user id but no secret key in its environment, and must be just as
  // fixed.
  for (const fixed of [store, openStore({ USER_ID: userId }).store]) {
    assert.equal(await fixed.isCredentialStoreMutable(), false);
    // Kept as functions so that each change starts inside its own assertion; promises started
    // together could reject before anything handled them.
    for (const change of [
      () => fixed.setUserIdAndSecretKey(userId, 'other'),
      () => fixed.rotateStoredSecretKey(ROTATION),
      () => fixed.clearUserIdAndSecretKey(),
      () => fixed.reserveCredentialInstall(),
      () => fixed.commitCredentialInstall(reservation, credentials),
      () => fixed.rollbackCredentialInstall(reservation),
    ]) {
      await assert.rejects(change, /Cannot change user id and secret key/);
    }
  }
  // A secret key without a user id is reported at the first read.
  await assert.rejects(
    openStore({ SECRET_KEY: 'secret' }).store.getUserId(),
    /USER_ID must be set/,
  );
});

test('a reservation keeps every other change out until it is committed or released', async () => {
  const { store } = openStore();
  const released = await store.reserveCredentialInstall();
  await assert.rejects(store.reserveCredentialInstall(), /is already in progress/);
  await assert.rejects(store.setUserIdAndSecretKey(userId, 'other'), /is in progress/);
  await assert.rejects(store.rotateStoredSecretKey(ROTATION), /is in progress/);
  await assert.rejects(store.clearUserIdAndSecretKey(), /is in progress/);
  await store.rollbackCredentialInstall(released);

  const held = await store.reserveCredentialInstall();
  // A released reservation stays dead even though another one is now held, so its former owner
  // cannot commit in place of the new one.
  await assert.rejects(store.commitCredentialInstall(released, credentials), /was lost/);
  const aborted = AbortSignal.abort();
  // An aborted signal stops the commit but does not use up the reservation, which the next commit
  // still relies on.
  await assert.rejects(store.commitCredentialInstall(held, credentials, aborted), /was lost/);
  await store.commitCredentialInstall(held, { ...credentials, dbSecret: 'prepared' });
  assert.equal(await store.getDbSecret(), 'prepared');
  await assert.rejects(store.reserveCredentialInstall(), /are already installed/);
});

test('a rollback removes what its own commit stored, and nothing else', async () => {
  const { store } = openStore();
  const first = await store.reserveCredentialInstall();
  const firstRevision = await store.commitCredentialInstall(first, credentials);
  // Without the revision from the commit, or with another owner's id, a rollback resolves but
  // leaves the stored identity in place. Both must match before it is removed.
  await store.rollbackCredentialInstall(first);
  await store.rollbackCredentialInstall({ ...first, ownerId: newid() }, firstRevision);
  assert.equal(await store.getUserId(), userId);
  await store.rollbackCredentialInstall(first, firstRevision);
  assert.equal(await store.getUserId(), undefined);

  const second = await store.reserveCredentialInstall();
  const secondRevision = await store.commitCredentialInstall(second, credentials);
  await store.rotateStoredSecretKey(ROTATION);
  // The rotation came after this commit, so the once valid owner and revision no longer remove
  // anything and the rotated key survives.
  await store.rollbackCredentialInstall(second, secondRevision);
  assert.equal(await store.getSecretKey(), NEXT);
});

test('of two users who sign in at the same moment one is stored, and only a sign-out gives their record up', async () => {
  const { store, keychain } = openStore();
  const other = newid();
  const signIn = (id: string, secretKey: string) => store.setUserIdAndSecretKey(id, secretKey);
  // Both start before either finishes. The first call wins, and allSettled lets the second one's
  // rejection be examined.
  const [, second] = await Promise.allSettled([signIn(userId, 'secret'), signIn(other, 'other')]);
  assert.match(String(Object(second).reason), /already holds an account.* sign out first/);
  assert.equal(await openStore({}, keychain).store.getSecretKey(), 'secret');
  await store.clearUserIdAndSecretKey();
  await signIn(other, 'other');
  assert.equal(await store.getUserId(), other);
});

test('a staged key outlives sign-out only while it has not become the key', async () => {
  const { store } = openStore();
  // In the first round the staged key differs from the one signed in with, and is still there
  // after sign-out. In the second they are equal, so nothing staged remains.
  for (const [secretKey, isKept] of [
    ['next', true],
    ['secret', false],
  ] as const) {
    const staged = { secretKey, issuedAt: 'today' };
    await store.setStagedKey(userId, staged);
    await store.setUserIdAndSecretKey(userId, 'secret');
    await store.clearUserIdAndSecretKey();
    assert.deepEqual(await store.getStagedKey(userId), isKept ? staged : undefined);
  }
});
