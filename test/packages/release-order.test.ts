/*
 * Plays random histories in which two stores build, promote and synchronise the same package, and
 * checks that each successful release survives. A history keeps its own record of what was
 * promoted, brings the stores together at the end and compares their version rows with that
 * record. It runs once with the personal stores of one author's two devices and once with a
 * group's store as two Admins hold it. The stores are opened once per test and shared by its 25
 * histories, which stay apart because each uses a new package id.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { hasStoredBundles } from '../../orvel-device/packages/bundle-files';
import { configurePackagesHost, type PackagesHost } from '../../orvel-device/packages/host';
import { buildPackageInstallerDeps } from '../../orvel-device/packages/installer-deps';
import { PackageManager } from '../../orvel-device/packages/package-manager';
import { installPackageFromBundles } from '../../orvel-device/packages/source/install-bundles';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../support/group-store';
import { openLoadingPerson } from '../support/loading';
import { writeFiles } from '../support/package-folder';
import { packageRow, packageVersionRow } from '../support/package-rows';
import { foundGroup, joinGroup, newIdentity } from '../support/people';
import { enterScratchHome, scratchFolder } from '../support/scratch';
import { playSeeds, seededRandom } from '../support/seeded-random';
import { artifactText } from '../support/stored-packages';
import { converge, SyncedStore } from '../support/synced-stores';

const home = enterScratchHome();
const deps = buildPackageInstallerDeps({
  shellPath: async () => process.env.PATH ?? '',
  // Only a leading `~` is replaced, so `~/app` ends up below the scratch home and other paths stay
  // as they are.
  resolvePath: (given) => given.replace(/^~/, home),
  defaultTemplateRepo: 'none',
});

/** What the program tells an author who is late. */
const REFUSAL =
  /already released as|Cannot promote a|has stored this dev version in place of|never becomes a dev version|are not its own/;

/** The personal stores of one author's two devices. */
async function openAuthor(t: TestContext): Promise<SyncedStore[]> {
  // Both devices open the same identity, so they sign with the same keys, but each has its own
  // store id and learns of the other's changes only by synchronising.
  const author = newIdentity('Author');
  const devices = [newid(), newid()].map(async (storeId) => {
    const { person } = await openLoadingPerson(t, {}, author, { storeId });
    const { publicKey } = author.keys;
    return SyncedStore.open({ user: person, groupId: null, publicKey });
  });
  return Promise.all(devices);
}

/** The group's store of each of its two Admins. */
async function openCoAuthors(t: TestContext): Promise<SyncedStore[]> {
  const { person: ann } = await openLoadingPerson(t, {}, 'Ann');
  const { person: ben } = await openLoadingPerson(t, {}, 'Ben');
  const group = await foundGroup(ann);
  await joinGroup(group, ben, GroupMemberRole.Admin);
  return Promise.all([ann, ben].map((user) => openGroupStore(user, group.dataContextId)));
}

/** Both build and release the package, each in their own time, and hear of each other now and then. */
async function playHistory(seed: number, stores: readonly SyncedStore[]): Promise<void> {
  const { below, pick } = seededRandom(seed);
  const packageId = newid();
  await Packages(stores[0]!.dataContext).signAndSave(packageRow({ packageId }));
  // Maps a version's id to its number and UI hash, as the promoting store saw them. This is what
  // all stores must agree on in the end.
  const released = new Map<string, string>();

  async function build({ dataContext }: SyncedStore): Promise<void> {
    const localPath = scratchFolder();
    // Four numbers and two UI contents are few on purpose: the stores soon build the same version,
    // such as 1.0.2, with equal or with different files.
    const version = `1.0.${below(4)}`;
    writeFiles(localPath, {
      'package.json': JSON.stringify({ name: 'app', version, orvel: { packageId } }),
      'dist/package.bundle.js': artifactText({ packageId, version }),
      'dist/uis.bundle.js': `build(${below(2)})`,
    });
    await installPackageFromBundles(dataContext, deps, packageId, { localPath });
  }
  async function promote({ dataContext }: SyncedStore): Promise<void> {
    // The pick is from whatever this store knows, including versions that are already released. It
    // is undefined if the store has none yet.
    const version = pick(await PackageVersions(dataContext).list({ packageId }));
    if (!version) return;
    const { packageVersionId } = version;
    const versionTag = pick(['beta', 'stable'] as const);
    const manager = new PackageManager(dataContext);
    const promoted = await manager.promote({ packageVersionId, versionTag });
    // Reached only if the promotion succeeded, so a refused one leaves nothing to expect.
    released.set(promoted.packageVersionId, `${version.version} ${version.uiBundleFileHash}`);
  }
  /** What any Writer could do to have the author release a build that has no files. */
  async function replaceFiles({ dataContext }: SyncedStore): Promise<void> {
    const versions = PackageVersions(dataContext);
    const dev = await versions.findOne({ packageId, versionTag: 'dev' });
    if (!dev || !dataContext.groupId) return;
    // The row now names a file id under which nothing was stored, while its hash stays the same. A
    // personal store has no other Writers, hence the return above for a store without a group.
    await versions.signAndSave({ ...dev, uiBundleFileId: newid() });
  }
  /** What any Writer of a group could do to keep a release from those who have not heard of it. */
  async function plant({ dataContext }: SyncedStore): Promise<void> {
    // The id may belong to a release that this store has not heard of yet. The planted dev row
    // then takes its place here until the two meet.
    const [packageVersionId] = released.size > 0 ? pick([...released]) : [];
    if (!packageVersionId || !dataContext.groupId) return;
    const planted = packageVersionRow({ packageVersionId, packageId, versionTag: 'dev' });
    await PackageVersions(dataContext).signAndSave(planted);
  }

  // The first build and the exchange give both stores a version to promote before the random steps
  // begin.
  await build(stores[0]!);
  await converge(...stores);
  for (let steps = 12; steps > 0; steps--) {
    const store = pick(stores);
    const hear = async () => void (await store.pullFrom(pick(stores)));
    // A step may be refused, but only with one of the known messages; with another one the
    // assertion fails and ends the history.
    await pick([build, promote, hear, plant, replaceFiles])(store).catch((error) =>
      assert.match(error.message, REFUSAL),
    );
  }
  await converge(...stores);
  const [first, ...others] = await Promise.all(
    stores.map(async ({ dataContext }) => ({
      selectedId: (await Packages(dataContext).get(packageId))?.activePackageVersionId,
      versions: await PackageVersions(dataContext).list({ packageId }),
    })),
  );
  for (const other of others) assert.deepEqual(other, first);
  const { selectedId, versions } = first!;
  const releases = versions.filter(({ versionTag }) => versionTag !== 'dev');
  // An exact comparison: a lost release, an extra one or one whose files were exchanged makes it
  // fail.
  assert.deepEqual(
    new Map(
      releases.map((row) => [row.packageVersionId, `${row.version} ${row.uiBundleFileHash}`]),
    ),
    released,
  );
  for (const release of releases) {
    assert.ok(await hasStoredBundles(stores[0]!.dataContext, release), 'a release has no files');
  }
  // Which release is selected is left open, but once there is one, a dev version or no selection
  // will not do.
  if (released.size > 0) assert.ok(released.has(selectedId ?? ''), 'no release is selected');
}

for (const [who, open] of [
  ["one author's devices", openAuthor],
  ['co-authors', openCoAuthors],
] as const) {
  test(`no release is lost between ${who}, whoever builds, releases or synchronises first`, async (t) => {
    const stores = await open(t);
    const getSecretKey = () => newIdentity().keys.secretKey;
    configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
    await playSeeds(25, 'release-order', (seed) => playHistory(seed, stores));
    for (const store of stores) await store.close();
  });
}
