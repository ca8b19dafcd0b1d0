/*
 * Runs `followPackageChanges` against real stores and loaders and checks that apps start, stop and
 * move by themselves when rows, memberships, connections or preferences change. Each test stores
 * its packages, starts the follower, changes something and then waits with `eventually`, because
 * the follower works in the background and returns nothing to await. Other devices are played by
 * hand: rows are copied from one person's store to another's, and file contents are moved into a
 * map that a replaced downloader reads. Where the order matters, a test takes the package's turn
 * itself or moves a mocked interval forward.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getChunkStore, setChunkDownloader } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { generateGroupShare, seedGroupContextFromShare } from '../../sdk/data/groups/share';
import { Invites } from '../../sdk/data/invites';
import { Packages } from '../../sdk/data/packages/packages';
import { updatePackagePrefs } from '../../sdk/data/packages/preferences';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { eventually } from '../../test/support/eventually';
import { loadingIn, NO_LINKS, openLoadingPerson } from '../../test/support/loading';
import { addMember, foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { storePackage, storeVersion } from '../../test/support/stored-packages';
import type { DeviceLink } from '../net/device-link';
import { inPackageTurn } from './contexts';
import { followPackageChanges } from './follow-changes';

test("a restored group's apps run without a restart", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { userContext } = person;
  const group = await foundGroup(person);
  const app = await storePackage(group);
  followPackageChanges(userContext, NO_LINKS);
  await removeGroup(userContext, group.groupId!);
  // The follower loads only contexts it has not met, so the old one has to be gone before the
  // restore puts another in its place.
  await eventually(() => assert.ok(!userContext.groupDataContexts.has(group.groupId!)));
  await restoreGroup(userContext, group.groupId!);
  await eventually(() => {
    // Looked up again at each try, since the removal dropped the former context. `assert.fail`
    // throws, which makes `eventually` try once more.
    const restored = userContext.groupDataContexts.get(group.groupId!) ?? assert.fail('Not yet');
    assert.equal(loadingIn(restored).stateOf(app), 'running 1.0.0');
  });
});

test("a group's apps end with the user's membership, also at a start, and begin again with it", async (t) => {
  const { person } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  t.after(() => founder.close());
  const theirs = await foundGroup(founder);
  // `theirs` is the founder's store of the group and `store` is this person's store of the same
  // group. Nothing synchronises them here, so the test carries rows across.
  const { store, loader, stateOf } = loadingIn(
    await joinGroup(theirs, person, GroupMemberRole.Admin),
  );
  const app = await storePackage(store);
  // The app has to be running before the follower starts, so that there is something for the lost
  // membership to stop.
  await loader.loadAllPackages();
  assert.equal(stateOf(app), 'running 1.0.0');
  followPackageChanges(person.userContext, NO_LINKS);

  const removed = 'unloaded: You are no longer a member of this group';
  const untilState = (state: string) => eventually(() => assert.equal(stateOf(app), state));
  // The founder removes the member in one store, and the next line saves the resulting row in the
  // other, as a synchronisation would bring it.
  await GroupMembers(theirs).delete((await membershipOf(theirs, person.userId))!);
  await GroupMembers(store).save((await membershipOf(theirs, person.userId))!);
  await untilState(removed);
  // A full load is what happens at a start, and it must not bring the app back either.
  await loader.loadAllPackages();
  assert.equal(stateOf(app), removed);

  const back = await addMember(theirs, person, GroupMemberRole.Admin);
  const share = await generateGroupShare(theirs.dataContextId, founder.userContext);
  await seedGroupContextFromShare(person.userContext, share, [back]); // as an approval does, without an event
  // Seeding raised no event, so this row is what makes the follower look at memberships again:
  // `Invites` is one of the tables it listens to for that.
  await Invites(person.personal).save({
    inviteId: newid(),
    direction: 'in',
    type: 'group',
    mode: 'direct',
    status: 'accepted',
    epoch: 0,
    createdAt: new Date(),
    expiresAt: new Date(),
  });
  await untilState('running 1.0.0');
});

test("an app's files are fetched before it moves to a release, and when a device comes that may have them", async (t) => {
  const { person, store, loader, stateOf } = await openLoadingPerson(t);
  const chunks = await getChunkStore();
  // `far` holds the chunks that only the other device has, by hash. `asked` notes which state the
  // app was in at each request for a chunk.
  const far = new Map<string, Uint8Array>();
  const asked: string[] = [];
  let isConnected = false;
  // Without a connection it answers undefined, as if no device had the chunk. It reads `app`,
  // which is declared further down, so nothing may be downloaded before that package is stored.
  setChunkDownloader(async (hash) => {
    asked.push(stateOf(app));
    const bytes = isConnected ? far.get(hash) : undefined;
    if (bytes) await chunks.put(hash, bytes);
    return bytes;
  });

  /** Leaves the bundle's contents on another device alone. */
  async function takeAway(fileId?: string): Promise<void> {
    // The chunks are copied to `far` before they are deleted here. The file's row stays, so the
    // device still knows which chunks it lacks.
    const { chunkHashes = [] } = (await Files(store).get(fileId!))!;
    for (const hash of chunkHashes) far.set(hash, (await chunks.get(hash))!);
    await chunks.delete(chunkHashes, Infinity);
  }
  // True if all chunks of both bundles are here. An empty list would count as true as well, so it
  // is of use only for versions that have both bundles, as those from `screensOf` do.
  const hasScreens = async ({ routesBundleFileId, uiBundleFileId }: PackageVersion) => {
    const files = [routesBundleFileId, uiBundleFileId].map((id) => Files(store).get(id!));
    const hashes = (await Promise.all(files)).flatMap((file) => file?.chunkHashes ?? []);
    return (await Promise.all(hashes.map((hash) => chunks.has(hash)))).every(Boolean);
  };
  // The version is part of each text so that no release shares its contents with an earlier one,
  // whose chunks may be here already.
  const screensOf = (version: string) => ({
    version,
    routesBundle: `routes ${version}`,
    uiBundle: `views ${version}`,
  });

  const app = await storePackage(store, screensOf('1.0.0'));
  const absent = await storePackage(store);
  // This package lacks the bundle it runs from, so it cannot start at all, unlike an app that
  // lacks only its screens.
  await takeAway(absent.version.packageBundleFileId);
  await loader.loadAllPackages();
  assert.match(stateOf(absent), /^unavailable/);
  // Forgets the requests made for `absent`, as only those for the coming release are to be
  // compared.
  asked.length = 0;

  const opened = new Listeners<[DeviceLink]>('Failed:');
  // The follower reads nothing of a link but the stores it shares. `getLinks` returns this link
  // throughout, and `isConnected` alone decides whether a download succeeds.
  const link = { sharedStoreIds: [store.dataContextId] } as Partial<DeviceLink> as DeviceLink;
  const connectionManager = {
    getLinks: () => [link],
    onLinkOpened: opened.add.bind(opened),
    onSharingChanged: () => () => {},
  };
  // Has to come before the follower starts, or its retry timer would be a real one. Only
  // `setInterval` is mocked, so timeouts still run by themselves.
  t.mock.timers.enable({ apis: ['setInterval'] });
  followPackageChanges(person.userContext, { ...NO_LINKS, connectionManager });

  async function release(version: string): Promise<PackageVersion> {
    // The contents are taken away before the row selects the version, so moving to it means
    // fetching them. The package bundle stays, so the release can start even if its screens cannot
    // be had.
    const next = await storeVersion(store, app.packageId, screensOf(version));
    await takeAway(next.routesBundleFileId);
    await takeAway(next.uiBundleFileId);
    const activePackageVersionId = next.packageVersionId;
    await Packages(store).signAndSave({ ...app.row, activePackageVersionId });
    await eventually(() => assert.equal(stateOf(app), `running ${version}`));
    return next;
  }
  isConnected = true;
  assert.ok(await hasScreens(await release('1.0.1')));
  // Each request came while 1.0.0 was still running, so the files were fetched before the move and
  // not after it.
  assert.deepEqual(new Set(asked), new Set(['running 1.0.0']));

  isConnected = false;
  const alone = await release('1.0.2');
  // With nobody to ask, the app moves all the same and runs without its screens.
  assert.ok(!(await hasScreens(alone)));

  isConnected = true;
  // The mocked interval has not moved, so it is the opened link that makes the follower try both
  // packages again.
  opened.notify(link);
  await eventually(async () => {
    assert.equal(stateOf(absent), 'running 1.0.0');
    assert.ok(await hasScreens(alone));
  });

  isConnected = false;
  const late = await release('1.0.3');
  const lacksScreens = () =>
    loader.getPackageRuntimeState(app.packageId)?.running?.lacksScreens ?? false;
  // The retry passes over packages that lack nothing, so the lack has to be noted before the timer
  // moves.
  await eventually(() => assert.ok(lacksScreens()));
  isConnected = true; // the device that is connected has them by now, and says nothing
  // Exactly one `RETRY_INTERVAL_MS`. No link opens this time, so only the timer can cause the
  // fetch.
  t.mock.timers.tick(30_000);
  await eventually(() => assert.ok(!lacksScreens()));
  assert.ok(await hasScreens(late));

  isConnected = false;
  // Storing the version already wakes the follower, but its work waits for this turn to end. By
  // then the bundle is gone, so it cannot start 1.1.0 from local contents.
  await inPackageTurn(store, app.packageId, async () => {
    const update = await storeVersion(store, app.packageId, { version: '1.1.0' }); // selected by nobody
    await takeAway(update.packageBundleFileId);
  });
  // An empty turn queues behind the follower's, so once it is over the attempt at 1.1.0 has been
  // made and the next line does not check too early.
  await inPackageTurn(store, app.packageId, async () => {});
  assert.match(stateOf(app), /1\.0\.3/);
  isConnected = true;
  t.mock.timers.tick(30_000);
  await eventually(() => assert.equal(stateOf(app), 'running 1.1.0'));
});

test('a device takes the newest release as soon as its pin is lifted', async (t) => {
  const { person, store, loader, stateOf } = await openLoadingPerson(t);
  const app = await storePackage(store, { version: '1.0.0' });
  const pin = { activePackageVersionId: app.version.packageVersionId, pinned: true };
  await updatePackagePrefs(app.packageId, pin, store);
  // Stored before the load, so the pin alone keeps the device on 1.0.0.
  await storeVersion(store, app.packageId, { version: '1.1.0' });
  await loader.loadAllPackages();
  assert.equal(stateOf(app), 'running 1.0.0');
  followPackageChanges(person.userContext, NO_LINKS);
  // No package or version row changes here. The follower hears of it through `PersistentVars`,
  // which holds this device's choices.
  await updatePackagePrefs(app.packageId, { pinned: undefined }, store);
  await eventually(() => assert.equal(stateOf(app), 'running 1.1.0'));
});
