/*
 * Drives a package loader over stored packages and a scripted runtime, then compares the loader's
 * states, the runtime's steps and the contract providers with what should have come of it. A test
 * stores rows and builds through the support helpers, starts loads or stops, and reads the outcome
 * as one line of text from `stateOf`. Where loads, stops and calls overlap, the runtime is halted
 * at a named step, so that the order of events is fixed rather than left to chance. Mocked timers
 * stand in for long waits, and turns of the event loop let pending promises move on between the
 * ticks.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { test } from 'node:test';
import { callOf } from '../../test/support/contracts';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { loadingIn, openLoadingPerson } from '../../test/support/loading';
import { addMember, foundGroup, newIdentity } from '../../test/support/people';
import { scratchFolder } from '../../test/support/scratch';
import type { ScriptedRuntime } from '../../test/support/scripted-runtime';
import {
  artifactText,
  consuming,
  providedContract,
  storePackage,
  storeVersion,
  type TestBuild,
} from '../../test/support/stored-packages';
import { findToolCatalogEntry } from '../contracts/catalog/queries';
import { activeProviderIn } from '../contracts/router/data-context';
import { authorizeRemoteContractCall } from '../contracts/router/remote-authorization';
import { getChunkStore, setChunkDownloader } from '../data/files/chunk-registry';
import { Files } from '../data/files/files-table';
import { PackageVersionManifests } from '../data/packages/manifests';
import { Packages } from '../data/packages/packages';
import { PackageVersions } from '../data/packages/versions';
import { DEFERRED_PROVIDER_SOURCE } from '../package-runtime/artifact/vocabulary';
import { identityContractId, orvelSystemPackageId, syncCheckContractId } from '../system/ids';
import { GroupMemberRole } from '../system/levels';
import { toolCatalogIds } from '../system/tool-catalog-ids';
import { newid } from '../util/ids';
import { nextTurn } from '../util/timers';
import { setDefaultRequire } from './local-bundle';
import { resolveDevicePackageVersion } from './version-resolver';

/**
 * The label is the contract's name once a provider of it has been loaded, and before that its id
 * and version, as in `contract <id> v1`.
 */
const waitingFor = (label: string) => `Waiting for ${label}, which no package here provides yet`;
/**
 * The default is evaluated anew at each call. Packages that are to compete for one contract, or to
 * need it from each other, must be handed the same contract object.
 */
const providing = (contract = providedContract('Notes')) => ({ provides: [contract] });

/** Halts the runtime the next time it comes to this step, until `resume` is called. */
function haltAt(runtime: ScriptedRuntime, haltingStep: string) {
  // One gate tells the test that the runtime has arrived, the other keeps the runtime there. With
  // a single gate, the test could not act between the two moments.
  const [arrival, halt] = [gate(), gate()];
  runtime.onStep = (step) => {
    if (step !== haltingStep) return;
    // The hook is removed before the test hears of the arrival, so that a later load passes
    // through the same step without halting.
    runtime.onStep = undefined;
    arrival.open();
    // The step lasts as long as this promise is pending, so the halt relies on the runtime
    // awaiting what `onStep` returns.
    return halt.opened;
  };
  return { reached: arrival.opened, resume: halt.open };
}

test('of two packages that offer one contract, the first goes on until it is disabled', async (t) => {
  const contract = providedContract('Lists');
  // The package that comes first gets the higher id. If the provider were picked by the order of
  // ids, the second would win and the test would fail.
  const [lower, higher] = [newid(), newid()].sort();
  const { store, loader, person } = await openLoadingPerson(t);
  const first = await storePackage(store, { packageId: higher, ...providing(contract) });
  await loader.loadAllPackages();
  const second = await storePackage(store, { packageId: lower, ...providing(contract) });
  await loader.loadPackage(second.row);
  await person.close();

  // A new loader over the same person's data stands for a restart: which package came first must
  // be known from what was stored, not from the memory of the closed loader.
  const again = await openLoadingPerson(t, {}, person);
  const provider = () =>
    again.loader.getActiveContractProviderPackageId(contract.contractId, contract.version);
  await again.loader.loadPackage(second.row); // the other one starts first this time
  await again.loader.loadAllPackages();
  assert.equal(provider(), first.packageId);
  // Stopping the preferred provider hands the contract to the other one, which has been running
  // all along without serving it.
  await again.loader.unloadPackage(first.packageId);
  assert.equal(provider(), second.packageId);
});

test('a full load tries every package, and each state says what came of it', async (t) => {
  const { store, loader, runtime, stateOf, logged } = await openLoadingPerson(t);
  runtime().supportedExecutionModes = ['sandbox'];
  // One id serves two cases. In the first, the artifact carries it but the row has another, so the
  // ids differ. In the second, the row carries it too, so the check of ids passes and the check of
  // versions is reached: 1.0.0 against 2.0.0.
  const otherId = newid();
  // The order matters: the loop below pairs each case with its stored package by index, and the
  // fourth and fifth are loaded again by position at the end.
  const cases: [TestBuild, RegExp][] = [
    [providing(), /^running 1.0.0$/],
    [{ consumes: [{ contractId: newid(), version: 1, optional: true }] }, /^running/],
    [{ consumes: [{ contractId: identityContractId, version: 99 }] }, /^running/],
    [{ bundle: 'module.exports = {}' }, /^failed: Package 'Notes' .* is not an isolated package/],
    [{ guestApi: 2 }, /^failed: .* has an unsupported guest API/],
    [{ bundle: artifactText({ packageId: otherId }) }, /^failed: Isolated packageId mismatch/],
    [
      { packageId: otherId, version: '2.0.0', bundle: artifactText({ packageId: otherId }) },
      /^failed: Isolated package version mismatch: artifact has "1.0.0" but .* has "2.0.0"$/,
    ],
    [
      { ...providing(), executionMode: 'privileged' },
      /^unsupported: This package runs only on desktop or headless$/,
    ],
    [{ versionTag: 'dev' }, /^unloaded: Only a dev version \(v1.0.0\) is selected; activate it/],
  ];
  const stored = await Promise.all(cases.map(([build]) => storePackage(store, build)));
  const disabled = await storePackage(store, {}, { disabled: true });
  const absent = await storePackage(store);
  // The version still names its bundle file, but the file is gone. That gives the reason about a
  // missing file, not the one about a version without a bundle.
  await Files(store).deleteFile(absent.version.packageBundleFileId);

  // The load is not awaited: `catalogReady` alone must promise that each package has its final
  // state.
  void loader.loadAllPackages();
  await loader.catalogReady;
  for (const [index, [, state]] of cases.entries()) assert.match(stateOf(stored[index]!), state);
  assert.equal(stateOf(disabled), 'disabled: The package is disabled in this group');
  assert.match(stateOf(absent), /^unavailable: The selected version's bundle file is not on this/);
  assert.match(logged(), /Failed to load package "Notes" \(\w+\): .*unsupported guest API/);

  // A bundle that is no isolated package is refused before the part of the installation that
  // renames errors. The load therefore records the failure and answers undefined. The unsupported
  // guest API fails inside that part, so its error gets the artifact name and is passed on to the
  // caller.
  assert.equal(await loader.loadPackage(stored[3]!.row), undefined);
  await assert.rejects(loader.loadPackage(stored[4]!.row), {
    name: 'IsolatedPackageArtifactError',
  });
  // Disposal must clear both the published states and the contracts of packages that were running,
  // or callers would still be sent to them.
  await loader.dispose();
  assert.deepEqual(loader.runtimeStates(), {});
  assert.deepEqual(loader.contractRegistry.getContractKeysForPackage(stored[0]!.packageId), []);
});

test('an app whose files another device has yet to send holds up no start', async (t) => {
  const { store, loader, stateOf } = await openLoadingPerson(t);
  const absent = await storePackage(store);
  const { chunkHashes } = (await Files(store).get(absent.version.packageBundleFileId))!;
  // The file's row stays and only its chunks go, so the device knows the file but must ask others
  // for the contents.
  await (await getChunkStore()).delete(chunkHashes!, Number.POSITIVE_INFINITY);
  const other = await storePackage(store, { ...providing(), bundle: undefined });
  setChunkDownloader(() => new Promise(() => {})); // a line that is too slow to see it move
  // The downloader is set for the whole module, not for this store, so the one that never answers
  // must be replaced before other tests run.
  t.after(() => setChunkDownloader(async () => undefined));

  await loader.loadAllPackages();
  assert.equal(stateOf(other), 'running 1.0.0');
  assert.match(stateOf(absent), /^unavailable: The selected version's bundle file is not on this/);

  // Nor does it keep its user waiting who would rather remove it, or go back.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isOver = false;
  // `finally` sets the flag whether the load resolves or rejects, so the loop below ends either
  // way.
  void loader.loadPackage(absent.row, { force: true }).finally(() => {
    isOver = true;
  });
  // A tick fires only the timers that are already set. The turn after it lets the promises
  // continue and set the next timer, so a chain of waits is passed step by step, which one large
  // tick could not do.
  for (; !isOver; await nextTurn()) t.mock.timers.tick(10_000);
  assert.match(stateOf(absent), /^unavailable/);
});

test('a running package shows its contracts, mention sources and health, until it is disabled', async (t) => {
  const { store, loader, runtime } = await openLoadingPerson(t);
  const notes = providedContract('Notes');
  const mentions = { kind: 'note', label: 'Note', titleField: 'title', route: 'app?id={id}' };
  const fields = [
    { name: 'id', type: 'id' },
    { name: 'title', type: 'string' },
  ] as const;
  // The system's own contract does not hold a package back: it runs although the requirement is
  // reported as unsatisfied. A required contract of another package would leave it waiting.
  const identity = { contractId: identityContractId, version: 1 };
  const { row, packageId } = await storePackage(store, {
    provides: [notes],
    consumes: [identity],
    tables: [{ name: 'Items', primaryKeyName: 'id', fields: [...fields], mentions }],
  });
  // Health that arrives before the package has been loaded must not create a state for it.
  runtime().reportHealth(packageId, { status: 'starting' });
  assert.deepEqual(loader.runtimeStates(), {});
  await loader.loadPackage(row);
  const { running } = loader.runtimeStates()[packageId]!;
  assert.deepEqual(running?.provides, [consuming(notes)]);
  assert.deepEqual(running.consumes, [{ ...identity, satisfied: false }]); // nothing serves it here
  assert.deepEqual(running.mentionSources, [
    { ...mentions, packageId, packageName: 'Notes', tableName: 'Items' },
  ]);
  runtime().reportHealth(packageId, { lastWorkerError: { message: 'Out of memory' } });
  assert.equal(
    loader.runtimeStates()[packageId]?.worker?.lastWorkerError?.message,
    'Out of memory',
  );

  // Loading a row that is disabled is what stops the package. Its worker's health and its contract
  // offer have to go with it.
  await loader.loadPackage({ ...row, disabled: true });
  assert.equal(loader.getPackageRuntimeState(packageId)?.worker, undefined);
  assert.equal(loader.getActiveContractProviderPackageId(notes.contractId, 1), undefined);
});

test('of two overlapping loads only the later leaves a state, wherever the first is overtaken', async (t) => {
  const { store, loader, runtime, stateOf } = await openLoadingPerson(t);
  // The first name matches no step, so that load is overtaken before it gets to the runtime. The
  // second halts it as it replaces the build, the third once the runtime already holds 2.0.0 and
  // has to be brought back to 1.0.0.
  for (const step of ['before reading', 'replace 2.0.0', 'installed 2.0.0']) {
    const build = providing();
    const notes = await storePackage(store, build);
    const second = await storeVersion(store, notes.packageId, { ...build, version: '2.0.0' });
    await loader.loadPackage(notes.row);
    // Collects each version that subscribers get to see, since a brief appearance of 2.0.0 would
    // not show in the final state.
    const published: unknown[] = [];
    loader.runtimeStates.subscribe((all) => published.push(all[notes.packageId]?.running?.version));

    const halt = haltAt(runtime(), step);
    // The rejection is turned into its text at once. It can then be compared later, and it does
    // not count as unhandled while the other load runs.
    const earlier = loader
      .loadPackage(notes.row, { force: true, packageVersionId: second.packageVersionId })
      .catch(String);
    // Waiting here in the first round would never end, as the runtime never comes to a step of
    // that name.
    if (step !== 'before reading') await halt.reached;
    // This load has to finish while the earlier one is still halted, so it must not wait for it.
    await loader.loadPackage(notes.row, { force: true, onlyIfChanged: true });
    halt.resume();
    const invalidated = `IsolatedPackageArtifactError: Package load invalidated: ${notes.packageId}`;
    // An outdated guard that throws before the installation is swallowed by `run`, which gives
    // undefined. One that throws during it is renamed to an artifact error and passed on, so its
    // text shows up here.
    assert.equal(await earlier, step === 'before reading' ? undefined : invalidated);
    assert.equal(stateOf(notes), 'running 1.0.0');
    // The runtime is checked apart from the state, because the state could say 1.0.0 while the
    // overtaken build is still installed.
    assert.equal(runtime().installed.get(notes.packageId)?.packageVersion, '1.0.0', step);
    assert.ok(!published.includes('2.0.0'));
  }
});

test('a load that comes while the package is being stopped runs, with its contracts', async (t) => {
  const { store, loader, runtime, stateOf } = await openLoadingPerson(t);
  const contract = providedContract('Notes');
  const notes = await storePackage(store, providing(contract));
  await loader.loadPackage(notes.row);
  const halt = haltAt(runtime(), 'uninstall');
  // Both begin in the same turn, the stop first. The load has the later turn and must win, but it
  // may start only once the stop has ended.
  const [unload, load] = [loader.unloadPackage(notes.packageId), loader.loadPackage(notes.row)];
  // Gives the load time to get as far as it can while the stop hangs. If it did not wait for the
  // stop, the late uninstall would take down what it had just started.
  for (let turn = 0; turn < 20; turn++) await nextTurn();
  halt.resume();
  await Promise.all([unload, load]);
  assert.equal(stateOf(notes), 'running 1.0.0');
  assert.equal(loader.getActiveContractProviderPackageId(contract.contractId, 1), notes.packageId);
});

test('a package disabled during its upgrade does not start on its old version instead', async (t) => {
  const { store, loader, stateOf } = await openLoadingPerson(t);
  const notes = await storePackage(store);
  await storeVersion(store, notes.packageId, { version: '2.0.0' });
  // The original is taken before the mock replaces it, and called on its object below. The mock
  // reaches the loader only because `Files(store)` gives the same object each time.
  const { getFileContents } = Files(store);
  t.mock.method(Files(store), 'getFileContents').mock.mockImplementationOnce(async (fileId) => {
    // Disables the package just while the bundle of 2.0.0 is being read. The resolver then sees
    // the upgrade fail, and must not take that as a reason to fall back to 1.0.0.
    await loader.loadPackage({ ...notes.row, disabled: true });
    return getFileContents.call(Files(store), fileId);
  });
  assert.equal((await resolveDevicePackageVersion(notes.row, store)).loaded, false);
  assert.match(stateOf(notes), /^disabled/);
});

test('packages wait for the contracts they require, and start and stop with their providers', async (t) => {
  const { store, loader, stateOf, logged } = await openLoadingPerson(t);
  // A chain of three: the top package needs Middle, whose provider needs Base. Starting or
  // stopping the provider of Base must therefore carry through two levels.
  const [base, middle] = [providedContract('Base'), providedContract('Middle')];
  const top = await storePackage(store, { consumes: [consuming(middle)] });
  const between = await storePackage(store, { provides: [middle], consumes: [consuming(base)] });
  await loader.loadAllPackages();
  assert.equal(stateOf(between), `waiting: ${waitingFor(`contract ${base.contractId} v1`)}`);
  assert.deepEqual(loader.runtimeStates()[between.packageId]?.waiting?.provides, [
    consuming(middle),
  ]);

  const bottom = await storePackage(store, providing(base));
  await loader.loadPackage(bottom.row);
  // Only the bottom package was loaded. The others start by themselves in the background, after
  // its load has returned, hence the polling.
  await eventually(() => assert.equal(stateOf(top), 'running 1.0.0'));

  await loader.unloadPackage(bottom.packageId);
  // Stops of dependent packages follow from checks that run after the unload, so the states are
  // final only once these have settled.
  await loader.requirements.checksSettled();
  assert.equal(stateOf(between), `waiting: ${waitingFor('Base')}`);
  assert.equal(stateOf(top), `waiting: ${waitingFor('Middle')}`);
  assert.equal(loader.isIsolatedInstalled(top.packageId), false);
  assert.match(logged(), new RegExp(`Stopped package ${top.packageId}. Waiting for Middle`));
  // A provider of version 2 does not satisfy a requirement of version 1, so the chain stays
  // stopped.
  await loader.loadPackage((await storePackage(store, providing({ ...base, version: 2 }))).row);
  await loader.requirements.checksSettled();
  assert.equal(stateOf(between), `waiting: ${waitingFor('Base')}`);

  await loader.loadAllPackages();
  assert.deepEqual([top, between, bottom].map(stateOf), Array(3).fill('running 1.0.0'));
});

test('a version runs on while its successor waits or fails', async (t) => {
  const { store, loader, runtime, stateOf } = await openLoadingPerson(t);
  const needed = providedContract('Needed');
  const notes = await storePackage(store);
  const { packageId, row } = notes;
  await loader.loadPackage(row);
  const beta = { versionTag: 'beta', consumes: [consuming(needed)] };
  const { packageVersionId } = await storeVersion(store, packageId, { ...beta, version: '2.0.0' });
  await loader.loadPackage(row, { force: true, packageVersionId });
  // The number after the status is the version still running: 1.0.0 serves on while 2.0.0 is held
  // for its contract.
  assert.match(stateOf(notes), /^waiting 1.0.0: Waiting for/);
  await resolveDevicePackageVersion(row, store); // which follows no beta
  assert.equal(stateOf(notes), 'running 1.0.0');

  // The later properties override the tag in `beta`, so this version is stable. The resolver
  // follows it, though it still needs the contract.
  await storeVersion(store, packageId, { ...beta, version: '3.0.0', versionTag: 'stable' });
  await resolveDevicePackageVersion(row, store);
  assert.match(stateOf(notes), /^waiting 1.0.0/);
  await loader.loadPackage((await storePackage(store, providing(needed))).row);
  await eventually(() => assert.equal(stateOf(notes), 'running 3.0.0'));

  // Every step of the runtime now throws. The load wraps the error but keeps its message, and
  // 3.0.0 is still shown as running beside the failure.
  runtime().onStep = () => assert.fail('Unexpected token');
  await assert.rejects(loader.loadPackage(row, { force: true }), { message: 'Unexpected token' });
  assert.equal(stateOf(notes), 'failed 3.0.0: Unexpected token');
});

test('a bundle is read once; after that only when a worker needs its code', async (t) => {
  const { store, loader, runtime } = await openLoadingPerson(t);
  const { row, version, packageId } = await storePackage(store, {
    ...providing(),
    providerSource: 'start()',
  });
  // The spy counts the reads and still calls the real method.
  const reads = t.mock.method(Files(store), 'getFileContents').mock;
  const load = async () => {
    await loader.loadPackage(row, { force: true });
    return runtime().installed.get(packageId)!;
  };
  assert.equal((await load()).providerSource, 'start()');
  const deferred = await load();
  // The second load is built from the manifest stored by the first. It carries a placeholder
  // instead of the code, and the count of reads stays at 1.
  assert.deepEqual([deferred.providerSource, reads.callCount()], [DEFERRED_PROVIDER_SOURCE, 1]);
  assert.equal(await deferred.loadProviderSource?.(), 'start()');

  const manifests = PackageVersionManifests(store);
  const stored = (await manifests.get(version.packageVersionId))!;
  // Each change makes the stored manifest unusable in another way: its format, the hash of its
  // bundle or its package. The load must then read the bundle again and write the manifest back as
  // it was.
  for (const stale of [{ format: 2 }, { packageBundleFileHash: 'other' }, { packageId: newid() }]) {
    await manifests.save({ ...stored, ...stale });
    assert.equal((await load()).providerSource, 'start()');
    assert.deepEqual(await manifests.get(version.packageVersionId), stored);
  }
  // Format, hash and package still match here, so the load accepts the altered manifest. The
  // difference comes out only when the code is read and held against it.
  await manifests.save({ ...stored, manifest: stored.manifest.replace('For a test', 'Changed') });
  const { loadProviderSource } = await load();
  await assert.rejects(loadProviderSource!, /Notes v1.0.0 doesn't match the manifest it was regis/);
  await Files(store).deleteFile(version.packageBundleFileId);
  // The same function now fails for another reason, which shows that it reads the file at each
  // call and keeps no earlier result.
  await assert.rejects(loadProviderSource!, /The bundle of Notes v1.0.0 is not on this device/);
});

test('a dev version runs from its folder, and is installed again only when it has changed', async (t) => {
  const { store, loader, runtime, stateOf } = await openLoadingPerson(t);
  setDefaultRequire(createRequire(import.meta.url));
  const notes = await storePackage(store, { versionTag: 'dev' });
  const { row, packageId } = notes;
  const localPath = scratchFolder();
  mkdirSync(`${localPath}/dist`);
  // Writes to the place under the folder where the loader looks for a development bundle.
  const build = (changes: TestBuild) =>
    writeFileSync(`${localPath}/dist/package.bundle.js`, artifactText({ packageId, ...changes }));
  const reload = () => loader.loadPackage(row, { force: true, onlyIfChanged: true, localPath });

  build({ version: '1.1.0' });
  await reload();
  await reload();
  build({ version: '1.1.0', providerSource: 'edited()' });
  await reload();
  // Three reloads give two steps. The second finds the same build and does nothing; the third has
  // the same number, 1.1.0, but other code, so the comparison cannot rest on the version.
  assert.deepEqual(runtime().steps, ['install 1.1.0', 'replace 1.1.0']);
  assert.equal(stateOf(notes), 'running 1.1.0');
  // A build from the folder leaves no manifest behind, as it could differ from the stored build of
  // that version.
  assert.equal(await PackageVersionManifests(store).count(), 0);

  await PackageVersions(store).signAndSave({ ...notes.version, versionTag: 'beta' });
  await reload(); // a release is never taken from the folder
  assert.equal(stateOf(notes), 'running 1.0.0');
  await PackageVersions(store).signAndSave({ ...notes.version, versionTag: 'stable' });
  await reload();
  // The first two steps belong to the folder builds. Going to beta replaces the code with the
  // stored 1.0.0; going on to stable changes only the tag, so the running build is promoted, not
  // installed again.
  assert.deepEqual(runtime().steps.slice(2), ['replace 1.0.0', 'promote stable']);
  assert.equal(loader.runtimeStates()[packageId]?.running?.versionTag, 'stable');

  const screens = { uiBundleFileId: newid(), uiBundleFileHash: 'other screens' };
  await PackageVersions(store).signAndSave({ ...notes.version, ...screens, versionTag: 'stable' });
  await reload(); // the same code runs on, and the window is told
  const { uiBundleFileId, uiBundleFileHash } = loader.runtimeStates()[packageId]!.running!;
  assert.deepEqual({ uiBundleFileId, uiBundleFileHash }, screens);
});

test('a call that names a package loads it once, and a broken one is not tried again', async (t) => {
  const { store, loader, runtime } = await openLoadingPerson(t);
  const contract = providedContract('Notes');
  const { row, packageId } = await storePackage(store, providing(contract));
  const request = { ...consuming(contract), context: {}, notify: async () => {} };
  const call = async () => {
    const endpoint = await loader.resolveContractEndpoint(request, {
      providerPackageId: packageId,
    });
    return endpoint.handleCall(callOf(contract, 'tool run run'));
  };
  runtime().onStep = () => assert.fail('Broken');
  // Both calls fail, but the steps at the end show a single `install 1.0.0`: the failed selection
  // is remembered, and the second call does not try it again.
  for (const _ of [1, 2]) await assert.rejects(call(), /is not a registered provider/);
  runtime().onStep = undefined;
  const mended = await storeVersion(store, packageId, { provides: [contract], version: '1.0.1' });
  // Selecting another version changes what the remembered failure is compared with, so the next
  // call may load the package again.
  await Packages(store).signAndSave({ ...row, activePackageVersionId: mended.packageVersionId });
  // The two calls run at once and must share one load, which the single `install 1.0.1` below
  // confirms.
  assert.deepEqual(await Promise.all([call(), call()]), ['1.0.1', '1.0.1']);
  assert.deepEqual(runtime().steps, ['install 1.0.0', 'install 1.0.1']);

  // The runtime's own way out must never lead back into it.
  await assert.rejects(
    runtime().options.providerGateway.resolveEndpoint(request),
    /no live resolver/,
  );
});

test('what the system serves waits only a while for a package that hangs as it is loaded', async (t) => {
  const { person } = await openLoadingPerson(t);
  const { store, loader, runtime } = loadingIn(await foundGroup(person));
  const contract = providedContract('Notes');
  const { packageId } = await storePackage(store, providing(contract));
  const member = newIdentity();
  await addMember(store, member, GroupMemberRole.Reader);
  const halt = haltAt(runtime(), 'install 1.0.0');
  // The timers are mocked before the loading begins, so that the limit on waiting is set on the
  // mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const loading = loader.loadAllPackages();
  await halt.reached;

  const served: (string | undefined)[] = [];
  // Each lookup adds its answer when it gets one, so the list shows both who has been answered and
  // in which order.
  const callsOf = [{ contractId: identityContractId, version: 1 }, contract].map(async (called) =>
    served.push(await activeProviderIn(store, called)),
  );
  const { dataContextId } = store;
  const comparison = { contractId: syncCheckContractId, version: 1 };
  const callOfMember = authorizeRemoteContractCall(
    callOf(comparison, 'tool countChanges run', { dataContextId }),
    person.userContext,
    { ...member.keys, userId: member.userId, deviceId: newid() },
  );
  for (let turn = 0; turn < 20; turn++) await nextTurn();
  // Before the limit has passed, even the system's contract waits, since a package still loading
  // might provide it.
  assert.deepEqual(served, []);
  t.mock.timers.tick(5000);
  await callsOf[0];
  assert.equal((await callOfMember).providerPackageId, orvelSystemPackageId);
  const [toolIdOrName = ''] = toolCatalogIds({ ...comparison, toolName: 'countChanges' });
  assert.ok(await findToolCatalogEntry(store, { toolIdOrName }));
  // The clock is not moved again, so a second full wait would hang the test here.
  await loader.whenServing(identityContractId); // nor do later ones wait as long again
  assert.deepEqual(served, [orvelSystemPackageId]);
  halt.resume();
  await Promise.all([loading, ...callsOf]);
  // The lookup of the package's own contract was not cut short by the limit: it is answered only
  // after the installation goes on.
  assert.deepEqual(served, [orvelSystemPackageId, packageId]);
});
