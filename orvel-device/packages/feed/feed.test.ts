import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { hashBytes } from '../../../sdk/crypto/hashes';
import { type KeySet, newKeys } from '../../../sdk/crypto/keys';
import { signPackageAuthor } from '../../../sdk/data/packages/author-signing';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { orvelCorePackageId } from '../../../sdk/system/ids';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { errorMessage } from '../../../sdk/util/errors';
import { newid } from '../../../sdk/util/ids';
import { startFeed } from '../../../test/support/author-host';
import { openGroupStore } from '../../../test/support/group-store';
import { loadingIn, openLoadingPerson } from '../../../test/support/loading';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../../test/support/people';
import {
  artifactText,
  providedContract,
  storePackage,
  type TestBuild,
} from '../../../test/support/stored-packages';
import { converge } from '../../../test/support/synced-stores';
import { ensureOrvelCore } from '../core-package';
import { PackageManager } from '../package-manager';
import { checkPackageRemoteForNewVersion, clearRemoteCheckCache } from './check-feed';
import { feedHttpClient as http } from './http-client';
import { checkAndInstallPackageRemoteVersion } from './install-release';
import { buildPublishArtifacts, writeFeedFiles } from './publish';
import { writeTar } from './tar';
import { type OrvelTarball, packOrvelTarball, unpackOrvelTarball } from './tarball';

const feed = await startFeed();
after(feed.close);

async function publish(
  packageId: string,
  version: string,
  { secretKey, publicKey }: KeySet,
  packageVersionId?: string,
  build: TestBuild = {},
) {
  const artifacts = await buildPublishArtifacts({
    packageId,
    version,
    packageVersionId,
    bundles: {
      packageBundle: artifactText({ packageId, version, ...build }),
      uiBundle: 'Grüße();',
      routesBundle: '',
    },
    publicKey,
    sign: async (payload) => signPackageAuthor(payload, secretKey),
  });
  await writeFeedFiles(feed.folder, artifacts);
  clearRemoteCheckCache();
  return artifacts;
}

test('a release that is not what its pointer and its signature say is refused, and leaves no row', async (t) => {
  const { store, logged } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, {}, { updateUrl: feed.url });
  const { tarball, pointer } = await publish(packageId, '2.0.0', newKeys());
  const contents = await unpackOrvelTarball(tarball);
  const repacked = (changes: Partial<OrvelTarball>) =>
    packOrvelTarball({ ...contents, ...changes });
  const withPayload = (changes: object) =>
    repacked({ payload: { ...contents.payload, ...changes } });
  const payloadOnly = writeTar(new Map([['pv-payload.json', '{}']]));

  const cases: [Uint8Array, RegExp, object?][] = [
    [tarball, /Tarball integrity check failed: expected wrong, got/, { sha256: 'wrong' }],
    [tarball, /versionTag: expected undefined, got stable/, { versionTag: undefined }],
    [tarball, /status 404/, { path: 'gone' }],
    [tarball, /longer than 65536 bytes/, { padding: ' '.repeat(70_000) }],
    [await withPayload({ packageId: newid() }), /Payload does not match remote pointer: packageId/],
    [await withPayload({ publicKey: newKeys().publicKey }), /signature verification failed/],
    [await withPayload({ appNavs: [] }), /signature verification failed/],
    [await repacked({ packageBundle: 'other' }), /Package bundle hash does not match payload/],
    [await repacked({ routesBundle: 'more' }), /Routes bundle is present but not covered/],
    [await repacked({ uiBundle: '' }), /UI bundle hash is present but bundle is missing/],
    [gzipSync(payloadOnly), /Invalid orvel tarball: missing package.bundle.js/],
    [gzipSync(payloadOnly.subarray(0, 513)), /a member is cut off/],
    [gzipSync(''), /Invalid orvel tarball: missing pv-payload.json/],
    [await withPayload({ padding: '{}'.repeat(200_000) }), /pv-payload.json is too long/],
    [
      await withPayload({ appNavs: [1, 2] as never }),
      /json: appNavs.0: Expected object[^\n]*\n +at/,
    ],
    [Buffer.concat(Array(129).fill(gzipSync(Buffer.alloc(2 ** 20, 1)))), /ERR_BUFFER_TOO_LARGE/],
  ];
  for (const [bytes, refusal, changes] of cases) {
    writeFileSync(join(feed.folder, pointer.path), bytes);
    const pointerText = JSON.stringify({ ...pointer, sha256: hashBytes(bytes), ...changes });
    writeFileSync(join(feed.folder, 'latest-stable.json'), pointerText);
    assert.equal(await checkAndInstallPackageRemoteVersion(store, row, 'stable', http), undefined);
    assert.match(logged().split('[remote-checker]').at(-1) ?? '', refusal);
  }
  assert.equal(await PackageVersions(store).count({ packageId }), 1);

  await checkPackageRemoteForNewVersion(packageId, 'http://ann:secret@127.0.0.1', 'stable', http);
  assert.match(logged(), /cannot hold a login/);
  assert.doesNotMatch(logged(), /ann:secret/);
});

test("the first release pins its publisher's key, and no other key or package is served from then on", async (t) => {
  const { store, stateOf } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, {}, { updateUrl: `${feed.url}/` });
  const install = () => checkAndInstallPackageRemoteVersion(store, row, 'stable', http);
  const keys = newKeys();
  await publish(packageId, '2.0.0', keys);
  assert.equal((await install())?.activated, true);
  assert.equal(stateOf(row), 'running 2.0.0');
  assert.equal((await Packages(store).get(packageId))?.publishPublicKey, keys.publicKey);

  assert.equal(feed.requestedPaths.at(-2), '/latest-stable.json');
  const requestCount = feed.requestedPaths.length;
  assert.equal(await install(), undefined);
  assert.equal(feed.requestedPaths.length, requestCount);
  clearRemoteCheckCache(); // as after a restart
  assert.equal(await install(), undefined);
  assert.deepEqual(feed.requestedPaths.slice(requestCount), ['/latest-stable.json']);
  assert.equal(await checkPackageRemoteForNewVersion(newid(), feed.url, 'stable', http), undefined);

  await publish(packageId, '3.0.0', newKeys());
  await assert.rejects(install(), /Package publisher key mismatch/);
  assert.equal(await PackageVersions(store).count({ packageId }), 2);
});

test("a release under the id of another package's version is refused, and that version stays", async (t) => {
  const { store } = await openLoadingPerson(t);
  const other = await storePackage(store);
  const { packageId, row } = await storePackage(store, {}, { updateUrl: feed.url });
  const { activePackageVersionId: takenId = '' } = other.row;
  const before = await PackageVersions(store).get(takenId);
  await publish(packageId, '2.0.0', newKeys(), takenId);
  assert.equal(await checkAndInstallPackageRemoteVersion(store, row, 'stable', http), undefined);
  assert.deepEqual(await PackageVersions(store).get(takenId), before);
});

test('a release under the id of the chosen version does not take it out of its sandbox', async (t) => {
  const { store, stateOf } = await openLoadingPerson(t);
  const build = { provides: [providedContract('Notes')] };
  const next = { ...build, executionMode: 'privileged' } as const;
  const yetToCome = { activePackageVersionId: newid() };
  for (const selection of [{}, yetToCome]) {
    const { packageId, row } = await storePackage(store, build, {
      updateUrl: feed.url,
      ...selection,
    });
    await publish(packageId, '2.0.0', newKeys(), row.activePackageVersionId, next);
    const installed = checkAndInstallPackageRemoteVersion(store, row, 'stable', http);
    assert.match(
      await installed.then(String, errorMessage),
      selection === yetToCome ? /v2\.0\.0 could do more than the version/ : /^undefined$/,
    );
    await store.packageLoader?.loadAllPackages();
    assert.equal(stateOf(row), 'running 1.0.0');
  }
});

test('a release that was deleted stays so until its author publishes it again', async (t) => {
  const { store } = await openLoadingPerson(t);
  const { packageId, row } = await storePackage(store, {}, { updateUrl: feed.url });
  const install = () => checkAndInstallPackageRemoteVersion(store, row, 'stable', http);
  const keys = newKeys();
  const { pointer } = await publish(packageId, '2.0.0', keys);
  await install();
  await PackageVersions(store).delete(pointer.packageVersionId);
  clearRemoteCheckCache();
  assert.equal(await install(), undefined);
  await publish(packageId, '2.0.0', keys, pointer.packageVersionId);
  assert.equal((await install())?.packageVersion.packageVersionId, pointer.packageVersionId);
});

test("a dev version that a Writer stores under a release's id does not keep the release away", async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, stateOf } = loadingIn(await foundGroup(person));
  const { packageId, row } = await storePackage(store, {}, { updateUrl: feed.url });
  const { pointer } = await publish(packageId, '2.0.0', newKeys());
  const { packageVersionId } = pointer;
  await PackageVersions(store).signAndSave(
    packageVersionRow({ packageVersionId, packageId, versionTag: 'dev' }),
  );
  await checkAndInstallPackageRemoteVersion(store, row, 'stable', http);
  assert.equal(stateOf(row), 'running 2.0.0');
});

test('an Admin who renames an app that a Writer has added does not approve its updates yet, and one who installs it does', async (t) => {
  const { person } = await openLoadingPerson(t);
  const writer = await openPerson('Writer');
  t.after(writer.close);
  const group = await foundGroup(person);
  const joined = await joinGroup(group, writer, GroupMemberRole.Writer);
  const stores = [
    await openGroupStore(person, group.dataContextId),
    await openGroupStore(writer, joined.dataContextId),
  ] as const;
  const roads = {
    rename: (row: Package) => Packages(group).signAndSave({ ...row, name: 'Renamed' }),
    install: ({ packageId }: Package) => new PackageManager(group).install({ packageId }),
  };
  const selected: Record<string, boolean> = {};
  for (const [name, take] of Object.entries(roads)) {
    const keys = newKeys();
    const { packageId } = await Packages(joined).signAndSave(
      packageRow({
        publishPublicKey: keys.publicKey,
        updateUrl: feed.url,
        versionFollowRange: 'latest',
      }),
    );
    await converge(...stores);
    await publish(packageId, '1.0.0', keys);
    await take((await Packages(group).get(packageId))!);
    await checkAndInstallPackageRemoteVersion(group, { packageId }, 'stable', http);
    const row = await Packages(group).get(packageId);
    selected[name] = row?.activePackageVersionId !== undefined;
  }
  assert.deepEqual(selected, { rename: false, install: true });
});

test('the core package falls back to a bundle when the feed is down, and is installed only once', async (t) => {
  const { person, store, stateOf } = await openLoadingPerson(t);
  assert.equal(await ensureOrvelCore(person.userContext, store, { http }), false);
  const group = await foundGroup(person);
  await storePackage(group, { packageId: orvelCorePackageId }); // by whoever leads it, not by the makers
  const copyFromContexts = [group];
  assert.equal(await ensureOrvelCore(person.userContext, store, { copyFromContexts }), false);
  assert.equal(await Packages(store).count(), 0);

  const appNavs = [{ name: 'Home', iconClassName: 'bi bi-house', navigationPath: 'home' }];
  const packageBundleCode = artifactText({ packageId: orvelCorePackageId, appNavs });
  const bundle = { version: '1.0.0', versionTag: 'stable', packageBundleCode };
  for (const expected of [true, false]) {
    const options = { http, updateUrl: `${feed.url}/nothing`, bundle };
    assert.equal(await ensureOrvelCore(person.userContext, store, options), expected);
  }
  assert.equal(stateOf({ packageId: orvelCorePackageId }), 'running 1.0.0');
  assert.deepEqual(
    (await PackageVersions(store).list()).map((version) => version.appNavs),
    [appNavs],
  );
});
