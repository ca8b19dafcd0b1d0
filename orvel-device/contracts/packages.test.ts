/*
 * Tests the packages contract from end to end: finding providers for missing contracts, adding,
 * removing and restoring apps, releasing versions and choosing which one runs. The tests call the
 * tools through packagesIn, on stores opened for test people, and then compare the loader's state
 * or the tools' answers. Where a change must come from elsewhere, it is brought in by syncing a
 * second store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { getPackagesContractDefinition } from '../../sdk/contracts/system/packages';
import type { ContractNeed, PackagesContract } from '../../sdk/contracts/system/packages-shape';
import type { ContractCallContext } from '../../sdk/contracts/types';
import { newKeys } from '../../sdk/crypto/keys';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { loadingIn, NO_LINKS, openLoadingPerson } from '../../test/support/loading';
import { foundGroup, joinGroup } from '../../test/support/people';
import {
  consuming,
  providedContract,
  storePackage,
  storeVersion,
} from '../../test/support/stored-packages';
import { forgeChange, SyncedStore } from '../../test/support/synced-stores';
import { toolsIn } from '../../test/support/system-tools';
import { followPackageChanges } from '../packages/follow-changes';
import { configurePackagesHost, type PackagesHost } from '../packages/host';
import { deleteSupersededChanges } from '../store/compaction';
import { openTrackedStore } from '../store/tracked-tables';
import { providePackages } from './packages';

// Runs once as the module loads, before the first test calls a tool.
providePackages();

const packagesIn = (store: DataContext, caller?: ContractCallContext) =>
  toolsIn<PackagesContract>(store, getPackagesContractDefinition(), caller);

/** Each provider with what it needs in turn, such as "Maps (Personal) [Tiles (disabled)]". */
function outline(needs: ContractNeed[] = []): string {
  // Installed providers are put ahead of those still to add, so the order in the expected text
  // depends on this line.
  const providers = needs.flatMap(({ installed, toAdd }) => [...installed, ...toAdd]);
  return providers
    .map((provider) => {
      // An installed provider shows its status, such as "disabled"; one still to add shows the
      // store it would come from, such as "Personal".
      const where = 'status' in provider ? provider.status : provider.sourceName;
      const rest = provider.missing?.length ? ` [${outline(provider.missing)}]` : '';
      return `${provider.name} (${where}${provider.cycle ? ', cycle' : ''})${rest}`;
    })
    .join(', ');
}

test('a package that lacks a contract is added and waits, is told who could provide it, and starts', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  // The needs form a chain: Trips consumes maps, and Maps consumes tiles, which has a provider
  // that is switched off.
  const [trips, maps, tiles] = [
    providedContract('Trips'),
    providedContract('Maps'),
    providedContract('Tiles'),
  ];
  const app = await storePackage(
    store,
    { provides: [trips], consumes: [consuming(maps)] },
    { name: 'Trips' },
  );
  const map = await storePackage(
    store,
    { provides: [maps], consumes: [consuming(tiles)] },
    { name: 'Maps' },
  );
  // Stored in the group itself but disabled, so it is reported as installed with a status and not
  // as something to add.
  const tile = await storePackage(group, { provides: [tiles] }, { name: 'Tiles', disabled: true });
  const { userDataContext } = person.userContext;
  // Also provides maps, but needs trips, which is what the app itself provides. Following its
  // needs leads back to the start, hence "cycle" in the expected text.
  await storePackage(
    userDataContext,
    { provides: [maps], consumes: [consuming(trips)] },
    { name: 'Loop' },
  );
  const tools = packagesIn(group);
  const { packageId } = app;
  // Without an argument the tool falls back to the group's own id, which works once the app has
  // been installed there.
  const report = async (fromDataContextId?: string) =>
    outline(
      (await tools.getPackageRequirements({ packageId, fromDataContextId })).requirements.missing,
    );

  const expected = 'Maps (Personal) [Tiles (disabled)], Loop (Personal, cycle)';
  assert.equal(await report(person.userId), expected);
  // Installing succeeds although maps has no provider in the group yet; the gap comes back as a
  // warning, not as an error.
  assert.match((await tools.installPackage({ packageId })).warning ?? '', /^Waiting for/);
  // Same text as before, now read from the group's own copy of the app.
  assert.equal(await report(), expected);
  await tools.installPackage({ packageId: map.packageId });
  // Already in the group but disabled, so here installing has to switch it on. That completes the
  // chain.
  await tools.installPackage({ packageId: tile.packageId });
  // The app starts without a further call on it, some time after its last need is met, so the
  // state is polled.
  await eventually(() => assert.equal(loadingIn(group).stateOf(app), 'running 1.0.0'));
  // Trips, Maps and Tiles are in the group by now, which leaves Loop.
  assert.deepEqual(
    (await tools.listPackagesToAdd()).packages.map(({ name }) => name),
    ['Loop'],
  );

  // No other store has it, but its versions are still here.
  await tools.uninstallPackage({ packageId: tile.packageId });
  const copy = await SyncedStore.open({ user: person, groupId: group.dataContextId });
  // A fresh id stands where the signature should be, so it does not match the record. The offer to
  // put Tiles back has to survive the arrival of this change.
  const forged = { ...tile, name: 'Forged', signature: newid() };
  const recordId = tile.packageId;
  await copy.receive([forgeChange({ tableName: 'Packages', recordId, value: forged })]);
  await copy.sync.dispose();
  const offers = (await tools.listPackagesToAdd()).packages;
  const removed = offers.find(({ packageId }) => packageId === tile.packageId);
  assert.match(removed?.sourceName ?? '', /^Removed from /);
  // The offer names its own source, which the install below passes back unchanged.
  const fromDataContextId = removed?.sourceDataContextId;
  const add = () => tools.installPackage({ packageId: tile.packageId, fromDataContextId });
  await add();
  await eventually(() => assert.equal(loadingIn(group).stateOf(app), 'running 1.0.0'));
  // Tiles is back in place by now, so a second install has nothing to copy. It still fulfils, with
  // a warning that points to the import command.
  assert.match((await add()).warning ?? '', /none was copied.* packages import <folder> -c/);

  const stranger = newid();
  await assert.rejects(
    tools.installPackage({ packageId: newid(), fromDataContextId: stranger }),
    /nor one of your groups/,
  );
  // The refused request must not leave a data context behind for an id that the user has no group
  // for.
  assert.equal(person.userContext.groupDataContexts.has(stranger), false);
});

test("a dev version that a Writer has put in place of an Admin's is not taken to another group", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { person: writer } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  await joinGroup(group, writer, GroupMemberRole.Writer);
  const { packageId, version } = await storePackage(group, { versionTag: 'dev' });
  const tools = packagesIn(await foundGroup(person));
  // Shows that the dev version is on offer at first, so the empty list further down is the effect
  // of the Writer's change.
  assert.equal((await tools.listPackagesToAdd()).packages.length, 1);

  const [store, atWriter] = await Promise.all(
    [person, writer].map((user) => openGroupStore(user, group.dataContextId)),
  );
  // Keeps the packageVersionId and changes the version, so this replaces the Admin's row instead
  // of adding a second one.
  await PackageVersions(atWriter!.dataContext).signAndSave({ ...version, version: '6.6.6' });
  await store!.pullFrom(atWriter!);
  // Makes sure that the replacement has arrived; otherwise the checks below could pass without
  // testing it.
  assert.equal((await PackageVersions(group).get(version.packageVersionId))?.version, '6.6.6');
  assert.deepEqual((await tools.listPackagesToAdd()).packages, []);
  // Naming the source directly must not get round what the list leaves out.
  const fromDataContextId = group.dataContextId;
  await assert.rejects(
    tools.installPackage({ packageId, fromDataContextId }),
    /Release it in that group first/,
  );
});

test("a group's package does not learn which other groups of the user have an app", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { packageId } = await storePackage(await foundGroup(person, 'Private'));
  // The callerPackageId makes this a call from a package and not from the user in person.
  const tools = packagesIn(await foundGroup(person), { callerPackageId: newid() });
  // The whole message is compared, so a wording that hinted at a copy in another group would fail
  // the test.
  await assert.rejects(tools.getPackage({ packageId }), {
    message: `Package ${packageId} not found`,
  });
});

test('an app that nobody has selected does not run on where an Admin has released it', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, stateOf } = loadingIn(await foundGroup(person));
  const getSecretKey = () => person.keys.secretKey;
  // The cast hides that getSecretKey is the one member given: code that reaches for another finds
  // undefined.
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  // No active version is recorded, which is how an app looks that nobody has selected.
  const proposed = { activePackageVersionId: undefined };
  const { row, version } = await storePackage(store, { versionTag: 'dev' }, proposed);
  const { packageVersionId } = version;
  const tools = packagesIn(store);
  await tools.promotePackageVersion({ packageVersionId, versionTag: 'stable' });
  // The release alone changes the tag and starts nothing.
  assert.equal(stateOf(row), 'unloaded');
  const activateForGroup = true;
  // The same version is promoted a second time, now with the flag that also selects it for the
  // group.
  await tools.promotePackageVersion({ packageVersionId, versionTag: 'stable', activateForGroup });
  assert.equal(stateOf(row), 'running 1.0.0');

  // The group follows the next release, also of an Admin who has not tried its dev version.
  const next = await storeVersion(store, row.packageId, { version: '1.1.0', versionTag: 'dev' });
  // activateForGroup is left out on purpose: the group moves to 1.1.0 because it already has a
  // selected version to move on from.
  const { activationNote } = await tools.promotePackageVersion({
    packageVersionId: next.packageVersionId,
    versionTag: 'stable',
  });
  assert.equal(activationNote, 'The group now runs v1.1.0 (stable).');
});

test('a removed app can be put back long after, when the old history is gone', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { userDataContext } = person.userContext;
  const { packageId } = await storePackage(userDataContext, {}, { name: 'Diary' });
  const tools = packagesIn(userDataContext);
  await tools.uninstallPackage({ packageId });
  // Compaction runs after the removal, so the offer has to be built from something that outlasts
  // the superseded changes.
  await deleteSupersededChanges(await openTrackedStore(userDataContext));
  const { packages } = await tools.listPackagesToAdd();
  assert.deepEqual(
    packages.map(({ name }) => name),
    ['Diary'],
  );
});

test('a device that chooses an older version stays on it until it follows the group again', async (t) => {
  const { store, stateOf } = await openLoadingPerson(t);
  const stored = await storePackage(store, { version: '2.0.0' });
  const { packageId } = stored;
  const tools = packagesIn(store);
  // The stored app is at 2.0.0, so this goes one step back to a release and then forward to a dev
  // version.
  for (const [version, versionTag] of [
    ['1.0.0', 'stable'],
    ['3.0.0', 'dev'],
  ]) {
    const { packageVersionId } = await storeVersion(store, packageId, { version, versionTag });
    // Without a scope the choice is for this device, where even a dev version may run.
    await tools.activatePackageVersion({ packageId, packageVersionId });
    assert.equal(stateOf(stored), `running ${version}`);
    if (versionTag !== 'dev') continue;
    // The same dev version is refused as soon as the choice is meant for the whole group.
    await assert.rejects(
      tools.activatePackageVersion({ packageId, packageVersionId, scope: 'group' }),
      /Release it first/,
    );
  }
  // Leaving out the version drops the device's own choice. It returns to the group's 2.0.0, not to
  // the 1.0.0 or 3.0.0 chosen in between.
  await tools.activatePackageVersion({ packageId });
  assert.equal(stateOf(stored), 'running 2.0.0');

  // Activating for the group without naming a version lifts a pin, turning "pinned" into "latest",
  // but leaves a narrower range such as "patch" alone.
  for (const [before, after] of [
    ['pinned', 'latest'],
    ['patch', 'patch'],
  ] as const) {
    // Starts from the original row each time, so the second pair does not inherit what the first
    // one changed.
    await Packages(store).signAndSave({ ...stored.row, versionFollowRange: before });
    await tools.activatePackageVersion({ packageId, scope: 'group' });
    assert.equal((await Packages(store).get(packageId))?.versionFollowRange, after);
  }
});

// The pin can be lifted by the tool or by a plain save of the row, and both must end in the same
// state.
for (const place of ['a command', "the package's page"]) {
  test(`a store whose pin was lifted by ${place} hands its newest release on to a group`, async (t) => {
    const { person, store, stateOf } = await openLoadingPerson(t);
    // Started before the pin is lifted, since the second case saves the row and calls no tool.
    followPackageChanges(person.userContext, NO_LINKS);
    const publisher = newKeys();
    const following = {
      publishPublicKey: publisher.publicKey,
      versionFollowRange: 'pinned',
    } as const;
    const { packageId, row } = await storePackage(store, { version: '1.0.0' }, following);
    // Stored while the package is still pinned to 1.0.0, so it is there to be picked up once the
    // pin is gone.
    const fix = await storeVersion(store, packageId, { version: '1.0.1' });
    // Signed with the secret key that belongs to publishPublicKey in the row, and saved with the
    // version before the pin is lifted.
    const packageAuthorSignature = signPackageAuthor(fix, publisher.secretKey);
    await PackageVersions(store).signAndSave({ ...fix, packageAuthorSignature });

    if (place === 'a command') {
      await packagesIn(store).activatePackageVersion({ packageId, scope: 'group' });
    } else await Packages(store).signAndSave({ ...row, versionFollowRange: 'latest' });
    // The store itself has to reach 1.0.1 before the group installs from it.
    await eventually(() => assert.equal(stateOf(row), 'running 1.0.1'));
    const group = await foundGroup(person);
    const installed = await packagesIn(group).installPackage({ packageId });
    assert.equal(installed.package.requested?.version, '1.0.1');
  });
}
