/*
 * Checks from which store an app is installed when only its id is given, and which version a group
 * then gets. The first test changes what several groups offer under one id, step by step, and
 * installs after each change: sources with the same publisher and code signed by them count as
 * one, while any difference must be settled by naming a store. Its steps build on each other, so
 * their order matters. The second test copies from the personal store to a group.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { newKeys } from '../../sdk/crypto/keys';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { newid } from '../../sdk/util/ids';
import { openLoadingPerson } from '../../test/support/loading';
import { foundGroup } from '../../test/support/people';
import { storePackage, storeVersion } from '../../test/support/stored-packages';
import { PackageManager } from './package-manager';

const packageId = newid();
const [known, stranger] = [newKeys(), newKeys()];

/**
 * The row always claims the known key, while the version is signed by the given publisher. With
 * the stranger, the two do not match.
 */
async function release(store: DataContext, name: string, publisher: typeof known, version: string) {
  const publishPublicKey = known.publicKey; // which anybody can claim
  const stored = await storePackage(
    store,
    { packageId, version, uiBundle: name },
    { name, publishPublicKey },
  );
  const packageAuthorSignature = signPackageAuthor(stored.version, publisher.secretKey);
  await PackageVersions(store).signAndSave({ ...stored.version, packageAuthorSignature });
}

test('an id stands for the package that the user knows, never for other code of another group', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const [hostile, work, club] = [
    await foundGroup(person, 'Trap'),
    await foundGroup(person, 'Work'),
    await foundGroup(person, 'Club'),
  ];
  const manager = new PackageManager(store);
  // Answers the name of what was installed, which tells the Diary from the Trap.
  const install = async (fromDataContextId?: string) =>
    (await manager.install({ packageId, fromDataContextId })).package.name;

  await release(work, 'Diary', known, '1.0.0');
  // Another version than in Work, but both are signed with the key that their rows name. They
  // count as one origin, and no choice is needed.
  await release(club, 'Diary', known, '1.0.1');
  assert.equal(await install(), 'Diary');
  await manager.uninstall(packageId);

  // The known release itself, whose next versions would be somebody else's.
  const row = (await Packages(work).get(packageId))!;
  // Work's row now names a key that has not signed its code, so it differs from Club's although
  // the code is the known one.
  await Packages(work).signAndSave({ ...row, publishPublicKey: stranger.publicKey });
  await assert.rejects(install(), /Different packages have the id/);
  const others = { versionFollowRange: 'latest', followVersionTags: '*' } as const;
  // With the right key back, neither the follow rules nor the feed's address make a difference:
  // the address counts only for a row without a key.
  await Packages(work).signAndSave({ ...row, ...others, updateUrl: 'https://feed.test/' });
  assert.equal(await install(), 'Diary');
  await manager.uninstall(packageId);

  await release(hostile, 'Trap', stranger, '1.0.0');
  // The removed copy is listed last, after what the groups offer.
  const sources = `Trap \\(${hostile.groupId}\\), Work \\(${work.groupId}\\), Club \\(.*, Removed from Personal \\(.*--from`;
  await assert.rejects(install(), RegExp(sources));
  // This leaves the Trap and the removed copy. Both rows name the known key, but only one has code
  // signed with it, so they still differ.
  for (const group of [work, club]) await Packages(group).delete(packageId);
  await assert.rejects(install(), /Trap \(.*\), Removed from Personal \(/);
  // Naming the personal store brings back the copy that was removed from it.
  assert.equal(await install(store.dataContextId), 'Diary');

  // What is in the personal store is the user's own choice.
  const elsewhere = new PackageManager(await foundGroup(person));
  // The Trap is still on offer, but the personal store has the app again, and that settles it
  // without a comparison.
  assert.equal((await elsewhere.install({ packageId })).package.name, 'Diary');
});

test('a group gets the newest release that the personal copy has, as the user runs it there', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  await release(store, 'Diary', known, '1.0.0');
  // Only stored, not selected: nothing here changes the personal row after 1.0.0 was released.
  const newer = await storeVersion(store, packageId, { version: '1.1.0' });
  const packageAuthorSignature = signPackageAuthor(newer, known.secretKey);
  await PackageVersions(store).signAndSave({ ...newer, packageAuthorSignature });
  const group = await foundGroup(person);
  await new PackageManager(group).install({ packageId, fromDataContextId: store.dataContextId });
  const { activePackageVersionId = '' } = (await Packages(group).get(packageId))!;
  assert.equal((await PackageVersions(group).get(activePackageVersionId))?.version, '1.1.0');
});
