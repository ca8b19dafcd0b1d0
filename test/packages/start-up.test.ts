/*
 * Starts real hosts and checks which packages they hold once they are up. One test publishes the
 * core package to a local feed, hands the printed public key and the feed's address to a new app,
 * and follows the package from that first install into a group. The other imports a package
 * folder, stops the host, rebuilds the folder and starts a second host on the same home, which has
 * to take in the newer build.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { orvelCorePackageId } from '../../sdk/system/ids';
import { newid } from '../../sdk/util/ids';
import { startApp } from '../support/app';
import { authorEnvironment, getPackage, startAuthorHost, startFeed } from '../support/author-host';
import { eventually } from '../support/eventually';
import { OrvelCli } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { scratchFolder } from '../support/scratch';
import { artifactText } from '../support/stored-packages';

test('the core package comes from the signed feed at the first start, and a group gets a copy with its app', async (t) => {
  const feed = await startFeed();
  t.after(feed.close);
  const env = { ...process.env, ORVEL_CORE_KEY_FILE: join(scratchFolder(), 'key') };
  const script = ['scripts/run.mjs', 'scripts/release/publish-core.ts', feed.folder];
  const { stdout } = await promisify(execFile)(process.execPath, script, { env });
  const ORVEL_CORE_PUBLISH_PUBLIC_KEY = /PUBLIC_KEY=(\S+)/.exec(stdout)?.[1] ?? '';

  const { ORVEL_RESOURCES_DIR = '' } = await authorEnvironment();
  const settings = { ORVEL_CORE_PUBLISH_PUBLIC_KEY, ORVEL_PACKAGE_FEED_URL: feed.url };
  const app = await startApp({ env: { ...settings, ORVEL_RESOURCES_DIR } });
  t.after(() => app.stop());
  const orvel = new OrvelCli(app.host.home);
  await eventually(() => assert.match(app.host.output, /Installed orvel-core in/));
  assert.equal((await getPackage({ orvel }, orvelCorePackageId)).state?.status, 'running');

  // From here on the group's copy cannot be downloaded, so it has to come from what the host
  // already holds.
  feed.close();
  const { groupId } = await orvel.tool<{ groupId: string }>('create-group', { name: 'Home' });
  // The first call installs the copy, and the second finds it there and does nothing, so repeating
  // it does no harm.
  for (const installed of [true, false]) {
    assert.deepEqual(await orvel.tool('installDefaultPackages', {}, '-c', groupId), { installed });
  }
  assert.match(JSON.stringify(await orvel.tool('new-id', {}, '-c', groupId)), /"[0-9a-z]{25}"/);
  await app.reloadBy(() => app.page.evaluate(`userContext.currentlyActiveGroupId('${groupId}')`));
  await app.button('New Id').click();
  await app.button('Make one').click();
  await eventually(async () => assert.match(await app.field('Id').inputValue(), /^[0-9a-z]{25}$/));
});

test('a development host takes in the build that was made while it was down', async (t) => {
  const [folder, packageId] = [scratchFolder(), newid()];
  const build = (version: string) =>
    writeFiles(folder, {
      'package.json': JSON.stringify({ name: 'notes', version, orvel: { packageId } }),
      'README.md': `Notes ${version}`,
      'dist/package.bundle.js': artifactText({ packageId, version }),
    });
  const { user, orvel, program } = await startAuthorHost();
  build('1.0.0');
  // Stops the host even when the import fails. The next build is written after that, so no running
  // host can have noticed it.
  await orvel.text('packages', 'import', folder).finally(() => program.stop());
  assert.doesNotMatch(program.output, /orvel-core|Dev bundle sync/);

  build('1.0.1');
  // Takes over the user and the home, so it knows the imported package and its folder. The version
  // and the README text both have to move to 1.0.1, which shows that the whole build was taken in.
  const host = await startAuthorHost({
    user,
    home: program.home,
    env: { NODE_ENV: 'development' },
  });
  t.after(() => host.program.stop());
  await eventually(() => assert.match(host.program.output, /Dev bundle sync complete/));
  const { description, state } = await getPackage(host, packageId);
  assert.deepEqual([description, state?.running?.version], ['Notes 1.0.1', '1.0.1']);
});
