/*
 * Checks when a version becomes the selected one, for a device, for a group or by the follow
 * rules, and that a failed load or another member's change does not upset what was selected. The
 * tests store packages through helpers, act through the promotion, selection and follow functions,
 * and then compare the stored rows, the device's preferences and the loader's state. Tests that
 * promote must first configure a host, for its secret key. Those about incoming changes must call
 * followPackageChanges before the change arrives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { Files } from '../../sdk/data/files/files-table';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { readPackagePrefs } from '../../sdk/data/packages/preferences';
import { releaseIdOf } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import type { Field } from '../../sdk/orm/types';
import { createIsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/stored-tables';
import { tableDeclarationsOf } from '../../sdk/package-runtime/gateways/table-declaration';
import { GroupMemberRole } from '../../sdk/system/levels';
import { fieldOf } from '../../test/support/contracts';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { loadingIn, NO_LINKS, openLoadingPerson } from '../../test/support/loading';
import { addMember, foundGroup, newIdentity } from '../../test/support/people';
import { storePackage, storeVersion } from '../../test/support/stored-packages';
import { forgeChange } from '../../test/support/synced-stores';
import { inPackageTurn } from './contexts';
import { followPackageChanges } from './follow-changes';
import { activateBestEligibleVersion, readApprovedPackage } from './follow-rules';
import { configurePackagesHost, type PackagesHost } from './host';
import { promoteVersion } from './promotion';
import { selectForDevice, selectForGroup } from './selection';

// The device has chosen the dev build 1.1.0 for itself. Promoting the older beta must leave that
// choice alone and report that nothing was activated.
test("a device that runs its author's next build stays on it when the group's version is promoted", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  // Only the secret key is provided. The casts let so small a host pass, and any other member
  // would be undefined.
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  const { packageId, row, version: beta } = await storePackage(store, { versionTag: 'beta' });
  const next = await storeVersion(store, packageId, { version: '1.1.0', versionTag: 'dev' });
  await selectForDevice(store, row, next);
  assert.equal((await promoteVersion(store, beta, 'stable')).activated, false);
  const { activePackageVersionId } = await readPackagePrefs(packageId, store);
  assert.equal(activePackageVersionId, next.packageVersionId);
});

// The first attempt stores the release and then fails to select it. The second starts from the
// same dev version and has to finish the selection, though the release is there already.
test('a promotion that was cut short before its selection can be repeated', async (t) => {
  const { person } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  const { store, stateOf } = loadingIn(await foundGroup(person));
  const { packageId, row } = await storePackage(store, {}, { versionFollowRange: 'latest' });
  const dev = await storeVersion(store, packageId, { version: '1.1.0', versionTag: 'dev' });
  await selectForDevice(store, row, dev);
  // Only the package row refuses to be saved. Versions live in another table, so the release
  // itself is still written. This works because promotion gets the same table object from
  // Packages(store) as the test does.
  const selecting = t.mock.method(Packages(store), 'signAndSave', () => {
    throw new Error('The disk is full');
  });
  // The failed save does not reach the caller as an error, but shows as `activated: false`.
  assert.equal((await promoteVersion(store, dev, 'stable')).activated, false);
  selecting.mock.restore();
  const { activated, promoted } = await promoteVersion(store, dev, 'stable');
  const selectedId = (await Packages(store).get(packageId))?.activePackageVersionId;
  assert.deepEqual([activated, selectedId], [true, promoted.packageVersionId]);
  assert.equal(stateOf(row), 'running 1.1.0');
});

// The release is not made by promoteVersion here but appears in the store, as one from another
// device would. This device's own choice has to move from the dev version to it.
test('a device goes from a dev version to its release, whichever device released it', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, loader, runtime, stateOf } = loadingIn(await foundGroup(person));
  const { packageId, row, version: dev } = await storePackage(store, { versionTag: 'dev' });
  await loader.loadAllPackages();
  followPackageChanges(person.userContext, NO_LINKS);
  await selectForDevice(store, row, dev);
  const { steps } = runtime();
  // The content is that of the dev version. The id comes from releaseIdOf, which ties the release
  // to the build that it was made from.
  const release = { ...dev, packageVersionId: releaseIdOf(dev), versionTag: 'stable' };
  await PackageVersions(store).signAndSave(release);
  await eventually(async () => {
    const { activePackageVersionId } = await readPackagePrefs(packageId, store);
    assert.equal(activePackageVersionId, release.packageVersionId);
    assert.equal(steps.at(-1), 'promote stable');
  });
  assert.deepEqual([stateOf(row), steps.length], ['running 1.0.0', 2]); // the build ran on
});

// A Writer's signature on the package row must not cost the group its approved row:
// readApprovedPackage has to go on answering, and with the new name.
test('an app that a Writer has renamed goes on getting updates', async (t) => {
  const { person } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  const writer = newIdentity();
  await addMember(group, writer, GroupMemberRole.Writer);
  const { packageId, row } = await storePackage(group);
  const synced = await openGroupStore(person, group.dataContextId);
  followPackageChanges(person.userContext, NO_LINKS);

  const signedAt = Date.now() + 200_000; // ahead, so that nobody's next version would count
  // Signed with the Writer's key, not with that of the person whose store receives it.
  const value = addSignatureToObject({ ...row, name: 'Renamed', signedAt }, writer.keys.secretKey);
  const change = forgeChange({ tableName: 'Packages', recordId: packageId, value }, signedAt);
  const { userId, keys } = writer;
  // The change enters the way a synced one does, with its sender's identity, and has to be
  // accepted: a refused one would prove nothing.
  assert.ok(await synced.receive([change], { userId, publicKey: keys.publicKey }));
  await eventually(async () =>
    assert.equal((await readApprovedPackage(group, packageId))?.name, 'Renamed'),
  );
});

// The Writer deletes two versions and puts a dev version in the place of the one that runs. Only
// the running release may come back; the unused one stays deleted.
test('a Writer who deletes the release that a group runs takes the app from nobody', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store: group, loader, stateOf } = loadingIn(await foundGroup(person));
  const writer = newIdentity();
  await addMember(group, writer, GroupMemberRole.Writer);
  const { packageId, row, version } = await storePackage(group);
  // Selected by nobody, so its deletion has to stand.
  const unused = await storeVersion(group, packageId, { version: '0.9.0' });
  const synced = await openGroupStore(person, group.dataContextId);
  followPackageChanges(person.userContext, NO_LINKS);

  // Dated ahead, and with a dev version in the place of the release.
  const { tableName } = PackageVersions(group);
  // The delete and the planted row aim at the same record.
  const place = { tableName, recordId: version.packageVersionId };
  const signedAt = Date.now() + 200_000;
  const planted = { ...version, versionTag: 'dev', version: '9.0.0', signedAt };
  const value = addSignatureToObject(planted, writer.keys.secretKey);
  // The delete is dated one millisecond before the planted row, so that the row counts as the
  // later change to that record.
  const changes = [
    forgeChange({ ...place, op: 'delete' }, signedAt - 1),
    forgeChange({ ...place, value }, signedAt),
    forgeChange({ tableName, recordId: unused.packageVersionId, op: 'delete' }, signedAt),
  ];
  const { userId, keys } = writer;
  assert.ok(await synced.receive(changes, { userId, publicKey: keys.publicKey }));
  await eventually(async () => {
    const versions = await PackageVersions(group).list({ packageId });
    // The whole list is compared, so it fails as long as 9.0.0 is still there, 1.0.0 is not back,
    // or 0.9.0 has returned.
    assert.deepEqual(
      versions.map((each) => [each.version, each.versionTag]),
      [[version.version, version.versionTag]],
    );
  });
  // Loaded once more, to show that the release that came back can run and not just be listed.
  await loader.loadAllPackages();
  assert.equal(stateOf(row), 'running 1.0.0');

  // Its author's store brings it back with its code, but only where no row of it is left.
  await Files(group).deleteFile(version.packageBundleFileId);
  await PackageVersions(group).delete(version.packageVersionId);
  // An empty operation that waits for its turn, so that work begun earlier for this package is
  // over. Polling could not show an absence: it would pass before anything had time to bring the
  // row back.
  await inPackageTurn(group, packageId, async () => {});
  assert.equal(await PackageVersions(group).get(version.packageVersionId), undefined);
});

// Both package versions declare table version 1 while the store is made to hold version 2.
// Selecting 0.9.0 would mean going from 2 back to 1, which has to be refused for the group and for
// the device.
test('a version whose tables the store has left behind is not selected', async (t) => {
  const { store } = await openLoadingPerson(t);
  const table = { primaryKeyName: 'id', fields: [fieldOf('id', { type: 'id' })] };
  const tables = [{ ...table, name: 'Notes', versionNumber: 1 }];
  const { packageId, row } = await storePackage(store, { tables });
  const older = await storeVersion(store, packageId, { version: '0.9.0', tables });
  const newest = { ...table, packageId, tableName: 'Notes', versionNumber: 2 };
  await createIsolatedPackageTableGateway(store).register(newest);
  for (const select of [selectForGroup, selectForDevice]) {
    await assert.rejects(select(store, row, older), /downgrade from version 2 to 1/);
  }
  // Neither of the refused selections may have touched the package row.
  assert.deepEqual(await Packages(store).get(packageId), row);
});

// Goes through three builds that cannot run: a broken bundle, a table change that existing rows
// could not satisfy, and start hooks that fail. None of them may leave a release behind.
test('a build that a reload refuses is not released either', async (t) => {
  const { person, store, runtime } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  // Each call declares the same table under the given version number, so two calls describe an
  // upgrade of one table.
  const tablesWith = (versionNumber: number, ...more: Field[]) => {
    const fields = [fieldOf('id', { type: 'id' }), ...more];
    return [{ name: 'Notes', versionNumber, primaryKeyName: 'id', fields }];
  };
  const { packageId } = await storePackage(store, { tables: tablesWith(1) });
  const [first] = tableDeclarationsOf({ packageId, tables: tablesWith(1) });
  // Version 1 must be registered first. Only against an existing table, which may have rows, does
  // the new field need a default.
  await createIsolatedPackageTableGateway(store).register(first!);
  const kind = fieldOf('kind', { enumValues: ['a'] });
  for (const [build, reason] of [
    [{ bundle: 'broken' }, /is not an isolated package artifact/],
    [
      { tables: tablesWith(2, kind) },
      /may have rows without "kind", so that field needs a default/,
    ],
  ] as const) {
    const dev = { ...build, version: '1.1.0', versionTag: 'dev' };
    const version = await storeVersion(store, packageId, dev);
    await assert.rejects(promoteVersion(store, version, 'stable'), reason);
  }
  // The rejected promise is made when it is asked for. Made ahead of time, with nobody handling it
  // yet, it would count as an unhandled rejection.
  const whenStarted = () => Promise.reject(new Error('The start hooks did not finish'));
  Object.assign(runtime(), { whenStarted });
  // This build has nothing wrong with it, so the refusal can only come from the hooks.
  const hanging = await storeVersion(store, packageId, { version: '1.1.0', versionTag: 'dev' });
  await assert.rejects(promoteVersion(store, hanging, 'stable'), /start hooks did not finish/);
  // The refused dev versions are still stored, so only the stable ones are listed: the first
  // release and no other.
  const releases = await PackageVersions(store).list({ packageId, versionTag: 'stable' });
  assert.deepEqual(
    releases.map(({ version }) => version),
    ['1.0.0'],
  );
});

// Covers a selection that a user asks for, in both scopes, and one that the follow rules make by
// themselves.
test('a version that cannot load is selected for nobody, and the one before it runs on', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store: group, loader, stateOf } = loadingIn(await foundGroup(person));
  const { packageId, row } = await storePackage(group);
  // 1.0.0 has to run beforehand, or there would be nothing to return to after the failure.
  await loader.loadAllPackages();
  const broken = await storeVersion(group, packageId, { version: '1.1.0', bundle: 'broken' });
  for (const select of [selectForGroup, selectForDevice]) {
    await assert.rejects(select(group, row, broken), /is not an isolated package artifact/);
    assert.equal(stateOf(row), 'running 1.0.0');
  }
  // The rows are compared whole, so even one that was merely saved again with a new signature or
  // time would show.
  assert.deepEqual(await Packages(group).get(packageId), row);
  assert.deepEqual(await readPackagePrefs(packageId, group), {});

  // Nor unasked, by the group's own rules.
  const publisher = newKeys();
  const { publicKey: publishPublicKey } = publisher;
  // The broken version gets its publisher's signature, and the row follows the latest release of
  // that publisher. Without both it would be passed over as not eligible, and `activated` would be
  // false for the wrong reason.
  const following = { ...row, publishPublicKey, versionFollowRange: 'latest' } as const;
  const packageAuthorSignature = signPackageAuthor(broken, publisher.secretKey);
  await PackageVersions(group).signAndSave({ ...broken, packageAuthorSignature });
  await Packages(group).signAndSave(following);
  assert.equal((await activateBestEligibleVersion(group, row)).activated, false);
  assert.equal(stateOf(row), 'running 1.0.0');
});

// While 1.1.0 is loading, somebody else changes the package row. Whatever was decided then has to
// survive, although this device began with an older copy of the row.
test('what others decide on a release while it is being loaded here is not signed over', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store: group, loader, stateOf } = loadingIn(await foundGroup(person));
  // Kept because the mock below replaces the method but still has to do a real load.
  const load = loader.loadPackage.bind(loader);
  // In turn: the release was selected already, the group now stays where it is, or it follows
  // patches only, which a step from 1.0.0 to 1.1.0 is not.
  const decisions: ((release: PackageVersion) => Partial<Package>)[] = [
    ({ packageVersionId }) => ({ activePackageVersionId: packageVersionId }),
    () => ({ versionFollowRange: 'pinned' }),
    () => ({ versionFollowRange: 'patch' }),
  ];
  for (const decide of decisions) {
    const { packageId, row } = await storePackage(group);
    await loader.loadAllPackages();
    const release = await storeVersion(group, packageId, { version: '1.1.0' });
    const publisher = newKeys();
    const packageAuthorSignature = signPackageAuthor(release, publisher.secretKey);
    await PackageVersions(group).signAndSave({ ...release, packageAuthorSignature });
    const { publicKey: publishPublicKey } = publisher;
    const following = { ...row, publishPublicKey, versionFollowRange: 'latest' } as const;
    await Packages(group).signAndSave(following);

    let decided: Package | undefined;
    const loading = t.mock.method(
      loader,
      'loadPackage',
      async (...args: Parameters<typeof load>) => {
        // Saved before the real load starts, so the decision falls between the choice of the
        // release and its selection. `??=` keeps a second load from deciding again, which would
        // replace the row that is compared at the end.
        decided ??= await Packages(group).signAndSave({ ...following, ...decide(release) });
        return load(...args);
      },
    );
    await activateBestEligibleVersion(group, row);
    loading.mock.restore();
    // 1.1.0 runs here in all three cases, though only the first decision selects it for the group.
    assert.equal(stateOf(row), 'running 1.1.0');
    // Equal to the very row that the decision saved, so the activation wrote nothing over it
    // afterwards.
    assert.deepEqual(await Packages(group).get(packageId), decided);
  }
});
