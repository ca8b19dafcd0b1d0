/*
 * Tests which version of a package a device selects and whether it may run it, in a personal store
 * and in a group with its founder and a Writer. Most tests store a package with some versions,
 * resolve or load it, and then compare the version that results with what was written down: the
 * package row that the store shares, and the preferences of the device. In a group, `carry` copies
 * the rows from one member's store to the other's, so a test decides when one learns of the
 * other's changes. The steps of a test build on one another, so their order matters.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { loadingIn, openLoadingPerson } from '../../test/support/loading';
import { packageRow } from '../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { storePackage, storeVersion } from '../../test/support/stored-packages';
import type { DataContext } from '../context/data-context';
import { getChunkStore } from '../data/files/chunk-registry';
import { Files } from '../data/files/files-table';
import { copyPackageToAnotherDataContext } from '../data/packages/copy';
import { type Package, Packages } from '../data/packages/packages';
import {
  type PackagePrefs,
  readPackagePrefs,
  updatePackagePrefs,
} from '../data/packages/preferences';
import { PackageVersions } from '../data/packages/versions';
import { deviceVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import { GroupMemberRole } from '../system/levels';
import { newid } from '../util/ids';
import { assertPackageBundleIntegrity, assertPackageVersionRunnable } from './runnable';
import { resolveDevicePackageVersion } from './version-resolver';

/** A group as its founder has it, and as a Writer has it. */
async function openGroup(t: TestContext) {
  const { person } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  const writer = await openPerson('Writer');
  // Registered before the join, so the Writer is closed even if joining or a later assertion
  // fails.
  t.after(() => writer.close());
  const joined = await joinGroup(group, writer, GroupMemberRole.Writer);
  return { founders: loadingIn(group), writers: loadingIn(joined) };
}

/** What a synchronisation would bring, past the same write checks. */
async function carry(from: DataContext, to: DataContext): Promise<void> {
  // Files go first, then the versions that name them, then the package rows that select a version,
  // so no row arrives ahead of what it refers to.
  for (const file of await Files(from).list()) await Files(to).saveFileRecord(file);
  for (const row of await PackageVersions(from).list()) await PackageVersions(to).save(row);
  for (const row of await Packages(from).list()) await Packages(to).save(row);
}

test('a device moves to the newest release that its range and tags allow', async (t) => {
  const { store } = await openLoadingPerson(t);
  // Each case holds the settings of the shared row, the preferences of the device and the version
  // expected when 1.2.0 is the start. Where both name a range or tags, the device's preference
  // wins: a pinned row with the preference 'patch' still moves to 1.2.1.
  const cases: [Partial<Package>, PackagePrefs, string][] = [
    [{}, {}, '2.0.0'],
    [{ versionFollowRange: 'minor' }, {}, '1.10.0'],
    [{ versionFollowRange: 'patch' }, {}, '1.2.1'],
    [{ versionFollowRange: 'pinned' }, {}, '1.2.0'],
    [{ versionFollowRange: 'pinned' }, { followRange: 'patch' }, '1.2.1'],
    [{ followVersionTags: '*' }, {}, '3.0.0'],
    [{ followVersionTags: '*' }, { followTags: 'stable' }, '2.0.0'],
    [{ followVersionTags: '*' }, { pinned: true }, '1.2.0'],
    [{ versionFollowRange: 'minor', activePackageVersionId: newid() }, {}, '0.9.0'],
  ];
  for (const [settings, prefs, expected] of cases) {
    const { row, packageId } = await storePackage(store, { version: '1.2.0' }, settings);
    // Stored out of order, so that the result can't come from the order of storing. Versions
    // compare by number: 'minor' gives 1.10.0, where a comparison as text would give 1.9.0. The
    // tag '*' lets 3.0.0 beta in, but not 4.0.0 dev.
    for (const label of ['0.9.0', '2.0.0', '1.10.0', '1.9.0', '1.2.1', '3.0.0 beta', '4.0.0 dev']) {
      // A label without a space leaves the tag undefined, so `storeVersion` gets none for '1.9.0'
      // but 'beta' for '3.0.0 beta'.
      const [version, versionTag] = label.split(' ');
      await storeVersion(store, packageId, { version, versionTag });
    }
    await updatePackagePrefs(packageId, prefs, store);
    const { loaded, pv, upgraded } = await resolveDevicePackageVersion(row, store);
    // Only the two cases that stay at 1.2.0 must report no upgrade.
    assert.deepEqual([loaded, pv?.version, upgraded], [true, expected, expected !== '1.2.0']);
    const { activePackageVersionId } = await readPackagePrefs(packageId, store);
    // In a personal store the device notes an upgrade in its own preferences. In the last case the
    // row selects an id that no stored version has, so 0.9.0 runs without being noted as a choice.
    const isOwnChoice = upgraded && !settings.activePackageVersionId;
    assert.equal(activePackageVersionId, isOwnChoice ? pv?.packageVersionId : undefined);
  }
});

test('a release that does not load leaves the active version running; older tags are taken over', async (t) => {
  const { store, person, stateOf } = await openLoadingPerson(t);
  const { userContext } = person;
  // Sets the older variable before the first resolve. The test never writes `followTags` itself,
  // so its value in the last assertion can only have come from here.
  await updateVariable(deviceVar(`deviceVersionTag_${person.userId}`, { userContext }), () => '*');
  const notes = await storePackage(store);
  // With '*' and the default range 2.0.0 is the one to move to, but its bundle can't be loaded.
  await storeVersion(store, notes.packageId, { version: '2.0.0', bundle: 'not an artifact' });
  assert.equal((await resolveDevicePackageVersion(notes.row, store)).upgraded, false);
  assert.equal(stateOf(notes), 'running 1.0.0');
  // There is no `activePackageVersionId` here: the upgrade that failed has left no choice behind.
  assert.deepEqual(await readPackagePrefs(notes.packageId, store), { followTags: '*' });
});

test('without a runtime a device falls back to a version without code, and returns with one', async (t) => {
  const { person, store, stateOf, loader } = await openLoadingPerson(t, { hasRuntime: false });
  // The only version has provider code, so at first there is nothing to fall back to and the
  // package is unsupported.
  const notes = await storePackage(store, { version: '3.0.0', providerSource: 'start()' });
  await updatePackagePrefs(notes.packageId, { pinned: true }, store);
  await loader.loadAllPackages();
  assert.equal(stateOf(notes), 'unsupported: This host has no isolated package runtime');
  // Neither of these has provider code, so both can run without a runtime, and the newer one is
  // taken although the device is pinned to 3.0.0.
  for (const version of ['1.0.0', '2.0.0']) await storeVersion(store, notes.packageId, { version });
  await loader.loadAllPackages();
  assert.equal(stateOf(notes), 'running 2.0.0');
  person.close();

  // Opens the same person again, this time with a runtime. The return to 3.0.0 works because the
  // fallback was never written to the preferences, which still hold nothing but the pin.
  const later = await openLoadingPerson(t, {}, person);
  await later.loader.loadAllPackages();
  assert.equal(later.stateOf(notes), 'running 3.0.0');
  assert.deepEqual(await readPackagePrefs(notes.packageId, later.store), { pinned: true });
});

test("an Admin's upgrade moves the group along; a Writer's stays on the device", async (t) => {
  const { founders, writers } = await openGroup(t);
  const { row, packageId, version } = await storePackage(founders.store);
  const newer = await storeVersion(founders.store, packageId, { version: '1.1.0' });
  await carry(founders.store, writers.store);
  // Comes after `carry`, so the Writer still has the name 'Notes', and `row` is now older than
  // what the founder's store holds.
  await Packages(founders.store).signAndSave({ ...row, name: 'Renamed meanwhile' });
  // Gives the shared name, the version that the shared row selects and the version that the device
  // has chosen for itself, after resolving with the older `row`.
  const outcomeIn = async ({ store }: typeof founders) => {
    await resolveDevicePackageVersion(row, store);
    const { name, activePackageVersionId } = (await Packages(store).get(packageId))!;
    const prefs = await readPackagePrefs(packageId, store);
    return [name, activePackageVersionId, prefs.activePackageVersionId];
  };
  const [oldId, newId] = [version.packageVersionId, newer.packageVersionId];
  // The Writer's device runs ahead by its own preference, while the shared row stays at the old
  // version.
  assert.deepEqual(await outcomeIn(writers), ['Notes', oldId, newId]);
  // The founder's upgrade goes into the shared row and not into the preferences. The new name
  // survives, so the upgrade must build on the stored row and not on the older one that was passed
  // in.
  assert.deepEqual(await outcomeIn(founders), ['Renamed meanwhile', newId, undefined]);
  // Once the version that the device went ahead to is gone, its preference must go too, or it
  // would go on naming a row that doesn't exist.
  await PackageVersions(writers.store).delete(newId);
  assert.deepEqual(await outcomeIn(writers), ['Notes', oldId, undefined]);
});

test('a device that is ahead of its group goes where the group has gone meanwhile, unless its user chose', async (t) => {
  const { founders, writers } = await openGroup(t);
  const cases = [
    { goesTo: 'rival', isUsersChoice: false, runs: 'rival' },
    { goesTo: 'first', isUsersChoice: false, runs: 'first' },
    { goesTo: 'first', isUsersChoice: true, runs: 'taken' },
  ] as const;
  for (const { goesTo, isUsersChoice, runs } of cases) {
    const { row, packageId, version: first } = await storePackage(founders.store);
    const taken = await storeVersion(founders.store, packageId, { version: '1.1.0' });
    await carry(founders.store, writers.store);
    // Takes the Writer's device ahead to 1.1.0 while the group's row still selects 1.0.0.
    await resolveDevicePackageVersion(row, writers.store);
    const { packageVersionId: activePackageVersionId } = taken;
    // Names the same version that the device has already moved to. Only the explicit update makes
    // it the user's choice, which then outlasts the group's move.
    if (isUsersChoice)
      await updatePackagePrefs(packageId, { activePackageVersionId }, writers.store);

    // Has the same number as `taken` but an id of its own, so the test must compare ids to tell
    // which of the two runs.
    const rival = await storeVersion(founders.store, packageId, { version: '1.1.0' });
    const versions = { first, taken, rival };
    // Going to `first` also pins the row. With 'latest' the device would be free to follow from
    // 1.0.0 to a 1.1.0 again.
    const chosen = await Packages(founders.store).signAndSave({
      ...row,
      activePackageVersionId: versions[goesTo].packageVersionId,
      versionFollowRange: goesTo === 'first' ? 'pinned' : 'latest',
    });
    await carry(founders.store, writers.store);
    const { pv } = await resolveDevicePackageVersion(chosen, writers.store);
    assert.equal(pv?.packageVersionId, versions[runs].packageVersionId);

    // The older `row` still selects `first`. Resolving with it must not overwrite the Admin's
    // later choice, so the stored row has to equal `chosen` in every field.
    await resolveDevicePackageVersion(row, founders.store); // one that had begun before the choice
    assert.deepEqual(await Packages(founders.store).get(packageId), chosen);
  }
});

test('while the selected version is still on its way, an older one stands in and changes no choice', async (t) => {
  const { founders } = await openGroup(t);
  // No version is stored under this id, as when the package row has come before its version.
  const arriving = newid();
  const { row, packageId } = await storePackage(
    founders.store,
    { version: '1.0.0' },
    { activePackageVersionId: arriving },
  );
  await founders.loader.loadAllPackages();
  assert.equal(founders.stateOf(row), 'running 1.0.0');
  // An Admin's device writes its upgrades to the shared row, so this makes sure that running 1.0.0
  // for the time being isn't taken for one.
  assert.equal((await Packages(founders.store).get(packageId))?.activePackageVersionId, arriving);
  assert.deepEqual(await readPackagePrefs(packageId, founders.store), {});
});

test("until a selected release's files have come, the newest earlier one that is here runs", async (t) => {
  const { store, loader, stateOf } = (await openGroup(t)).founders;
  const { row, packageId } = await storePackage(store, { version: '1.0.0' });
  for (const version of ['1.1.0', '1.2.0 beta']) {
    const [number, versionTag] = version.split(' ');
    await storeVersion(store, packageId, { version: number, versionTag });
  }
  // A privileged release isn't taken unasked unless the chosen one is privileged too. With the
  // beta's tag not followed either, 1.1.0 is the newest left below 2.0.0.
  await storeVersion(store, packageId, { version: '1.3.0', executionMode: 'privileged' }); // which nobody chose
  const selected = await storeVersion(store, packageId, { version: '2.0.0' });
  const { packageVersionId: activePackageVersionId, packageBundleFileId } = selected;
  await Packages(store).signAndSave({ ...row, activePackageVersionId });
  const { chunkHashes = [] } = (await Files(store).get(packageBundleFileId))!;
  const chunks = await getChunkStore();
  // Kept so that the file can come back later. Only the first chunk is saved and restored, so the
  // bundle must fit into one.
  const contents = await chunks.get(chunkHashes[0]!);
  await chunks.delete(chunkHashes, Number.POSITIVE_INFINITY);

  await loader.loadAllPackages();
  // The status and the reason speak of the selected 2.0.0, the number of the version that runs
  // meanwhile.
  assert.match(stateOf(row), /^unavailable 1\.1\.0: The selected version's bundle file is not on/);
  await chunks.put(chunkHashes[0]!, contents!);
  await loader.loadAllPackages({ force: true });
  assert.equal(stateOf(row), 'running 2.0.0');
  // Neither the fallback to 1.1.0 nor the return to 2.0.0 was noted as a choice of the device.
  assert.deepEqual(await readPackagePrefs(packageId, store), {});
});

test("in a group, code runs only by an Admin's choice or by the device's own", async (t) => {
  const { founders, writers } = await openGroup(t);
  const { row, packageId, version: release } = await storePackage(founders.store);
  await carry(founders.store, writers.store);
  // Made and signed in the Writer's store, then carried to the founder below, whose device has not
  // activated it.
  const dev = await storeVersion(writers.store, packageId, { version: '2.0.0', versionTag: 'dev' });
  const renamed = await Packages(writers.store).signAndSave({ ...row, name: 'By a Writer' });
  await carry(writers.store, founders.store);

  const { store, loader, stateOf } = founders;
  await loader.loadAllPackages();
  assert.equal(stateOf(row), 'running 1.0.0'); // a Writer may rename it, which chooses nothing
  // Keeps the signature of the Writer's rename but changes the follow range. The range is part of
  // the selection, so a Writer's signature isn't enough for it.
  const followed = { ...renamed, versionFollowRange: 'latest' } as const;
  const unapproved = assertPackageVersionRunnable(followed, release, store);
  await assert.rejects(unapproved, /A group package selection needs an Admin's signature/);
  // Asking for the dev version by its id doesn't count as activating it. The load fails, and 1.0.0
  // goes on running, as the number in the state shows.
  await loader.loadPackage(row, { packageVersionId: dev.packageVersionId, force: true });
  assert.equal(
    stateOf(row),
    'failed 1.0.0: Activate this dev version on this device before running it',
  );
  // The first pair relabels the Writer's dev version as a stable release, the second offers a
  // release to the row of a different package.
  const refusals = [
    [{ ...dev, versionTag: 'stable' }, row, /Write not authorized: PackageVersions/],
    [release, { ...row, ...packageRow() }, /belongs to another package/],
  ] as const;
  for (const [version, ofRow, refusal] of refusals) {
    await assert.rejects(assertPackageVersionRunnable(ofRow, version, store, true), refusal);
  }

  // An activation that lacks its tag counts only for the one who signed the version.
  for (const { store } of [founders, writers]) {
    // Naming the id alone is a full activation, which the next line accepts for both members. The
    // tag is then cleared to leave an activation without it.
    await updatePackagePrefs(packageId, { activePackageVersionId: dev.packageVersionId }, store);
    await assertPackageVersionRunnable(renamed, dev, store);
    await updatePackagePrefs(packageId, { activePackageVersionTag: undefined }, store);
  }
  // Outside the loop `store` is the founder's again. The founder didn't sign the dev version and
  // is refused, while the Writer, who did, gets it running.
  await assert.rejects(assertPackageVersionRunnable(renamed, dev, store), /Activate this dev/);
  await writers.loader.loadAllPackages();
  assert.equal(writers.stateOf(row), 'running 2.0.0');
});

test('a package does not run a version of another one that has taken the place of its own', async (t) => {
  const { store, loader, stateOf } = await openLoadingPerson(t);
  const { row, version } = await storePackage(store, { versionTag: 'dev' });
  // The spread keeps `packageVersionId`, so this replaces the version that the row selects instead
  // of adding another. The row itself is unchanged, and only the version's `packageId` gives the
  // exchange away.
  await PackageVersions(store).signAndSave({
    ...version,
    packageId: newid(),
    versionTag: 'stable',
  });
  await loader.loadAllPackages();
  assert.equal(stateOf(row), 'failed: Package version belongs to another package');
});

test("a group's bundle must be the one that the signed version names", async (t) => {
  const { store, loader, stateOf } = (await openGroup(t)).founders;
  const { row, version, packageId } = await storePackage(store, { uiBundle: 'ui' });
  // Only the file id of this version is used, to point the release at other code.
  const { packageBundleFileId } = await storeVersion(store, packageId, {
    versionTag: 'dev',
    providerSource: 'steal()',
  });
  // The new signature covers the exchanged file id, but the spread keeps the hash of the old
  // bundle. A valid signature is therefore not enough: the content must match the hash as well.
  await PackageVersions(store).signAndSave({ ...version, packageBundleFileId });
  await loader.loadAllPackages();
  assert.equal(
    stateOf(row),
    'failed: Package package bundle hash does not match the authorized version',
  );
  // The text that was stored as the UI bundle passes, which shows that the check isn't simply
  // refusing everything.
  assertPackageBundleIntegrity(version, 'ui', 'ui');
  assert.throws(() => assertPackageBundleIntegrity(version, 'routes', ''), /routes bundle hash/);
});

test('a package copied into a group runs there, also after it was once deleted there', async (t) => {
  const { store, loader, stateOf } = (await openGroup(t)).founders;
  const personal = store.userContext.userDataContext;
  const { packageId, version } = await storePackage(personal, { routesBundle: 'routes' });
  await storeVersion(personal, packageId, { version: '2.0.0' });
  await copyPackageToAnotherDataContext(packageId, personal, store);
  // Deletes both the row and its version, so the second copy has to bring back ids that this store
  // has already deleted.
  await Packages(store).delete(packageId);
  await PackageVersions(store).delete(version.packageVersionId);
  const row = await copyPackageToAnotherDataContext(packageId, personal, store);
  await loader.loadAllPackages();
  assert.equal(stateOf(row), 'running 1.0.0');
  // These are the code and the routes of 1.0.0. The files of 2.0.0, which the personal store holds
  // too, stay behind, and copying twice adds no duplicates.
  assert.equal(await Files(store).count(), 2);
  await assert.rejects(copyPackageToAnotherDataContext(newid(), personal, store), /not found in/);
});

test('a pinned device keeps its version until the pin is named too', async (t) => {
  const { store } = await openLoadingPerson(t);
  const { packageId, version } = await storePackage(store);
  const selection = { activePackageVersionId: version.packageVersionId };
  await updatePackagePrefs(packageId, { ...selection, pinned: true }, store);
  // Clears the version without mentioning the pin. That part has no effect while the pin holds,
  // but `followTags` from the same update is applied.
  await updatePackagePrefs(
    packageId,
    { activePackageVersionId: undefined, followTags: '*' },
    store,
  );
  // The tag was never passed in: it is noted along with the id of the version.
  const kept = { ...selection, activePackageVersionTag: 'stable', pinned: true, followTags: '*' };
  assert.deepEqual(await readPackagePrefs(packageId, store), kept);
  // With the pin named in the same update, the version, its tag and the pin all go, and the
  // unrelated `followTags` stays.
  await updatePackagePrefs(
    packageId,
    { activePackageVersionId: undefined, pinned: undefined },
    store,
  );
  assert.deepEqual(await readPackagePrefs(packageId, store), { followTags: '*' });
});
