/*
 * Checks how releases spread between the stores that one person has, and which version each store
 * ends up selecting. A typical case gives a store a package row with follow rules, puts signed
 * versions in the same or another store, runs the spreading, and reads `activePackageVersionId`
 * back from the row. `discoverAndPropagateVersions` does one pass that can be awaited, while
 * `propagatePvOnChanged` goes on reacting to later saves, so its results are polled with
 * `eventually`. Cases that go through `promoteVersion` first set a host key and an author signer,
 * since promotion needs the one to sign its history entry and the other to sign the release.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { newKeys } from '../../sdk/crypto/keys';
import { Files, FilesTable } from '../../sdk/data/files/files-table';
import {
  setPackageAuthorVersionSigner,
  signPackageAuthor,
} from '../../sdk/data/packages/author-signing';
import { copyPackageToAnotherDataContext } from '../../sdk/data/packages/copy';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { resolveDevicePackageVersion } from '../../sdk/package-loading/version-resolver';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { damageStore } from '../../test/support/database';
import { eventually } from '../../test/support/eventually';
import { openLoadingPerson } from '../../test/support/loading';
import { packageRow } from '../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { providedContract, storePackage, storeVersion } from '../../test/support/stored-packages';
import { activateBestEligibleVersion } from './follow-rules';
import { groupsLeftBehindWarning } from './groups-left-behind';
import { configurePackagesHost, type PackagesHost } from './host';
import { promoteVersion } from './promotion';
import { discoverAndPropagateVersions, propagatePvOnChanged } from './propagation';

/**
 * One key pair serves all cases. Rows made with `following` trust its public half, so a version
 * signed with a fresh `newKeys()` counts as coming from somebody else.
 */
const publisher = newKeys();
/**
 * Without `followVersionTags` these rules take stable releases only: in the first case below they
 * lead from 1.0.0 to 2.0.0 and pass over 3.0.0 beta.
 */
const following = { publishPublicKey: publisher.publicKey, versionFollowRange: 'latest' } as const;

/**
 * Keeps the id of the version it is given, so saving a stored version again with another
 * `versionTag` changes the tag of that same release. Several cases promote a beta in this way,
 * without `promoteVersion`.
 */
function saveSigned(store: DataContext, version: PackageVersion, keys = publisher) {
  const packageAuthorSignature = signPackageAuthor(version, keys.secretKey);
  return PackageVersions(store).signAndSave({ ...version, packageAuthorSignature });
}

/**
 * The label is a number and an optional tag: "3.0.0 beta" splits into "3.0.0" and "beta", while
 * "1.0.1" leaves `versionTag` undefined, which the follow rules take as stable. The version is
 * stored first, then saved once more with the author's signature.
 */
async function release(store: DataContext, packageId: string, label: string, keys = publisher) {
  const [version, versionTag] = label.split(' ');
  return saveSigned(store, await storeVersion(store, packageId, { version, versionTag }), keys);
}

test("a store moves to the newest of its publisher's releases that its rules allow", async (t) => {
  const { store } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, { version: '1.0.0' }, following);
  // 0.9.0 is there to show that nothing moves backwards, and 4.0.0 dev that a dev version is not
  // taken even under the tag rule "*".
  for (const label of ['0.9.0', '1.0.1', '1.1.0', '2.0.0', '3.0.0 beta', '4.0.0 dev']) {
    await release(store, packageId, label);
  }
  // The highest number of all, but signed with a key that the row does not trust. Were the
  // signature ignored, the case with "*" would end on 5.0.0 instead of 3.0.0.
  await release(store, packageId, '5.0.0', newKeys());
  // All cases start from 1.0.0: "patch" may change only the last number and gets 1.0.1, "minor"
  // gets 1.1.0, and "latest" may cross to 2.0.0. Without a range, or when disabled, the package
  // stays where it is.
  const cases: [Partial<Package>, string][] = [
    [{ versionFollowRange: undefined }, '1.0.0'],
    [{ versionFollowRange: 'patch' }, '1.0.1'],
    [{ versionFollowRange: 'minor' }, '1.1.0'],
    [{}, '2.0.0'],
    [{ followVersionTags: '*' }, '3.0.0'],
    [{ disabled: true }, '1.0.0'],
  ];
  for (const [rules, expected] of cases) {
    // Spreading the first `row` also puts the selection back to 1.0.0, so no case builds on the
    // result of the one before.
    await Packages(store).signAndSave({ ...row, ...rules });
    // The argument is the same unchanged `row` in each case, so the expected results differ only
    // if the rules are read from the stored row.
    await activateBestEligibleVersion(store, row);
    const selectedId = (await Packages(store).get(packageId))?.activePackageVersionId ?? '';
    assert.equal((await PackageVersions(store).get(selectedId))?.version, expected);
  }
  const activePackageVersionId = newid(); // one that is still on its way here
  // No version has this id here, so there is nothing to compare the candidates with. The selection
  // must be left alone, although 2.0.0 is at hand and would otherwise be followed.
  await Packages(store).signAndSave({ ...row, activePackageVersionId });
  const unmoved = { activated: false, activePackageVersionId };
  assert.deepEqual(await activateBestEligibleVersion(store, row), unmoved);
});

test('no update takes a package out of its sandbox, and one that somebody has let out goes on getting them', async (t) => {
  const { store, stateOf } = await openLoadingPerson(t);
  const build = { provides: [providedContract('Notes')] };
  // The two versions differ in what they ask for: 1.1.0 names no execution mode and 1.2.0 wants to
  // be privileged. A sandboxed package therefore stops at 1.1.0, and a privileged one goes on to
  // 1.2.0.
  for (const [executionMode, expected] of [
    ['sandbox', '1.1.0'],
    ['privileged', '1.2.0'],
  ] as const) {
    const { packageId, row } = await storePackage(store, { ...build, executionMode }, following);
    await saveSigned(store, await storeVersion(store, packageId, { ...build, version: '1.1.0' }));
    const more = { ...build, version: '1.2.0', executionMode: 'privileged' } as const;
    await saveSigned(store, await storeVersion(store, packageId, more));

    // Loading and selecting are checked one after the other, because both must come to the same
    // version: first what runs on this device, then what the stored row selects.
    await resolveDevicePackageVersion(row, store);
    assert.equal(stateOf(row), `running ${expected}`);
    await activateBestEligibleVersion(store, row);
    const selectedId = (await Packages(store).get(packageId))?.activePackageVersionId ?? '';
    assert.equal((await PackageVersions(store).get(selectedId))?.version, expected);
  }
});

test('stored releases and their promotions reach only the groups that the user runs and that trust the key', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  t.after(founder.close);
  const packageId = newid();
  // Gives a group the package's row but no version of it, so whatever versions turn up there later
  // were brought by the spreading. Following "*" lets betas through as well.
  async function groupWith(changes: Partial<Package>, given?: DataContext) {
    const group = given ?? (await foundGroup(person));
    await Packages(group).signAndSave(
      packageRow({ packageId, ...following, followVersionTags: '*', ...changes }),
    );
    return group;
  }
  const trusting = await groupWith({});
  // Each of these lacks one condition: the first has no row for the package, the second has it
  // disabled, the third trusts another key, and in the fourth the person is only a Writer in a
  // group that somebody else founded.
  const others = [
    await foundGroup(person),
    await groupWith({ disabled: true }),
    await groupWith({ publishPublicKey: newKeys().publicKey }),
    await groupWith({}, await joinGroup(await foundGroup(founder), person, GroupMemberRole.Writer)),
  ];
  // Stored alongside the beta and with a higher number, yet the first pass below reports the beta
  // alone.
  await release(store, packageId, '2.0.0 dev');
  const beta = await release(store, packageId, '1.0.0 beta');
  const backfill = async () =>
    (await discoverAndPropagateVersions(person.userContext)).map(
      ({ groupId, versionTag, activated }) => [groupId, versionTag, activated],
    );

  assert.deepEqual(await backfill(), [[trusting.groupId, 'beta', true]]);
  // The row by itself would not be enough to run the release, so its bundle file must have arrived
  // too.
  assert.ok(await Files(trusting).get(beta.packageBundleFileId));
  const warning = (await groupsLeftBehindWarning(store, beta)) ?? '';
  const named = [trusting, ...others].filter(({ dataContextId }) =>
    warning.includes(dataContextId),
  );
  // Only the group that trusts another key is named. The trusting one has the release, and the
  // rest give the author no cause for a warning.
  assert.deepEqual(named, [others[2]]);
  // The same id with a higher tag, but signed with a foreign key: the groups keep the beta they
  // have.
  await saveSigned(store, { ...beta, versionTag: 'stable' }, newKeys());
  assert.deepEqual(await backfill(), []);
  await saveSigned(store, { ...beta, versionTag: 'stable' });
  // `activated` is false because the group has had this id selected since the beta arrived. Only
  // its tag changes.
  assert.deepEqual(await backfill(), [[trusting.groupId, 'stable', false]]);
  await saveSigned(store, beta);
  assert.deepEqual(await backfill(), []); // a tag never goes down
  for (const group of others) assert.equal(await PackageVersions(group).count(), 0);
});

test("the user's own copy takes a group's releases, and keeps to what the user has deleted", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, { version: '1.0.0' }, following);
  const group = await foundGroup(person);
  const { packageVersionId } = await release(group, packageId, '1.1.0');
  const [result] = await discoverAndPropagateVersions(person.userContext);
  assert.ok(result?.activated);
  assert.equal((await Packages(store).get(packageId))?.activePackageVersionId, packageVersionId);

  // Selects 1.0.0 again before the delete, so that the deleted release is not the selected one.
  await Packages(store).signAndSave(row);
  await PackageVersions(store).delete(packageVersionId);
  const groups = (await PackageVersions(group).get(packageVersionId))!;
  // This save is newer than the user's delete, but it repeats the release with the tag it had, so
  // the delete still holds.
  await PackageVersions(group).signAndSave(groups); // as when somebody adds the app to another group
  assert.deepEqual(await discoverAndPropagateVersions(person.userContext), []);
});

test("the user's own copy goes on with a release whose code was nowhere to be had at first", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const { packageId } = await storePackage(store, { version: '1.0.0' }, following);
  const { packageVersionId } = await release(await foundGroup(person), packageId, '1.1.0');
  const selectedAfterStart = async () => {
    await discoverAndPropagateVersions(person.userContext);
    return (await Packages(store).get(packageId))?.activePackageVersionId;
  };
  // Patched on the prototype, so the file is neither present nor fetchable in any store until the
  // mocks are restored.
  const offline = t.mock.method(FilesTable.prototype, 'isHere', async () => false);
  const unfetched = t.mock.method(FilesTable.prototype, 'fetchFile', async () => false);
  assert.notEqual(await selectedAfterStart(), packageVersionId);
  for (const { mock } of [offline, unfetched]) mock.restore();
  // Nothing new has been saved since the failed pass, so the release must not have been marked as
  // dealt with there.
  assert.equal(await selectedAfterStart(), packageVersionId);
});

test("no release takes the place of the user's own dev build, nor of a selected version", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, { version: '1.0.0' }, following);
  const { version: draft } = await storePackage(store, { versionTag: 'dev' });
  const { row: another } = await storePackage(store);
  // Ids that rows select while no version with them is stored. One belongs to the package that the
  // group will publish, the other to a different package.
  const [ownId, othersId] = [newid(), newid()]; // selected, and still on their way here
  await Packages(store).signAndSave({ ...row, activePackageVersionId: ownId });
  await Packages(store).signAndSave({ ...another, activePackageVersionId: othersId });

  const group = await foundGroup(person);
  const claiming = await storeVersion(group, packageId, { version: '1.2.0' });
  // Saves one properly signed release under three ids that are already spoken for: a dev build's,
  // this package's selection and another package's selection. As the signature is good, only the
  // claim on the id can keep them out.
  for (const packageVersionId of [draft.packageVersionId, ownId, othersId]) {
    await saveSigned(group, { ...claiming, packageVersionId });
  }
  assert.deepEqual(await discoverAndPropagateVersions(person.userContext), []);
  assert.deepEqual(await PackageVersions(store).get(draft.packageVersionId), draft);
});

test('an author hears of a group that runs a beta, and so takes no stable release', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  const packageId = newid();
  const { packageVersionId } = await release(store, packageId, '1.0.0 beta');
  // The group has a beta selected, but its rules do not name betas. What it runs decides here: it
  // is content with 1.1.0 beta and left behind by the stable 1.2.0.
  await Packages(group).signAndSave(
    packageRow({ packageId, ...following, activePackageVersionId: packageVersionId }),
  );
  await discoverAndPropagateVersions(person.userContext);
  for (const [label, expected] of [
    ['1.1.0 beta', /^undefined$/],
    ['1.2.0', / runs v1\.0\.0 \(beta\), and takes only betas .* --group -c /],
  ] as const) {
    const warning = await groupsLeftBehindWarning(store, await release(store, packageId, label));
    // `String()` turns a missing warning into "undefined", so one pattern match serves both cases.
    assert.match(String(warning), expected);
  }
});

test('releases reach the groups also while the store of another is damaged', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const [group, damaged] = [await foundGroup(person), await foundGroup(person)];
  const { packageId } = await storePackage(group, { version: '1.0.0' }, following);
  const { packageVersionId } = await release(store, packageId, '1.1.0');
  damageStore(person, damaged.dataContextId);
  // Awaited without a catch, so the case also fails if the damaged store makes the whole pass
  // reject.
  await discoverAndPropagateVersions(person.userContext);
  const row = await Packages(group).get(packageId);
  assert.equal(row?.activePackageVersionId, packageVersionId);
});

test('a release that was deleted from a group stays so until its author promotes it again', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  const packageId = newid();
  const row = packageRow({ packageId, ...following, followVersionTags: '*' });
  await Packages(group).signAndSave(row);
  const first = await release(store, packageId, '1.0.0');
  const beta = await release(store, packageId, '2.0.0 beta');
  const selectedAfterStart = async () => {
    await discoverAndPropagateVersions(person.userContext);
    return (await Packages(group).get(packageId))?.activePackageVersionId;
  };
  assert.equal(await selectedAfterStart(), beta.packageVersionId);

  // Moves the selection away first. The delete that follows is then of a release the group does
  // not run, unlike the last one in this case, which is undone at the next start.
  await Packages(group).signAndSave({ ...row, activePackageVersionId: first.packageVersionId });
  await PackageVersions(group).delete(beta.packageVersionId);
  assert.equal(await selectedAfterStart(), first.packageVersionId);
  assert.equal(await PackageVersions(group).get(beta.packageVersionId), undefined);

  // Same id, higher tag: this promotion is what brings the deleted release back.
  await saveSigned(store, { ...beta, versionTag: 'stable' });
  assert.equal(await selectedAfterStart(), beta.packageVersionId);

  // Any Writer can send the delete of a release that the group has yet to get.
  const next = await release(store, packageId, '3.0.0');
  await PackageVersions(group).signAndSave(next);
  await PackageVersions(group).delete(next.packageVersionId);
  assert.equal(await selectedAfterStart(), next.packageVersionId);

  // Nor does the one that the group runs stay away for longer than until the next start.
  await PackageVersions(group).delete(next.packageVersionId);
  assert.equal(await selectedAfterStart(), next.packageVersionId);
  assert.ok(await PackageVersions(group).get(next.packageVersionId));
});

test('a release replaces the older dev build that a group has of it, whoever has forged it first', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const [hostile, group] = [await foundGroup(person), await foundGroup(person)];
  const { packageId, version: dev } = await storePackage(group, { versionTag: 'dev' }, following);
  const { packageVersionId } = dev;
  const rebuilt = await storeVersion(store, packageId, { versionTag: 'dev', uiBundle: 'new' });
  // Has the new build's files under the id of the group's older dev build, so the release must
  // replace that row instead of being added next to it.
  const released = { ...rebuilt, packageVersionId, versionTag: 'stable' };
  // Has to come before the saves, which are then noticed as changes.
  await propagatePvOnChanged(person.userContext);
  // Another group offers the same id first, under a foreign signature. That must not use up the id
  // and shut out the genuine release saved next.
  await saveSigned(hostile, released, newKeys());
  await saveSigned(store, released);
  await eventually(async () => {
    const { versionTag, uiBundleFileId = '' } = (await PackageVersions(group).get(
      packageVersionId,
    ))!;
    assert.equal(versionTag, 'stable');
    // Compares the file's hash with that of the new build, since a changed tag alone would not
    // show that the code was replaced too.
    assert.equal((await Files(group).get(uiBundleFileId))?.fileHash, rebuilt.uiBundleFileHash);
  });
});

test('a release reaches a group that has released its copy of an earlier dev build', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  // `saveWithTag` drops an author signature that does not fit the row's `publishPublicKey`.
  // Signing with the publisher's key keeps it, and with it the spreading to the group.
  setPackageAuthorVersionSigner(async (fields) => signPackageAuthor(fields, publisher.secretKey));
  const group = await foundGroup(person);
  const { packageId, version: dev } = await storePackage(store, { versionTag: 'dev' }, following);
  await copyPackageToAnotherDataContext(packageId, store, group);
  await promoteVersion(group, dev, 'stable');

  await propagatePvOnChanged(person.userContext);
  const built = await storeVersion(store, packageId, { version: '2.0.0', versionTag: 'dev' });
  const { packageVersionId } = dev; // a new build takes the row of the last one
  const rebuilt = await PackageVersions(store).signAndSave({ ...built, packageVersionId });
  const { promoted } = await promoteVersion(store, rebuilt, 'stable');
  // The author's store selects 2.0.0 through the promotion itself, the group only once the change
  // has reached it.
  for (const context of [store, group]) {
    await eventually(async () =>
      assert.equal(
        (await Packages(context).get(packageId))?.activePackageVersionId,
        promoted.packageVersionId,
      ),
    );
    assert.equal((await PackageVersions(context).get(promoted.packageVersionId))?.version, '2.0.0');
  }

  // Takes the number 3.0.0 in the group with a build signed by another key, so the author's own
  // 3.0.0 finds it occupied.
  await release(group, packageId, '3.0.0', newKeys());
  const late = await storeVersion(store, packageId, {
    version: '3.0.0',
    versionTag: 'dev',
    uiBundle: 'another',
  });
  const { warnings } = await promoteVersion(store, late, 'stable');
  assert.match(warnings.join('\n'), /already had another v3\.0\.0, and keeps it/);

  // Makes the look at the group's versions fail. `promoteVersion` catches errors from the warning
  // about other groups, so the release must still be stored and selected.
  t.mock.method(PackageVersions(group), 'list', async () => {
    throw new Error('database disk image is malformed');
  });
  const last = await storeVersion(store, packageId, { version: '4.0.0', versionTag: 'dev' });
  assert.ok((await promoteVersion(store, last, 'stable', true)).activated);
});

test("a beta in a group does not keep the author's own store from their next stable release", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  setPackageAuthorVersionSigner(async (fields) => signPackageAuthor(fields, publisher.secretKey));
  const draft = { version: '1.1.0', versionTag: 'dev' };
  const { packageId, version } = await storePackage(store, draft, following);
  await release(await foundGroup(person), packageId, '1.0.0 beta');
  await discoverAndPropagateVersions(person.userContext);
  // `activateForGroup` is left out, so `activated` can be true only because the release replaces
  // the selected draft or the store would follow it.
  const { promoted, activated } = await promoteVersion(store, version, 'stable');
  assert.ok(activated);
  const row = await Packages(store).get(packageId);
  assert.equal(row?.activePackageVersionId, promoted.packageVersionId);
});

test('whoever releases a fix is told of the group that has gone back, and stays there', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  setPackageAuthorVersionSigner(async (fields) => signPackageAuthor(fields, publisher.secretKey));
  const { packageId } = await storePackage(store, { versionTag: 'dev' }, following);
  const group = await foundGroup(person);
  const pinned = { ...following, versionFollowRange: 'pinned' } as const;
  await storePackage(group, { packageId, version: '1.0.0' }, pinned);

  // `join` writes undefined entries as empty strings, so `/^$/` means no warnings at all, not even
  // the one about an unsigned release.
  for (const [version, tag, expected] of [
    ['1.0.1', 'beta', /^$/], // which the group does not follow
    ['1.0.2', 'stable', / is pinned to v1\.0\.0, and stays on it/],
  ] as const) {
    const fix = await storeVersion(store, packageId, { version, versionTag: 'dev' });
    const { warnings } = await promoteVersion(store, fix, tag);
    assert.match(warnings.join(''), expected);
  }
});

test("a release whose file's row comes late goes on then", async (t) => {
  const { person, store, logged } = await openLoadingPerson(t);
  const [elsewhere, group] = [await foundGroup(person), await foundGroup(person)];
  const { packageId } = await storePackage(group, {}, following);
  const version = await storeVersion(elsewhere, packageId, { version: '2.0.0' });
  await propagatePvOnChanged(person.userContext);
  // Stores only the version's row here. The record of its bundle file is still in `elsewhere`
  // alone.
  await saveSigned(store, version);
  // Waits for a failed attempt before handing over the file's record, so that the selection below
  // can come only from a retry.
  await eventually(() => assert.match(logged(), /missing files for \w+, retrying/));
  await Files(store).saveFileRecord((await Files(elsewhere).get(version.packageBundleFileId))!);
  await eventually(async () =>
    assert.equal(
      (await Packages(group).get(packageId))?.activePackageVersionId,
      version.packageVersionId,
    ),
  );
});
