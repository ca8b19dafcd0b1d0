import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { Files } from '../../sdk/data/files/files-table';
import { isAdminSigned } from '../../sdk/data/packages/approval';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { updatePackagePrefs } from '../../sdk/data/packages/preferences';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { writeResolvedUserKey } from '../../sdk/data/users/users';
import { assertPackageVersionRunnable } from '../../sdk/package-loading/runnable';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
import { loadingIn, openLoadingPerson } from '../../test/support/loading';
import { writeFiles } from '../../test/support/package-folder';
import { packageRow } from '../../test/support/package-rows';
import {
  foundGroup,
  type Identity,
  joinGroup,
  openPerson,
  rotated,
  signAs,
} from '../../test/support/people';
import { enterScratchHome, scratchFolder } from '../../test/support/scratch';
import {
  artifactText,
  type StoredPackage,
  storePackage,
  storeVersion,
} from '../../test/support/stored-packages';
import { converge } from '../../test/support/synced-stores';
import { buildPackageInstallerDeps } from './installer-deps';
import { PackageManager } from './package-manager';
import { importExistingPackage } from './source/add-package';

enterScratchHome();
const deps = buildPackageInstallerDeps({
  shellPath: async () => process.env.PATH ?? '',
  resolvePath: (path) => path,
  defaultTemplateRepo: 'none',
});

const ofAdmin = {
  publishPublicKey: 'of the publisher',
  updateUrl: 'https://publisher.test',
  versionFollowRange: 'patch',
  followVersionTags: 'stable',
} as const;
const ofWriter = {
  publishPublicKey: 'of the Writer',
  updateUrl: 'https://writer.test',
  versionFollowRange: 'latest',
  followVersionTags: '*',
} as const;

test("whatever an Admin signs, an app's updates come from where an Admin has said, and not a Writer who has exchanged its row", async (t) => {
  const { person } = await openLoadingPerson(t);
  const writer = await openPerson('Writer');
  t.after(writer.close);
  const group = await foundGroup(person);
  const joined = await joinGroup(group, writer, GroupMemberRole.Writer);
  const stores = await Promise.all([
    openGroupStore(person, group.dataContextId),
    openGroupStore(writer, joined.dataContextId),
  ]);
  const manager = new PackageManager(group);

  async function storeExchanged(): Promise<StoredPackage & { proposal: Package }> {
    const stored = await storePackage(group, {}, ofAdmin);
    const { packageId } = stored;
    await converge(...stores);
    await Packages(joined).delete(packageId);
    const row = packageRow({ packageId, ...ofWriter });
    await Packages(joined).signAndSave(row, { restoreIfDeleted: true });
    await converge(...stores);
    const proposal = (await Packages(group).get(packageId))!;
    assert.equal(proposal.updateUrl, ofWriter.updateUrl);
    return { ...stored, proposal };
  }

  type Road = (exchanged: StoredPackage & { proposal: Package }) => Promise<unknown>;
  const roads: Record<string, [Road, Partial<Package>?]> = {
    install: [({ packageId }) => manager.install({ packageId })],
    'select a version': [
      ({ packageId, version: { packageVersionId } }) =>
        manager.activate({ packageId, packageVersionId, scope: 'group' }),
    ],
    import: [
      async ({ packageId }) => {
        const location = scratchFolder();
        writeFiles(location, {
          'package.json': JSON.stringify({ name: 'n', version: '2.0.0', orvel: { packageId } }),
          'dist/package.bundle.js': artifactText({ packageId, version: '2.0.0' }),
        });
        const options = { location, personalContext: person.personal };
        await importExistingPackage(group, deps, options);
      },
    ],
    rename: [({ proposal }) => Packages(group).signAndSave({ ...proposal, name: 'Renamed' })],
    'change one of them': [
      ({ proposal }) => Packages(group).signAndSave({ ...proposal, versionFollowRange: 'minor' }),
      { versionFollowRange: 'minor' },
    ],
    'sign what has been deleted since': [
      async ({ packageId, proposal }) => {
        await Packages(joined).delete(packageId);
        await converge(...stores);
        await Packages(group).signAndSave(proposal, { restoreIfDeleted: true });
      },
    ],
  };
  for (const [name, [take, changes]] of Object.entries(roads)) {
    const exchanged = await storeExchanged();
    await take(exchanged);
    const row = (await Packages(group).get(exchanged.packageId))!;
    assert.ok(await isAdminSigned(row, group), name);
    const updates = Object.keys(ofAdmin).map((key) => [key, row[key as keyof Package]]);
    assert.deepEqual(Object.fromEntries(updates), { ...ofAdmin, ...changes }, name);
  }
});

test("whoever tries a Writer's draft runs their next build of it, but nobody else's in its place", async (t) => {
  const { person } = await openLoadingPerson(t);
  const group = await foundGroup(person);
  const [author, other] = [await openPerson('Author'), await openPerson('Other')];
  t.after(author.close);
  t.after(other.close);
  const authors = await joinGroup(group, author, GroupMemberRole.Writer);
  const others = await joinGroup(group, other, GroupMemberRole.Writer);
  let identity: Identity = author;
  const activations = [
    ({ packageId, packageVersionId }: PackageVersion) =>
      new PackageManager(group).activate({ packageId, packageVersionId }),
    // As it was stored when devices did not yet note whose builds they run.
    ({ packageId, packageVersionId: activePackageVersionId }: PackageVersion) =>
      updatePackagePrefs(packageId, { activePackageVersionId }, group),
  ];
  for (const activate of activations) {
    const { row, packageId } = await storePackage(group);
    const packageVersionId = newid();
    const storeDraft = async (store: DataContext, version: string): Promise<PackageVersion> => {
      const build = await storeVersion(store, packageId, { version, versionTag: 'dev' });
      const draft = await PackageVersions(store).signAndSave({ ...build, packageVersionId });
      await Files(group).saveFileRecord((await Files(store).get(draft.packageBundleFileId))!);
      return PackageVersions(group).save(draft);
    };
    const run = (draft: PackageVersion) => assertPackageVersionRunnable(row, draft, group);

    const draft = await storeDraft(authors, '2.0.0');
    await activate(draft);
    await run(draft);
    await run(await PackageVersions(others).signAndSave(draft)); // kept by another device, as when an Admin's role falls
    identity = rotated(identity);
    signAs(identity);
    for (const store of [group, authors]) await writeResolvedUserKey(store, { ...identity.user });
    await run(await storeDraft(authors, '2.0.1'));

    const swapped = await storeDraft(others, '2.0.2');
    const keptByAuthor = await PackageVersions(authors).signAndSave(swapped);
    for (const theirs of [swapped, keptByAuthor]) {
      await assert.rejects(run(theirs), /Activate this dev version/);
    }
    const { stateOf, loader } = loadingIn(group);
    await loader.unloadPackage(packageId);
    await loader.loadAllPackages();
    assert.equal(stateOf(row), 'running 1.0.0'); // the group's release, as the draft is gone
  }
});
