// One package's whole life on real hosts. Each test goes on where the one before has ended.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { packOrvelTarball, unpackOrvelTarball } from '../../orvel-device/packages/feed/tarball';
import type {
  PackagePromotionResult,
  PackageResult,
  PackageSummary,
  PackageToAdd,
} from '../../sdk/contracts/system/packages-shape';
import { hashBytes } from '../../sdk/crypto/hashes';
import { GroupMemberRole } from '../../sdk/system/levels';
import { editFile, getPackage, shell, startAuthorHost, startFeed } from '../support/author-host';
import { eventually } from '../support/eventually';
import { startNpmRegistry } from '../support/npm-registry';
import { admitHost, type CliHost, connectHosts } from '../support/orvel-cli';
import { scratchFolder } from '../support/scratch';

const [registry, feed] = await Promise.all([startNpmRegistry(), startFeed()]);
const { environment: env } = registry;
/**
 * Ann alone gets the registry's environment. She is replaced by a restarted host in the second
 * test, so the hook below reads the variable at the end and stops the newer one.
 */
let [ann, ben] = await Promise.all([startAuthorHost({ env }), startAuthorHost()]);
after(async () => {
  await Promise.all([ann.program.stop(), ben.program.stop()]);
  registry.close();
  feed.close();
});

/**
 * Taken from Ann's first host and still used after her restart, which keeps the same home.
 */
const { orvel } = ann;
const folder = join(ann.program.home, 'orvel', 'packages', 'my-list');
const toolSource = join(folder, 'src/tools/add-item.ts');
const build = () => shell(ann, folder, 'npm run build');
/**
 * This changes package.json alone. The number reaches the bundles with the next build, and
 * publishing in between is refused.
 */
const setVersion = (version: string) =>
  editFile(join(folder, 'package.json'), /"version": ".*"/, `"version": "${version}"`);
/**
 * Filled in by the first test, as groupId is by a later one, so a single test cannot run without
 * those before it.
 */
let packageId = '';
let groupId = '';

/** The title with which the running build stores "milk". */
async function addMilk(host: CliHost, store = 'personal'): Promise<string | undefined> {
  // The result is searched as text, so its shape does not matter. The suffix tells which build has
  // answered: the tests go from "milk" to "milk!", "milk?" and "milk2".
  const stored = JSON.stringify(await host.orvel.tool('add-item', { title: 'milk' }, '-c', store));
  return /"title":"(.*?)"/.exec(stored)?.[1];
}

async function runningOn(host: CliHost, store?: string): Promise<string> {
  const { state } = await getPackage(host, packageId, store);
  // Gives for example "running 0.0.1 stable". A part that is missing shows up as "undefined", so a
  // comparison fails with a readable text.
  return `${state?.status} ${state?.running?.version} ${state?.running?.versionTag}`;
}

async function promoteNewest(tag: string): Promise<PackagePromotionResult | undefined> {
  const { versions } = await getPackage(ann, packageId);
  // Relies on the newest version being first in the list. Both calls leave out the store, so the
  // promotion starts from Ann's own package and not from the group's.
  const id = versions[0]?.packageVersionId ?? '';
  return (await orvel.json<PackagePromotionResult>('packages', 'promote', id, tag))[0];
}

test('a package is created without a git identity, and answers at once', async () => {
  const [created] = await orvel.json<PackageResult>('packages', 'create', 'My List');
  packageId = created?.packageId ?? '';
  assert.deepEqual(
    [created?.created, created?.warning, created?.package.localPath],
    [true, undefined, folder],
  );
  assert.match(created?.package.description ?? '', /^A list that everybody/);
  assert.equal(await addMilk(ann), 'milk');
  // Git prints a line for each changed or untracked file after the branch, so this exact text also
  // proves that the first commit left nothing out.
  assert.equal(
    await shell(ann, folder, 'git status --short --branch; git log --format=%s'),
    '## main\nInitial commit',
  );
  assert.match(await orvel.text('packages', 'list'), /My List +v0\.0\.1 dev +running/);
  assert.match(await orvel.text('tools', 'list', 'add-item'), /add-item \(My List\) +yes/);
  // Creating the same name again takes up the existing folder under the same id, instead of making
  // a second package.
  assert.match(
    await orvel.text('packages', 'create', 'My List'),
    new RegExp(`^Imported My List \\(${packageId}`),
  );
});

test('a reload runs the new build, and a broken one leaves the last one answering, also after a restart', async () => {
  editFile(toolSource, /\btitle, isDone/, "title: title + '!', isDone");
  await build();
  await orvel.text('packages', 'reload', packageId);
  assert.equal(await addMilk(ann), 'milk!');

  // The built bundle is broken here and not the source, so the next build removes the damage
  // without any undoing.
  const bundlePath = join(folder, 'dist/package.bundle.js');
  editFile(
    bundlePath,
    '"providerSource":"',
    `"providerSource":"throw new Error('Broken at the top');`,
  );
  // The second attempt finds the same broken file. It must fail again and not pass as a reload
  // without changes.
  for (const _attempt of ['first', 'unchanged']) {
    assert.match(await orvel.error('packages', 'reload', packageId), /Broken at the top/);
    assert.equal(await addMilk(ann), 'milk!');
  }
  assert.match(
    await orvel.text('packages', 'get', packageId),
    /State +failed.*Last error .*Broken at the top/s,
  );
  await ann.program.stop();
  // The folder still holds the broken bundle, so after the restart the last good build has to come
  // from what the host has stored.
  ann = await startAuthorHost({ env, user: ann.user, home: ann.program.home });
  assert.equal(await addMilk(ann), 'milk!');
});

test('a start hook that fails makes the reload fail, and its build stays', async () => {
  const declaration = join(folder, 'src/package.ts');
  const hook = "pkg.onStart(() => Promise.reject(new Error('No start')));";
  // The rejecting hook goes in front of the declaration, and the new suffix shows which build runs
  // afterwards.
  editFile(declaration, 'pkg.provides(', `${hook}pkg.provides(`);
  editFile(toolSource, "'!'", "'?'");
  await build();
  assert.match(await orvel.error('packages', 'reload', packageId), /No start/);
  assert.equal((await orvel.run('packages', 'import', folder)).exitCode, 1);
  // Unlike code that throws at the top, a failed start hook leaves the new build in place: the
  // answer is already "milk?", although both the reload and the import have reported failure.
  assert.equal(await addMilk(ann), 'milk?');
  editFile(declaration, hook, '');
  await build();
  await orvel.text('packages', 'reload', packageId);
  // The reloads so far have replaced one dev version and have not piled up further ones.
  assert.equal((await getPackage(ann, packageId)).versions.length, 1);
});

test('a dev version copied into a group runs nowhere, until its promotion reaches every member', async () => {
  // The parentheses are needed, because a statement that begins with a brace would be read as a
  // block.
  ({ groupId } = await orvel.tool<{ groupId: string }>('create-group', { name: 'Home' }));
  await admitHost(ann, groupId, ben, GroupMemberRole.Writer);
  await connectHosts(ben, ann);
  const { packages } = await orvel.tool<{ packages: PackageToAdd[] }>(
    'listPackagesToAdd',
    {},
    '-c',
    groupId,
  );
  assert.deepEqual(
    packages.map(({ sourceName, appNavs }) => [sourceName, appNavs[0]?.name]),
    [['Personal', 'My List']],
  );

  // Run is used here since the command succeeds and yet warns: both its exit code and its error
  // output are checked.
  const copy = await orvel.run(
    'packages',
    'install',
    packageId,
    '--from',
    'personal',
    '-c',
    groupId,
  );
  assert.equal(copy.exitCode, 0, copy.stderr);
  assert.match(copy.stderr, /^warning: .*orvel packages promote/);
  // Ben does receive the package, but with a dev version alone there is nothing that his device
  // may run in the group.
  await eventually(async () =>
    assert.match(
      (await getPackage(ben, packageId, groupId)).state?.reason ?? '',
      /Only a dev version/,
    ),
  );

  // The same version 0.0.1 is promoted twice, first to beta and then to stable, and the group has
  // to follow both steps.
  for (const tag of ['beta', 'stable']) {
    const promotion = await promoteNewest(tag);
    assert.deepEqual(
      [promotion?.signed, promotion?.groupRunsPromotedVersion, promotion?.warning],
      [true, true, undefined],
    );
    // Ann's own package has changed when the command returns. The group's state is waited for, as
    // it has to travel to Ben.
    assert.equal(await runningOn(ann), `running 0.0.1 ${tag}`);
    for (const member of [ann, ben]) {
      await eventually(async () =>
        assert.equal(await runningOn(member, groupId), `running 0.0.1 ${tag}`),
      );
    }
  }
  assert.equal(await addMilk(ben, groupId), 'milk?');
  assert.match(
    await ben.orvel.error('packages', 'uninstall', packageId, '-c', groupId),
    /Permission denied/,
  );
});

test('a changed build under a released number is refused', async () => {
  // The code changes while the number stays at 0.0.1, which is already released. The running build
  // must go on answering "milk?" and not "milk2".
  editFile(toolSource, "'?'", "'2'");
  await build();
  assert.match(
    await orvel.error('packages', 'reload', packageId),
    /v0\.0\.1 is already released as stable/,
  );
  assert.equal(await addMilk(ann), 'milk?');
});

test('a published release reaches those who follow its feed, and a tampered one does not', async () => {
  const publishing = [
    'tools',
    'run',
    'publish-package',
    JSON.stringify({ name: 'My List', outputDir: feed.folder }),
  ];
  setVersion('0.0.2');
  // Package.json now says 0.0.2, but the last build was made under 0.0.1, so publishing stops
  // until the two agree.
  assert.match(await orvel.error(...publishing), /The build is v0\.0\.1, not v0\.0\.2/);
  await build();
  assert.match(await orvel.text(...publishing), /Published \\"My List\\" v0\.0\.2 \(stable\)/);
  const tarballPath = join(feed.folder, 'v0.0.2-stable.orvel-pkg.tar.gz');
  const pointerPath = join(feed.folder, 'latest-stable.json');
  // Tar lists the files that it unpacks, and cmp prints nothing if the screens equal the built
  // ones. The output is therefore just the four names, and a difference would add to it.
  const listing = await shell(
    ann,
    scratchFolder(),
    `tar -xvzf ${tarballPath} && cmp uis.bundle.js ${folder}/dist/uis.bundle.js`,
  );
  assert.equal(listing, 'pv-payload.json\npackage.bundle.js\nroutes.bundle.js\nuis.bundle.js');

  // Ben has neither the folder nor the key.
  await ben.orvel.text('packages', 'install', packageId);
  // Ben's own copy now follows the feed. His copy in the group is left alone, which the last check
  // of this test relies on.
  await ben.program.call('editPackage', packageId, { updateUrl: feed.url, followVersionTags: '*' });
  const [tarball, pointer] = [readFileSync(tarballPath), readFileSync(pointerPath, 'utf8')];
  const contents = await unpackOrvelTarball(tarball);
  // Only the screens are exchanged. The payload inside still carries the hash of the original
  // ones.
  const forged = await packOrvelTarball({ ...contents, uiBundle: 'steal()' });
  writeFileSync(tarballPath, forged);
  // The pointer is made to fit the forged archive, so that its checksum holds and the refusal has
  // to come from the hash in the payload.
  writeFileSync(pointerPath, JSON.stringify({ ...JSON.parse(pointer), sha256: hashBytes(forged) }));
  await ben.program.call('checkFeeds');
  await eventually(() => assert.match(ben.program.output, /UI bundle hash does not match payload/));
  assert.equal((await getPackage(ben, packageId)).versions.length, 1);
  // Following "*" makes the host ask for the stable and the beta pointer, in this order. Requests
  // for archives are filtered out first.
  assert.deepEqual(feed.requestedPaths.filter((path) => path.endsWith('.json')).slice(-2), [
    '/latest-stable.json',
    '/latest-beta.json',
  ]);

  // With the original files back, the same version must be accepted: the refusal may not have
  // barred 0.0.2 for good.
  writeFileSync(tarballPath, tarball);
  writeFileSync(pointerPath, pointer);
  await ben.program.call('checkFeeds');
  // Checked without waiting, so checkFeeds must not return before the update has been installed
  // and started.
  assert.equal(await runningOn(ben), 'running 0.0.2 stable');
  assert.equal(await addMilk(ben), 'milk2');
  assert.equal(await addMilk(ben, groupId), 'milk?'); // a Writer updates no group
});

test('a reload tells what to do about a changed table', async () => {
  const tableSource = join(folder, 'src/tables/items.ts');
  const [field, fields] = [
    'isDone: z.boolean(),',
    'isDone: z.boolean(), note: z.string().optional(),',
  ];
  // Even an optional field counts as a change of the table while its versionNumber stays the same.
  editFile(tableSource, field, fields);
  await build();
  assert.match(
    await orvel.error('packages', 'reload', packageId),
    /Raise the table's versionNumber/,
  );
  // The source is put back and built again, because the later tests continue from the build of
  // 0.0.2.
  editFile(tableSource, fields, field);
  await build();
});

test('a build that was refused fails each reload, until it is changed', async () => {
  const [input, longerInput] = [
    'z.object({ title:',
    'z.object({ note: z.string().optional(), title:',
  ];
  // The added input alters what the tool accepts, and this contract version has already been
  // released. A new version would have to be declared.
  editFile(toolSource, input, longerInput);
  await build();
  // The second try reloads an unchanged build, which must not slip through because it was seen
  // before.
  for (const _try of ['first', 'second']) {
    assert.match(
      await orvel.error('packages', 'reload', packageId),
      /frozen .*add-item changed.* Declare a new version/,
    );
    // Ann has published 0.0.2 from her folder but has not managed to reload it, so her host still
    // runs 0.0.1.
    assert.match(await runningOn(ann), /0\.0\.1 stable/);
  }
  editFile(toolSource, longerInput, input);
  await build();
});

test('a new release spreads to the group by itself, and an Admin can take it back', async () => {
  await orvel.text('packages', 'reload', packageId);
  assert.equal(await runningOn(ann), 'running 0.0.2 dev');
  // One promotion in Ann's own store is enough: nothing is installed or activated in the group
  // before Ben gets "milk2".
  assert.equal((await promoteNewest('stable'))?.activated, true);
  await eventually(async () => assert.equal(await addMilk(ben, groupId), 'milk2'));

  // Waits until the group's own choice has reached Ben too, so that the rollback starts from a
  // settled state.
  await eventually(async () => {
    const { groupActivePackageVersionId, requested } = await getPackage(ben, packageId, groupId);
    assert.equal(groupActivePackageVersionId, requested?.packageVersionId);
  });
  const older = (await getPackage(ann, packageId, groupId)).versions.find(
    ({ version }) => version === '0.0.1',
  );
  // Naming a version together with --group pins the group to it. Ben as a Writer is refused; the
  // same command then succeeds for Ann.
  const rollback = [
    'packages',
    'activate',
    packageId,
    older?.packageVersionId ?? '',
    '--group',
    '-c',
    groupId,
  ];
  assert.match(await ben.orvel.error(...rollback), /only an Admin/);
  assert.match((await orvel.run(...rollback)).stderr, /is pinned to v0\.0\.1/);
  for (const member of [ann, ben]) {
    await eventually(async () =>
      assert.equal(await runningOn(member, groupId), 'running 0.0.1 stable'),
    );
  }
  const inGroup = [packageId, '-c', groupId];
  assert.match(await orvel.text('packages', 'get', ...inGroup), /Updates +none, pinned/);
  // Without a version id the same command lifts the pin, and the group returns to the newest
  // stable release, here 0.0.2.
  await orvel.text('packages', 'activate', '--group', ...inGroup);
  await eventually(async () => assert.equal(await runningOn(ben, groupId), 'running 0.0.2 stable'));
  assert.match(await orvel.text('packages', 'get', ...inGroup), /Updates +all \(stable\)/);
});

test('uninstalling stops the package for every member', async () => {
  await orvel.text('packages', 'uninstall', packageId, '-c', groupId);
  for (const member of [ann, ben]) {
    // The expected outcome is a failing command, so this waits until the tool can no longer be run
    // on that member's host.
    await eventually(() =>
      member.orvel.error('tools', 'run', 'add-item', '{"title":"milk"}', '-c', groupId),
    );
    assert.deepEqual(
      await member.orvel.json<PackageSummary>('packages', 'list', '-c', groupId),
      [],
    );
  }
  // The package still exists in Ann's personal store, and the refusal has to point her there.
  assert.match(
    await orvel.error('packages', 'reload', packageId, '-c', groupId),
    /not found here\. It is in Personal: leave out -c/,
  );
});

test('a clone is built and arrives disabled; what is no package leaves no row', async () => {
  const { groupId: store } = await orvel.tool<{ groupId: string }>('create-group', {
    name: 'Work',
  });
  // Three folders fail at different steps: one has no package.json, "plain" has an empty one, and
  // "unbuilt" has a real one but no bundles.
  const [empty, unbuilt] = [scratchFolder(), scratchFolder()];
  writeFileSync(join(unbuilt, 'package.json'), readFileSync(join(folder, 'package.json')));
  mkdirSync(join(empty, 'plain'));
  writeFileSync(join(empty, 'plain/package.json'), '{}');
  const marker = join(empty, 'marker');
  for (const [tool, input, refusal] of [
    ['importPackage', { path: empty }, /There is no package.json in/],
    ['importPackage', { path: join(empty, 'plain') }, /does not contain a valid Orvel package/],
    ['importPackage', { path: unbuilt }, /Required bundle not found/],
    ['clonePackage', { url: 'https://example.invalid/..' }, /does not end in a repository's name/],
    ['clonePackage', { url: `--upload-pack=touch ${marker}` }, /does not exist/],
  ] as const) {
    assert.match(
      await orvel.error('tools', 'run', tool, JSON.stringify(input), '-c', store),
      refusal,
    );
  }
  // Git could read the last address as an option and run its command, which would create this
  // file. Its absence shows that the text was not used that way.
  assert.equal(existsSync(marker), false);
  assert.deepEqual(await orvel.json('packages', 'list', '-c', store), []);

  // A clone carries committed files alone, and these tests commit none of their edits. That is why
  // the package at the end answers plain "milk" and not "milk2".
  const url = join(scratchFolder(), 'shared-list.git');
  await shell(ann, folder, `git clone --bare . ${url}`);
  const cloned = await orvel.tool<PackageResult>('clonePackage', { url }, '-c', store);
  assert.deepEqual([cloned.package.disabled, cloned.package.remoteRepo], [true, url]);
  // The clone stays disabled until this explicit install, after which its tool can be called.
  await orvel.text('packages', 'install', packageId, '-c', store);
  assert.equal(await addMilk(ann, store), 'milk');
});
