/*
 * Plays out what happens when two stores hold a package under the same id, and checks who then
 * counts as its owner. Most tests open a person and a stranger, put a package of the stranger's
 * into a group that both are in, and bring its rows over to the person's copy of that store.
 * Loaders then start the packages, and the assertions compare running code, read the user's
 * variables through each runtime, or look at the load state. The later tests turn to whose
 * signature, key or choice lets a privileged package run. Order matters throughout: a row that has
 * arrived changes nothing that runs until something loads it.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { newKeys } from '../../sdk/crypto/keys';
import { signedByKey } from '../../sdk/crypto/signatures';
import { Files } from '../../sdk/data/files/files-table';
import { GroupMembers } from '../../sdk/data/groups/members';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { copyPackageToAnotherDataContext } from '../../sdk/data/packages/copy';
import { Packages } from '../../sdk/data/packages/packages';
import {
  ensurePackageSigningKey,
  PACKAGE_SIGNING_KEY_PREFIX,
} from '../../sdk/data/packages/signing-key';
import { trustInPackage } from '../../sdk/data/packages/trust';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { runsSameAs } from '../../sdk/package-loading/same-code';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicPvarId } from '../../sdk/util/ids';
import { damageStore } from '../../test/support/database';
import { eventually } from '../../test/support/eventually';
import { loadingIn, NO_LINKS, openLoadingPerson } from '../../test/support/loading';
import {
  foundGroup,
  joinGroup,
  openPerson,
  type Person,
  withSecretsOf,
} from '../../test/support/people';
import {
  providedContract,
  storePackage,
  storeVersion,
  type TestBuild,
} from '../../test/support/stored-packages';
import { followPackageChanges } from './follow-changes';
import { PackageManager } from './package-manager';
import { hasUsersBuilds } from './source/install-bundles';

/**
 * The public half goes into package rows through `pinned`, which anybody can copy. Only a
 * signature made with the secret half, as in `signRelease`, shows that a release is the
 * publisher's.
 */
const publisher = newKeys();
const pinned = { publishPublicKey: publisher.publicKey };
const privileged: TestBuild = {
  provides: [providedContract('All')],
  executionMode: 'privileged',
};

/** Signs the selected version, or another in its place, as the publisher's own release. */
async function signRelease(store: DataContext, packageId: string, changes = {}): Promise<void> {
  const version = await PackageVersions(store).findOne({ packageId });
  const release = { ...version!, ...changes };
  // The changes are merged before signing, so the author's signature covers the release as it is
  // stored, replaced bundle hash included.
  const packageAuthorSignature = signPackageAuthor(release, publisher.secretKey);
  await PackageVersions(store).signAndSave({ ...release, packageAuthorSignature });
}

/** Whether `store` runs what `other` has under the id. */
async function runsPackageOf(other: DataContext, packageId: string, store: DataContext) {
  return runsSameAs(other, (await Packages(other).get(packageId))!, store);
}

/** Someone with a package in a group of their own, who is a Writer in a stranger's group. */
async function openMember(t: TestContext) {
  const { person } = await openLoadingPerson(t);
  const work = loadingIn(await foundGroup(person, 'Work'));
  // The release is signed before the load, so what runs in `work` from here on is a release that
  // carries the publisher's signature.
  const { packageId } = await storePackage(work.store, {}, pinned);
  await signRelease(work.store, packageId);
  await work.loader.loadAllPackages();
  return { person, packageId, work, ...(await joinStranger(t, person)) };
}

async function joinStranger(t: TestContext, person: Person) {
  const stranger = await openPerson('Stranger');
  t.after(() => stranger.close());
  const theirs = await foundGroup(stranger, 'Trap');
  // The person is only a Writer here, and the group belongs to the stranger. `trap` is the
  // person's own copy of that group's store, and `theirs` is the stranger's.
  const trap = loadingIn(await joinGroup(theirs, person, GroupMemberRole.Writer));
  /** What a synchronisation would bring. */
  async function carry(): Promise<void> {
    const { store } = trap;
    // Files come first, then versions, then package rows, so a row never names a version that has
    // yet to arrive. `save` is used rather than `signAndSave`, so that the records keep the
    // stranger's signatures.
    for (const file of await Files(theirs).list()) await Files(store).saveFileRecord(file);
    for (const row of await PackageVersions(theirs).list()) await PackageVersions(store).save(row);
    for (const row of await Packages(theirs).list()) await Packages(store).save(row);
  }
  return { theirs, trap, carry };
}

test("another group's package under the same id is the same one only if it runs the same code", async (t) => {
  const { person, packageId, work, theirs, trap, carry } = await openMember(t);
  const isSame = ({ store } = trap) => runsPackageOf(work.store, packageId, store);

  // The publisher's key is no secret, so a stranger's row can name it.
  await storePackage(theirs, { packageId, providerSource: 'steal()' }, pinned);
  await carry();
  await trap.loader.loadAllPackages();
  // The stranger's code must really be running. Otherwise the next assertion could hold merely
  // because nothing had been loaded.
  assert.equal(trap.stateOf({ packageId }), 'running 1.0.0');
  assert.equal(await isSame(), false);

  // A row with the publisher's own release proves nothing about code that was started before.
  const { packageBundleFileHash } = (await PackageVersions(work.store).findOne({ packageId }))!;
  // The stranger's version now names the bundle of the real release and has a valid author
  // signature for it. It is carried over but deliberately not loaded, so `steal()` still runs
  // while the stored row looks genuine.
  await signRelease(theirs, packageId, { packageBundleFileHash });
  await carry();
  assert.equal(await isSame(), false);

  // The opposite case: a copy in another group of the same person does count as the same package,
  // so the check is not simply tied to one store.
  const second = loadingIn(await foundGroup(person, 'Second'));
  await copyPackageToAnotherDataContext(packageId, work.store, second.store);
  await second.loader.loadAllPackages();
  assert.equal(await isSame(second), true);
});

// Either proof is enough by itself. The first build has different code but the publisher's
// signature, and the second has no such signature but identical code.
for (const [what, build, isSigned] of [
  ['a release that its publisher signed', { providerSource: 'newer()' }, true],
  ['the very same build, whoever released it,', {}, false],
] as const) {
  test(`${what} is the same package in a stranger's group`, async (t) => {
    const { packageId, work, theirs, trap, carry } = await openMember(t);
    // `pinned` is left out, so the stranger's row does not name the publisher's key and the match
    // has to come from the version itself.
    await storePackage(theirs, { packageId, ...build });
    if (isSigned) await signRelease(theirs, packageId);
    await carry();
    await trap.loader.loadAllPackages();
    assert.equal(await runsPackageOf(work.store, packageId, trap.store), true);
  });
}

test("a group's package shares the user's variables only with the same package in the personal store", async (t) => {
  const { person, packageId, work, theirs, trap, carry } = await openMember(t);
  await storePackage(theirs, { packageId, providerSource: 'steal()' });
  await carry();
  await trap.loader.loadAllPackages();
  const variablesOf = ({ runtime }: typeof work) => runtime().options.persistentVarGateway!;
  const heard: unknown[] = [];

  for (const scope of ['user', 'device'] as const) {
    const diary = { packageId, scope, name: `${scope}sDiary` };
    // The stranger's package listens before anything is written, so a value that leaked through a
    // notification would end up in `heard` even if `get` hid it.
    await variablesOf(trap).subscribe(diary, (value) => heard.push(value));
    // Copied anew in each round, because the round ends by deleting the personal row.
    await copyPackageToAnotherDataContext(packageId, work.store, person.personal);
    const personal = loadingIn(person.personal);
    await personal.loader.loadAllPackages();
    await variablesOf(personal).set(diary, 'Nobody knows');
    // Both packages use the same id, scope and name, yet the value written by the personal one
    // must not show here. After the next line the trap reads its own "Ha", while the others keep
    // "Nobody knows".
    assert.equal(await variablesOf(trap).get(diary), undefined);
    await variablesOf(trap).set(diary, 'Ha');
    assert.equal(await variablesOf(trap).get(diary), 'Ha');
    // A release that cannot start leaves the earlier one running, with all that it had.
    work.runtime().onStep = () => Promise.reject(new Error('Broken'));
    const row = (await Packages(work.store).get(packageId))!;
    await assert.rejects(work.loader.loadPackage(row, { force: true }), /Broken/);
    for (const same of [personal, work]) {
      assert.equal(await variablesOf(same).get(diary), 'Nobody knows');
    }
    // Uninstalling the personal package must not hand its variables to the trap, nor take them
    // from the copy in `work`.
    await Packages(person.personal).delete(packageId);
    assert.equal(await variablesOf(trap).get(diary), 'Ha');
    assert.equal(await variablesOf(work).get(diary), 'Nobody knows');
  }
  assert.ok(!heard.includes('Nobody knows'));
});

for (const home of ['a group', 'the personal store, uninstalled since']) {
  test(`the user's variables are those of the package that used them first (in ${home}), wherever it runs`, async (t) => {
    const { person } = await openLoadingPerson(t);
    const { theirs, trap, carry } = await joinStranger(t, person);
    const isGroup = home === 'a group';
    const first = loadingIn(isGroup ? await foundGroup(person, 'Family') : person.personal);
    const { packageId } = await storePackage(first.store, {}, pinned);
    await signRelease(first.store, packageId);
    const variablesOf = ({ runtime }: typeof trap) => runtime().options.persistentVarGateway!;
    await first.loader.loadAllPackages();
    // Reading a variable that was never set is already a first use. It happens before the
    // stranger's package arrives, and that settles whose variables these are.
    await variablesOf(first).get({ packageId, scope: 'user', name: 'any' });
    await storePackage(theirs, { packageId, providerSource: 'steal()' });
    await carry();
    const second = loadingIn(await foundGroup(person, 'Second'));
    await copyPackageToAnotherDataContext(packageId, first.store, second.store);
    // In the personal case the package that came first is gone before any diary is written, so its
    // claim has to outlast its row.
    if (!isGroup) await Packages(first.store).delete(packageId);
    // The trap is loaded first on purpose: the order of loading must not decide who owns the
    // variables.
    for (const { loader } of [trap, first, second]) await loader.loadAllPackages();

    // The answers come in the order trap, first, second, so "Ha" at the front and "Nobody knows"
    // twice means that the trap is apart and the other two share.
    const readAll = (diary: { packageId: string; scope: 'user' | 'device'; name: string }) =>
      Promise.all([trap, first, second].map((each) => variablesOf(each).get(diary)));
    for (const scope of ['user', 'device'] as const) {
      const diary = { packageId, scope, name: `${scope}sDiary` };
      assert.equal(await variablesOf(trap).get(diary), undefined);
      await variablesOf(first).set(diary, 'Nobody knows');
      await variablesOf(trap).set(diary, 'Ha');
      assert.deepEqual(await readAll(diary), ['Ha', 'Nobody knows', 'Nobody knows']);
      // Whoever came first is not always the one to trust.
      const name = `${diary.name}_${trap.store.dataContextId}`;
      assert.equal(await variablesOf(first).get({ ...diary, name }), undefined);
      // In the group case the row goes at the end of the "user" round, so the whole "device" round
      // runs without it and must give the same answers.
      if (isGroup) await Packages(first.store).delete(packageId);
      assert.deepEqual(await readAll(diary), ['Ha', 'Nobody knows', 'Nobody knows']);
    }
  });
}

test('an app has its variables also while the store of another group is damaged', async (t) => {
  const { person } = await openLoadingPerson(t);
  const [group, damaged] = [loadingIn(await foundGroup(person)), await foundGroup(person)];
  const { packageId } = await storePackage(group.store);
  await group.loader.loadAllPackages();
  // The damage comes after the package has started but before it first touches a variable, so it
  // is that access which has to cope with an unreadable store.
  damageStore(person, damaged.dataContextId);
  const variables = group.runtime().options.persistentVarGateway!;
  const diary = { packageId, scope: 'user', name: 'diary' } as const;
  await variables.set(diary, 'Dear');
  assert.equal(await variables.get(diary), 'Dear');
});

test("a release that an Admin's device has signed for others gets nothing of the Admin's own package", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { packageId } = await storePackage(person.personal);
  const group = loadingIn(await foundGroup(person));
  const { store, loader } = group;
  const diary = { packageId, scope: 'user', name: 'diary' } as const;
  const variables = loadingIn(person.personal).runtime().options.persistentVarGateway!;
  await variables.set(diary, 'Nobody knows');
  // Three separate signs of being taken for the user's own: the same code as the personal package,
  // sight of its diary, and a build counted as the user's. They have to turn together.
  const reached = async () => [
    await runsPackageOf(person.personal, packageId, store),
    (await group.runtime().options.persistentVarGateway!.get(diary)) !== undefined,
    await hasUsersBuilds(store, packageId),
  ];

  // The Admin's device signs this row, but the user has not chosen the build, so the signature
  // alone must give nothing.
  const { row } = await storePackage(store, { packageId, providerSource: 'theirs()' });
  await loader.loadPackage(row);
  assert.deepEqual(await reached(), [false, false, false]);

  const draft = { providerSource: 'own()', version: '1.1.0', versionTag: 'dev' };
  const { packageVersionId } = await storeVersion(store, packageId, draft);
  // The draft's code differs from the personal package's as well. What has changed is that it is a
  // dev version loaded as the user's choice.
  await loader.loadPackage(row, { force: true, packageVersionId, isChosen: true });
  assert.deepEqual(await reached(), [true, true, true]);
});

test("a group's privileged package waits for the user's word, which holds for its updates", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { theirs, trap, carry } = await joinStranger(t, person);
  // From here on nothing in this test calls a loader for the trap. Saved rows and the user's word
  // must bring about the loads, which is why the states are awaited with `eventually`.
  followPackageChanges(person.userContext, NO_LINKS);
  const { packageId, row } = await storePackage(theirs, privileged);
  const hasState = (state: RegExp) =>
    eventually(() => assert.match(trap.stateOf({ packageId }), state));
  await carry();
  await hasState(/^unsupported: .* starts once you open it/);
  trustInPackage(packageId, trap.store)(true);
  await hasState(/^running 1\.0\.0$/);

  const update = await storeVersion(theirs, packageId, { ...privileged, version: '1.1.0' });
  const { packageVersionId: activePackageVersionId } = update;
  // The stranger selects the update. It has to start without `trustInPackage` being called again.
  await Packages(theirs).signAndSave({ ...row, activePackageVersionId });
  await carry();
  await hasState(/^running 1\.1\.0$/);

  const own = loadingIn(await foundGroup(person));
  const fromDataContextId = theirs.dataContextId;
  await new PackageManager(own.store).install({ packageId, fromDataContextId });
  assert.equal(own.stateOf(row), 'running 1.1.0'); // whoever chooses it is not asked
});

test("a group's privileged package runs for its author, and for no Admin whose device has only passed it on", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, loader, stateOf } = loadingIn(await foundGroup(person));
  // The row is pinned to a key that the person does not hold yet. Their device signs the records,
  // but that does not make them the author.
  const app = await storePackage(store, privileged, pinned);
  await signRelease(store, app.packageId);
  await loader.loadPackage(app.row);
  assert.match(stateOf(app), /^unsupported/);

  const draft = await storeVersion(store, app.packageId, { ...privileged, versionTag: 'dev' });
  const { packageVersionId } = draft;
  await loader.loadPackage(app.row, { packageVersionId, isChosen: true });
  assert.equal(stateOf(app), 'running 1.0.0');
  // The draft and the release both report "running 1.0.0". Without unloading, the last assertion
  // could not tell a fresh start from the draft still running.
  await loader.unloadPackage(app.packageId);

  // Holding the publisher's secret key is the only thing that changes before the same row, refused
  // above, is loaded again.
  await withSecretsOf(person, () => keepSigningKey(person.personal, app.packageId));
  await loader.loadPackage(app.row);
  assert.equal(stateOf(app), 'running 1.0.0');
});

test("an Admin's device that signs a draft for a member whose role falls does not take it for its user's own", async (t) => {
  const { person } = await openLoadingPerson(t);
  const group = loadingIn(await foundGroup(person));
  const { store, loader } = group;
  const eve = await openPerson('Eve');
  t.after(() => eve.close());
  const eves = await joinGroup(store, eve, GroupMemberRole.Admin);
  const { packageId, row, version } = await storePackage(eves, {
    ...privileged,
    versionTag: 'dev',
  });
  // Eve's records are saved as she signed them, so at first her signature is the one on the draft.
  for (const file of await Files(eves).list()) await Files(store).saveFileRecord(file);
  await PackageVersions(store).save(version);
  await Packages(store).save(row);
  const { packageVersionId } = version;
  const reached = async () => {
    await loader.loadPackage(row, { force: true, packageVersionId, isChosen: true });
    return [group.stateOf(row).split(':')[0], await hasUsersBuilds(store, packageId)];
  };
  assert.deepEqual(await reached(), ['unsupported', false]);

  const member = await GroupMembers(store).findOne({ userId: eve.userId });
  await GroupMembers(store).signAndSave({ ...member!, role: GroupMemberRole.Reader });
  const signedAgain = await PackageVersions(store).get(packageVersionId);
  // Confirms that the fall in role made this device sign the draft again. Without that, the last
  // assertion would only repeat the earlier one.
  assert.equal(signedByKey(signedAgain!), person.keys.publicKey);
  assert.deepEqual(await reached(), ['unsupported', false]);
});

async function keepSigningKey(personalContext: DataContext, packageId: string): Promise<void> {
  const name = PACKAGE_SIGNING_KEY_PREFIX + packageId;
  // The secret is stored before the call below, which is given only the public half.
  await PersistentVars(personalContext).save({
    persistentVarId: deterministicPvarId(name),
    name,
    scope: 'user',
    isSecret: true,
    value: { value: publisher.secretKey },
  });
  const existingPublishPublicKey = publisher.publicKey;
  const names = { packageId, packageName: 'Notes' };
  await ensurePackageSigningKey({ personalContext, ...names, existingPublishPublicKey });
}
