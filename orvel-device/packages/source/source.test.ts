/*
 * Runs the creation, import, build, install and linking of packages against real folders and real
 * git, with npm and gh replaced by small scripts or functions where a test needs a certain answer.
 * A typical test opens a person with a store, lets writeBuild lay out a built package, imports it,
 * and then reads the loader's state and the stored rows. In the group tests, saving a row into the
 * person's group plays its arrival from another member. The tests share one scratch home and some
 * leave folders in it, so the check that its packages folder is empty depends on running before
 * those.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { newKeys } from '../../../sdk/crypto/keys';
import { Files } from '../../../sdk/data/files/files-table';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { Packages } from '../../../sdk/data/packages/packages';
import { describeSigningKey } from '../../../sdk/data/packages/signing-key';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { getPersistentVar } from '../../../sdk/data/settings/persistent-vars-table';
import { setDefaultRequire } from '../../../sdk/package-loading/local-bundle';
import { isOwnBuild } from '../../../sdk/package-loading/users-choice';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { nextTurn } from '../../../sdk/util/timers';
import { linkRemoteRepo } from '../../../server/packages/link-remote-repo';
import { eventually } from '../../../test/support/eventually';
import { gate } from '../../../test/support/gate';
import { loadingIn, openLoadingPerson } from '../../../test/support/loading';
import { writeFiles } from '../../../test/support/package-folder';
import { packageRow } from '../../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson, withSecretsOf } from '../../../test/support/people';
import { enterScratchHome, scratchFolder } from '../../../test/support/scratch';
import {
  artifactText,
  storePackage,
  storeVersion,
  type TestBuild,
} from '../../../test/support/stored-packages';
import { buildPackageInstallerDeps } from '../installer-deps';
import { PackageManager } from '../package-manager';
import { clonePackage, createPackage, importExistingPackage } from './add-package';
import {
  installAndBuild,
  MISSING_GIT_MESSAGE,
  MISSING_NODE_MESSAGE,
  OFFLINE_MESSAGE,
  startRepository,
} from './dev-tools';
import { nameToFolderSlug } from './folder-names';
import { installAllPackageBundles } from './install-bundles';
import { makeFolder } from './make-folder';
import { packageSdkVersionWarning } from './sdk-warning';
import { ensureTemplateCache, toScriptLiteral } from './template';

const home = enterScratchHome();
/**
 * The path argument decides which executables an operation finds, so a test can hide git or put a
 * fake npm in front by passing its own.
 */
const depsWith = (path = process.env.PATH ?? '') =>
  buildPackageInstallerDeps({
    shellPath: async () => path,
    resolvePath: (given) => given.replace(/^~/, home),
    defaultTemplateRepo: 'none',
  });
const deps = depsWith();
const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, stdio: 'pipe' });

/**
 * Lays out a folder as it looks after a build, and can be called again on the same folder to play
 * a rebuild. The name needs cleaning before it can name a repository, and the README's second
 * paragraph is broken over two lines, which the import test expects back as "Two lines". Fields in
 * build override the id and version inside the bundle, though not those in package.json.
 */
function writeBuild(
  folder: string,
  packageId: string,
  version: string,
  build: TestBuild = {},
): void {
  writeFiles(folder, {
    'package.json': JSON.stringify({ name: '--My Notes 2!', version, orvel: { packageId } }),
    'README.md': '# Notes\n\nTwo\n lines\n\nMore',
    'dist/package.bundle.js': artifactText({ packageId, version, ...build }),
    'dist/routes.bundle.js': '',
  });
}

test('any name gives a usable folder name and a literal that the sandbox takes', () => {
  // Covers a camelCase boundary, path characters, letters and combining marks of other scripts,
  // names without any letter, which fall back to a 25-character id, and a 300-letter name, which
  // is cut to 50 letters plus a suffix.
  for (const [name, slug] of [
    ['My Package', /^my-package$/],
    ['../myList!', /^my-list$/],
    ['Список дел', /^список-дел$/],
    ['दिन', /^दिन$/],
    ['❤️', /^package-\w{25}$/],
    ['!!!', /^package-\w{25}$/],
    ['a'.repeat(300), /^a{50}-\w+$/],
  ] as const) {
    assert.match(nameToFolderSlug(name), slug);
  }
  for (const name of [
    'a "b"',
    `it's "x"`,
    'back\\"slash\\',
    '\u2028',
    'import("x")',
    '<!-- eval //',
  ]) {
    // Evaluating the literal must give back the exact name, while its source shows none of the
    // sequences tested below; for import("x") that means the brackets appear in it as escapes.
    assert.equal(runInNewContext(toScriptLiteral(name)), name);
    assert.doesNotMatch(toScriptLiteral(name), /import\(|<!--|\/\/|\u2028/);
  }
  // Two double quotes against no single one, so single quotes spare the escapes.
  assert.equal(toScriptLiteral('a "b"'), `'a "b"'`);
});

test('only a library that is newer than the application is warned of', () => {
  // Each entry outranks the ones before it: -10 beats -2 by value, a word beats a number, beta.1
  // extends beta, a release beats its pre-releases, and 1.10.0 beats 1.3.0 since 10 is above 3.
  const ascending = [
    '1.2.9',
    '1.3.0-2',
    '1.3.0-10',
    '1.3.0-beta',
    '1.3.0-beta.1',
    '1.3.0+build',
    '1.10.0',
  ];
  for (const [position, built] of ascending.entries()) {
    // For 1.3.0-beta at position 3 this must find exactly the three entries before it; an equal
    // version counts as not newer.
    const warned = ascending.filter((running) => packageSdkVersionWarning(built, running));
    assert.deepEqual(warned, ascending.slice(0, position));
  }
  // The leading zero makes this no valid semantic version, so it is not compared at all.
  assert.equal(packageSdkVersionWarning('02.0.0', '1.0.0'), undefined);
});

test('a missing git or npm is told before anything is written', async (t) => {
  const { store } = await openLoadingPerson(t);
  // An empty folder as the whole path hides both tools. Linking git into it afterwards leaves just
  // the other one missing, which shows that the two are told apart.
  const tools = scratchFolder();
  const create = () => createPackage(store, depsWith(tools), { name: 'List' });
  await assert.rejects(create(), { message: MISSING_GIT_MESSAGE });
  symlinkSync(execFileSync('which', ['git']).toString().trim(), join(tools, 'git'));
  await assert.rejects(create(), { message: MISSING_NODE_MESSAGE });
  // Both refusals must come before the folder is made.
  assert.equal(existsSync(join(home, 'orvel/packages/list')), false);
});

test('a package that could not be built leaves no folder in the way of the next try', async (t) => {
  const { store } = await openLoadingPerson(t);
  const [tools, template] = [scratchFolder(), scratchFolder()];
  writeFiles(template, { 'package.json': '{}' });
  await startRepository(deps, template);
  // The ping fails as without a name server, and an offline install as with an empty npm cache.
  // Other commands succeed, including install --prefer-offline, whose text does not contain
  // --offline, so going on after the failed ping would let the creation through.
  const script = `#!/bin/sh
    case "$*" in
      ping*) code=EAI_AGAIN ;;
      install*--offline*) code=ENOTCACHED ;;
      *) exit 0 ;;
    esac
    echo "npm error code $code" >&2
    exit 1`;
  writeFiles(tools, { npm: script });
  // The path lookup passes over a file without the execute bit and would go on to the real npm.
  chmodSync(join(tools, 'npm'), 0o755);
  // The fake npm comes first, while git is still found in the rest of the path.
  const offline = depsWith(`${tools}${delimiter}${process.env.PATH}`);
  const create = () => createPackage(store, offline, { name: 'Trips', templateRepo: template });
  const clone = () => clonePackage(store, offline, { remoteRepo: template });
  const packages = join(home, 'orvel/packages');
  const tries = [create, create, clone, clone]; // all at once, as two agents would
  await Promise.all(tries.map((add) => assert.rejects(add(), { message: OFFLINE_MESSAGE })));
  // Listing the whole directory also catches half-made folders under other names, not just the two
  // final ones.
  assert.deepEqual(readdirSync(packages), []);
});

test('an npm that is slow to start is not taken for a lost connection', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answer = gate();
  const done: string[] = [];
  // The ping gets its answer when the offline install starts, so the two must overlap; a caller
  // that waited for the ping first would hang here. The offline install then fails a turn later,
  // as it does when something is not in npm's cache.
  const exec = async (_npm: string, [command, source]: readonly string[] = []) => {
    if (command === 'ping') await answer.opened;
    if (source === '--offline') {
      answer.open();
      await nextTurn();
      throw new Error('npm error code ENOTCACHED');
    }
    done.push(`${command} ${source}`);
    return { stdout: '', stderr: '' };
  };
  const building = installAndBuild({ ...deps, shell: { ...deps.shell, exec } }, home);
  // Lets a minute go by on the mocked clock while the ping is unanswered, so a time limit counted
  // from the start would run out here.
  t.mock.timers.tick(60_000);
  await building;
  // The dropped first entry is the ping's. The failed offline install leaves none, as it throws
  // before it is recorded.
  assert.deepEqual(done.slice(1), ['install --prefer-offline', 'run build']);
});

test('what a killed host still writes gets into no later folder of that name', async (t) => {
  const parent = scratchFolder();
  const folder = join(parent, 'list');
  let writer: ChildProcess | undefined;
  let ended: Promise<unknown> | undefined;
  t.after(() => writer?.kill());
  const killed = makeFolder(deps, folder, async (unfinished) => {
    // The path reaches the script as $0. Since mkdir -p also makes missing parents, the loop
    // brings the unfinished folder back even after it has been removed, like a process that
    // outlives its host.
    writer = spawn('sh', [
      '-c',
      'while mkdir -p "$0/late/a"; do rm -r "$0/late"; done',
      unfinished,
    ]);
    // Listened for before the kill, so the event cannot be missed.
    ended = once(writer, 'close'); // with all that it has started
    await eventually(() => assert.ok(existsSync(unfinished)));
    throw new Error('Killed');
  });
  await assert.rejects(killed, /Killed/);
  const make = () =>
    makeFolder(deps, folder, async (unfinished) => writeFiles(unfinished, { whole: '' }));
  // The writer is still looping at this point, so this attempt has to work in a place that the
  // writer does not reach.
  await make();
  writer?.kill();
  // The listing below is final only once the writer and its children have ended.
  await ended;
  assert.deepEqual(readdirSync(folder), ['whole']);
  // A further round must also clear away anything the writer left beside the folder, so the parent
  // ends with just list.
  rmSync(folder, { recursive: true });
  await make();
  assert.deepEqual(readdirSync(parent), ['list']);
});

test('an app whose name gives the folder of another takes the next one, and not its source', async (t) => {
  const { store } = await openLoadingPerson(t);
  const [plus, sharp] = [newid(), newid()];
  // Both names reduce to the slug c, which is why the second app sits in c-2. Each package.json is
  // written a second time because writeBuild puts the same name into every folder.
  for (const [folder, packageId, name] of [
    ['c', plus, 'c++'],
    ['c-2', sharp, 'c#'],
  ] as const) {
    const location = join(home, 'orvel/packages', folder);
    writeBuild(location, packageId, '1.0.0');
    const json = { name, version: '1.0.0', orvel: { packageId } };
    writeFiles(location, { 'package.json': JSON.stringify(json) });
  }
  // Tells which id a creation by name came out with; a folder that already belongs to that name
  // must give its own id instead of a new one.
  const create = async (name: string) => (await createPackage(store, deps, { name })).packageId;
  assert.equal(await create('C#'), sharp); // no store knows either of them yet
  assert.equal(await create('C++'), plus);
  assert.equal(await create('C#'), sharp);

  const row = await Packages(store).get(plus);
  assert.equal(row?.name, 'C++');
  // The row is renamed and then deleted, while the folder c still says c++ in its package.json. C#
  // must not slip into that folder, and C must still lead to it.
  await Packages(store).signAndSave({ ...row, name: 'C' });
  await Packages(store).delete(plus);
  assert.equal(await create('C#'), sharp);
  assert.equal(await create('C'), plus);
});

test("the template's cache follows a new release at a new place, and serves on when that is gone", async () => {
  let bundle = '';
  for (const text of ['first', 'second']) {
    const source = scratchFolder();
    writeFiles(source, { 'README.md': text });
    await startRepository(deps, source);
    bundle = join(source, 'template.bundle');
    // HEAD goes into the bundle along with main, since a clone checks out the branch that HEAD
    // names.
    git(source, 'bundle', 'create', bundle, 'HEAD', 'main');
    // On the second pass the cache exists already and the bundle lies elsewhere with an unrelated
    // history, so origin has to be pointed at it and the pull has to rebase.
    const { cachePath, warning } = await ensureTemplateCache(deps, bundle);
    assert.deepEqual(
      [warning, readFileSync(join(cachePath, 'README.md'), 'utf8')],
      [undefined, text],
    );
  }
  rmSync(bundle);
  // A missing file is not a network failure, so the warning is the one about local changes,
  // followed by the first line of git's own error.
  assert.match((await ensureTemplateCache(deps, bundle)).warning ?? '', /usual cause\. fatal: /);
  // Nothing is expected to listen on this port, and a refused connection has to count as being
  // offline.
  assert.equal((await ensureTemplateCache(deps, 'http://127.0.0.1:1/x')).refreshFailure, 'offline');
});

test("an import stores no login, and reloading all takes only a package's own folder", async (t) => {
  const { store, stateOf } = await openLoadingPerson(t);
  const [location, packageId] = [join(home, 'orvel/packages/notes'), newid()];
  writeBuild(location, packageId, '1.0.0');
  await startRepository(deps, location);
  // The password and the path both contain an @. Cutting at the first one would leave the end of
  // the password in the stored address, and cutting at the last would lose the host.
  git(location, 'remote', 'add', 'origin', 'https://ann:p@ss@example.invalid/a@b/notes.git');
  const { packageVersion } = await importExistingPackage(store, deps, { location });
  const row = await Packages(store).get(packageId);
  assert.deepEqual(
    [row?.remoteRepo, row?.description, packageVersion.routesBundleFileId],
    ['https://example.invalid/a@b/notes.git', 'Two lines', undefined],
  );

  // A rename by the user must outlive the next import, though package.json still has the old name.
  await Packages(store).signAndSave({ ...row!, name: 'Our notes' });
  await importExistingPackage(store, deps, { location });
  assert.equal((await Packages(store).get(packageId))?.name, 'Our notes');

  // This other package's name leads to the folder notes as well, but the package.json there
  // carries a different id, so the reload must report one outcome and not two.
  await storePackage(store, {}, { name: 'Notes' });
  writeBuild(location, packageId, '1.0.1');
  const outcomes = await installAllPackageBundles(store, deps);
  assert.deepEqual(
    outcomes.map((outcome) => [outcome.packageId, outcome.ok]),
    [[packageId, true]],
  );
  assert.equal(stateOf({ packageId }), 'running 1.0.1');
});

test('a build that is refused takes the place of none, also when the host starts again', async (t) => {
  setDefaultRequire(createRequire(import.meta.url));
  const { person, store, runtime, stateOf } = await openLoadingPerson(t);
  const [location, packageId] = [scratchFolder(), newid()];
  // Throws an error with the message Broken at a loading step whose text names 1.1.0, so steps of
  // 1.0.0 still pass.
  const refuse = (step: string) => assert.doesNotMatch(step, /1\.1\.0/, 'Broken');
  writeBuild(location, packageId, '1.0.0');
  await importExistingPackage(store, deps, { location });
  // Taken while 1.0.0 is the stored build, to prove later that a refused build has changed no
  // version row.
  const stored = await PackageVersions(store).list({ packageId });

  writeBuild(location, packageId, '1.1.0');
  runtime().onStep = refuse;
  // The second pass finds the same files on disk. An unchanged build must be tried and refused
  // again, not taken as already installed.
  for (const _attempt of ['first', 'unchanged']) {
    const [outcome] = await installAllPackageBundles(store, deps);
    assert.equal(outcome?.error, 'Broken');
    assert.equal(stateOf({ packageId }), 'failed 1.0.0: Broken');
    assert.deepEqual(await PackageVersions(store).list({ packageId }), stored);
  }
  await person.close();

  // The same person comes back with a loader of its own, while the 1.1.0 build is still on disk.
  const again = await openLoadingPerson(t, {}, person);
  again.runtime().onStep = refuse;
  // Not awaited yet, so that loading at the start and the window's reload overlap; neither may let
  // the refused build in.
  const starting = again.loader.loadAllPackages();
  const [outcome] = await installAllPackageBundles(again.store, deps); // as the window does when it opens
  await starting;
  assert.equal(outcome?.error, 'Broken');
  assert.equal(again.stateOf({ packageId }), 'failed 1.0.0: Broken');

  // With the refusal lifted the same files go through, so a failure leaves no lasting mark on a
  // build.
  again.runtime().onStep = undefined;
  await installAllPackageBundles(again.store, deps);
  assert.equal(again.stateOf({ packageId }), 'running 1.1.0');
});

test("whoever works on a group's package decides nothing about it, which others may have done meanwhile", async (t) => {
  const { person } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  t.after(founder.close);
  const { publicKey: publishPublicKey } = newKeys();
  // Both roles run through this, because even an Admin's import must leave the founder's row as it
  // is.
  for (const role of [GroupMemberRole.Writer, GroupMemberRole.Admin]) {
    const original = await foundGroup(founder);
    const group = await joinGroup(original, person, role);
    const details = { publishPublicKey, description: 'Two lines' };
    const { packageId, row, version } = await storePackage(original, {}, details);
    // The rows are saved as the founder signed them, so that the signature can be compared at the
    // end.
    await Packages(group).save(row);
    await PackageVersions(group).save(version);
    const location = scratchFolder();
    writeBuild(location, packageId, '2.0.0');
    await importExistingPackage(group, deps, { location });
    assert.equal(loadingIn(group).stateOf(row), 'running 2.0.0');
    // An equal signature shows that the import has not signed the row anew with the person's key.
    assert.equal((await Packages(group).get(packageId))?.signature, row.signature);
  }
});

test('a Writer runs their build of an app that another Writer has added, and no Admin has seen', async (t) => {
  const { person } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  const colleague = await openPerson('Colleague');
  t.after(founder.close);
  t.after(colleague.close);
  const original = await foundGroup(founder);
  const theirs = await joinGroup(original, colleague, GroupMemberRole.Writer);
  const group = await joinGroup(original, person, GroupMemberRole.Writer);
  const added = packageRow({ packageId: newid(), publishPublicKey: newKeys().publicKey });
  // Brings the memberships that the colleague knows into the person's copy of the group, so that
  // the signature made below can be matched to a Writer.
  for (const member of await GroupMembers(theirs).list()) await GroupMembers(group).save(member);
  // Signed in the colleague's view of the group and then saved unchanged in the person's, so
  // neither the signature nor the key comes from the person.
  const row = await Packages(theirs).signAndSave(added);
  await Packages(group).save(row);
  const location = scratchFolder();
  writeBuild(location, row.packageId, '2.0.0');
  await importExistingPackage(group, deps, { location });
  assert.equal(loadingIn(group).stateOf(row), 'running 2.0.0');
  assert.equal((await Packages(group).get(row.packageId))?.publishPublicKey, row.publishPublicKey);
});

test("the user's build is their own also where it replaces a draft that they have signed for another", async (t) => {
  const { person } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  t.after(founder.close);
  const original = await foundGroup(founder);
  const group = await joinGroup(original, person, GroupMemberRole.Writer);
  const { packageId, row, version } = await storePackage(original, { versionTag: 'dev' });
  await Packages(group).save(row);
  // Puts the person's signature on a draft with the founder's code. Signing alone must not make it
  // their own build, which is why the first answer is false.
  await PackageVersions(group).signAndSave(version);
  // Reads the row afresh by the id of the first draft, so the later true also shows that the
  // import has reused that row instead of adding one.
  const isOwn = async () => {
    const draft = await PackageVersions(group).get(version.packageVersionId);
    return isOwnBuild(draft!, person.userContext);
  };
  assert.equal(await isOwn(), false);
  const location = scratchFolder();
  writeBuild(location, packageId, '2.0.0');
  await importExistingPackage(group, deps, { location });
  assert.equal(await isOwn(), true);
});

test("an author who goes to the group's release or to a colleague's draft stays there when the window opens", async (t) => {
  const { person } = await openLoadingPerson(t);
  const colleague = await openPerson('Colleague');
  t.after(colleague.close);
  const original = await foundGroup(colleague);
  const group = await joinGroup(original, person, GroupMemberRole.Admin);
  const { packageId, row, version } = await storePackage(original);
  await Packages(group).save(row);
  await PackageVersions(group).save(version);
  const beta = await storeVersion(original, packageId, { version: '1.1.0', versionTag: 'beta' });
  await PackageVersions(group).save(beta);
  // The rows do not contain the code: the bundles of the release and the beta must be among the
  // person's own files too.
  for (const file of await Files(original).list()) await Files(group).saveFileRecord(file);
  const location = scratchFolder();
  writeBuild(location, packageId, '2.0.0');
  const { packageVersion } = await importExistingPackage(group, deps, { location });
  // The id of the person's own dev version, under which replaceDraft later puts a colleague's
  // build.
  const { packageVersionId } = packageVersion;
  const theirs = await storeVersion(original, packageId, { version: '3.0.0', versionTag: 'dev' });
  const broken = await storeVersion(original, packageId, { versionTag: 'dev', bundle: 'broken' });
  for (const { packageBundleFileId } of [theirs, broken]) {
    await Files(group).saveFileRecord((await Files(original).get(packageBundleFileId))!);
  }
  const { stateOf } = loadingIn(group);
  // Reloads the builds on disk as an opening window does, after which the running version shows
  // whether the person's choice was kept.
  const openWindow = async () => {
    await installAllPackageBundles(group, deps);
    return stateOf(row);
  };
  // Signs a colleague's build under the id of the person's dev version and saves it in the
  // person's group, so the draft they worked on now holds foreign code.
  const replaceDraft = async (build = theirs) => {
    const draft = await PackageVersions(original).signAndSave({ ...build, packageVersionId });
    return PackageVersions(group).save(draft);
  };

  const manager = new PackageManager(group);
  // The folder still holds the person's 2.0.0 and the draft now holds 3.0.0, yet the choice of the
  // release must win over both.
  await replaceDraft();
  await manager.activate({ packageId });
  assert.equal(await openWindow(), 'running 1.0.0');
  await manager.activate({ packageId, packageVersionId: beta.packageVersionId });
  assert.equal(await openWindow(), 'running 1.1.0');
  // A build that is new on disk takes over, even from the beta that was chosen before.
  writeBuild(location, packageId, '2.1.0');
  assert.equal(await openWindow(), 'running 2.1.0');

  // A draft that cannot be loaded must not unseat what runs: the activation rejects, 2.1.0 keeps
  // running, and the next opening leaves it so.
  await replaceDraft(broken);
  await assert.rejects(
    manager.activate({ packageId, packageVersionId }),
    /not an isolated package/,
  );
  assert.equal(stateOf(row), 'running 2.1.0');
  assert.equal(await openWindow(), 'running 2.1.0');

  // Goes to the release, to the person's own build and to the release again, so that the passing
  // choice of the dev version must not count when the draft changes hands.
  await manager.activate({ packageId });
  await manager.activate({ packageId, packageVersionId }); // their own build once more
  await manager.activate({ packageId });
  await replaceDraft();
  assert.equal(await openWindow(), 'running 1.0.0');

  // Here the colleague's draft is chosen on purpose. It must keep running, and its row must stay
  // as the colleague signed it instead of being overwritten with 2.1.0 from the folder.
  const draft = await replaceDraft();
  await manager.activate({ packageId, packageVersionId });
  assert.equal(await openWindow(), 'running 3.0.0');
  assert.deepEqual(await PackageVersions(group).get(packageVersionId), draft);
  await manager.activate({ packageId });
  assert.equal(await openWindow(), 'running 1.0.0');
});

test("an author's device runs no draft of another member's while its own build is missing or broken", async (t) => {
  setDefaultRequire(createRequire(import.meta.url));
  const { person } = await openLoadingPerson(t);
  const founder = await openPerson('Founder');
  t.after(founder.close);
  const original = await foundGroup(founder);
  const group = await joinGroup(original, person, GroupMemberRole.Writer);
  const { packageId, row } = await storePackage(original);
  await Packages(group).save(row);
  const location = scratchFolder();
  writeBuild(location, packageId, '2.0.0');
  const { packageVersion } = await importExistingPackage(group, deps, { location });
  const theirs = await storeVersion(original, packageId, { version: '3.0.0', versionTag: 'dev' });
  const { packageVersionId } = packageVersion;
  const draft = await PackageVersions(original).signAndSave({ ...theirs, packageVersionId });
  await PackageVersions(group).save(draft);
  // The draft's code is stored as well, so a missing file is not what holds it back; the person
  // has not activated it.
  const code = await Files(original).get(theirs.packageBundleFileId);
  await Files(group).saveFileRecord(code!);

  const { loader, stateOf } = loadingIn(group);
  // In both rounds a fallback to the colleague's draft would show as running 3.0.0, where the
  // state has to be failed.
  for (const [bundle, state] of [
    ['', /^failed: Activate this dev version/],
    ['broken', /^failed: .*is not an isolated package artifact/],
  ] as const) {
    writeFiles(location, { 'dist/package.bundle.js': bundle });
    // Unloaded first, so that loading starts anew from the changed file instead of meeting the
    // package that already runs.
    await loader.unloadPackage(packageId);
    await loader.loadAllPackages();
    assert.match(stateOf(row), state);
  }
});

test('a package that is imported releases under no key that only strangers have given its id', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const eve = await openPerson('Eve');
  t.after(eve.close);
  const [location, packageId] = [scratchFolder(), newid()];
  writeBuild(location, packageId, '1.0.0');
  const evesGroup = await foundGroup(eve);
  const own = await foundGroup(person);
  const [evesKey, ownKey] = [newKeys().publicKey, newKeys().publicKey];
  // Eve uses the same package id in her group with a key of her own, and the person holds her row
  // merely as a Reader.
  const { row } = await storePackage(evesGroup, { packageId }, { publishPublicKey: evesKey });
  await Packages(await joinGroup(evesGroup, person, GroupMemberRole.Reader)).save(row);
  const importedKey = async () => {
    await importExistingPackage(own, deps, { location });
    return (await Packages(own).get(packageId))?.publishPublicKey;
  };
  assert.equal(await importedKey(), '');
  // Now the person's own store knows the id too, with a key that is theirs, and the same import
  // has to take that key up.
  await storePackage(store, { packageId }, { publishPublicKey: ownKey });
  assert.equal(await importedKey(), ownKey);
});

test("linking pushes to the user's own account when the organisation refuses, and only from the package's folder", async (t) => {
  const { store } = await openLoadingPerson(t);
  const [location, hosting, packageId] = [scratchFolder(), scratchFolder(), newid()];
  writeBuild(location, packageId, '1.0.0');
  await startRepository(deps, location);
  await importExistingPackage(store, deps, { location });
  // Plays gh by its third argument: with none it succeeds at once, a name with a slash is refused
  // and leaves a file as evidence, and a bare name makes a local repository and adds it as origin.
  // That last step acts on the folder gh is started in, so starting it elsewhere would link the
  // wrong repository.
  const gh = `#!/bin/sh
    case "$3" in '') exit 0;; */*) touch ${hosting}/refused; exit 1;; esac
    git init --bare ${hosting}/$3 && git remote add origin ${hosting}/$3`;
  writeFiles(hosting, { gh });
  execFileSync('chmod', ['+x', join(hosting, 'gh')]);
  process.env.ORVEL_PACKAGE_REPO_ORGANIZATION = 'makers';
  const link = (id: string) =>
    linkRemoteRepo(store, id, depsWith(`${hosting}:${process.env.PATH}`));

  // A package without a source folder is refused, and so is one with an uncommitted file; the same
  // link goes through once that file is gone.
  await assert.rejects(link((await storePackage(store)).packageId), /has no source folder/);
  writeFiles(location, { untracked: '' });
  await assert.rejects(link(packageId), /^Error: Error linking remote repo: Error: Changes exist/);
  rmSync(join(location, 'untracked'));
  await link(packageId);
  // The slug of --My Notes 2!, without the leading dashes that a command could read as an option.
  const remote = join(hosting, 'my-notes-2');
  assert.equal((await Packages(store).get(packageId))?.remoteRepo, remote);
  assert.ok(existsSync(join(hosting, 'refused')));
  // Equal commits prove that main was pushed, not merely that a remote was set.
  assert.deepEqual(git(remote, 'rev-parse', 'main'), git(location, 'rev-parse', 'main'));
});

test("an author who has lost every device gets a package's key back with its source, and nobody else does", async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const location = scratchFolder();
  const seed = new Uint8Array(32).fill(1);
  // The pair is derived from the seed, so whoever holds the seed can make the lost key again.
  const { publicKey: publishPublicKey } = newKeys(seed);
  // The first seed makes a key that does not match the one on the row, so none may be stored. The
  // second makes the matching key, which must turn up among the persistent settings.
  for (const [ownSeed, expected] of [
    [new Uint8Array(32).fill(2), undefined],
    [seed, publishPublicKey],
  ] as const) {
    const { packageId } = await storePackage(store, {}, { publishPublicKey }); // as a group brings it
    writeBuild(location, packageId, '2.0.0');
    const getKeySeed = async () => ownSeed;
    const options = { location, personalContext: store, getKeySeed };
    await withSecretsOf(person, () => importExistingPackage(store, deps, options));
    const key = await getPersistentVar(`packageSigningKey_${packageId}`, store);
    assert.equal(key && describeSigningKey(key)?.publicKey, expected);
    // A seed that does not match must not replace the key on the row either.
    assert.equal((await Packages(store).get(packageId))?.publishPublicKey, publishPublicKey);
  }
});
