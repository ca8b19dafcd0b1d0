/*
 * Deletes the stored bundles of two packages in a group and checks which rows return: those that a
 * stored version still names do, those of a deleted version do not. The deletes must come after
 * followPackageChanges, which has to be listening for them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Files } from '../../sdk/data/files/files-table';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { eventually } from '../../test/support/eventually';
import { loadingIn, NO_LINKS, openLoadingPerson } from '../../test/support/loading';
import { foundGroup } from '../../test/support/people';
import { storePackage } from '../../test/support/stored-packages';
import { followPackageChanges } from './follow-changes';

test("a group's app keeps its code as long as a version names it, whoever deletes that", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, loader, stateOf } = loadingIn(await foundGroup(person));
  const files = Files(store);
  const app = await storePackage(store, { uiBundle: 'screen()' });
  const { packageBundleFileId, uiBundleFileId = '' } = app.version;
  const old = await storePackage(store, { providerSource: 'old()' });
  await loader.loadAllPackages();
  followPackageChanges(person.userContext, NO_LINKS);

  // The version goes before its file. restoreNamedBundles looks only at stored versions, so by
  // then nothing asks for this file back.
  await Packages(store).delete(old.packageId);
  await PackageVersions(store).delete(old.version.packageVersionId);
  await files.deleteFile(old.version.packageBundleFileId);
  for (const fileId of [packageBundleFileId, uiBundleFileId]) {
    // The row returns some time after the delete, hence the wait before the next one.
    await files.deleteFile(fileId);
    await eventually(async () => assert.ok(await files.get(fileId)));
  }
  await loader.loadPackage(app.row, { force: true });
  assert.equal(stateOf(app), 'running 1.0.0');
  assert.equal(await files.get(old.version.packageBundleFileId), undefined);
});
