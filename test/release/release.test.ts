/*
 * Builds the application once, packs it as two signed releases, and runs the first one from a
 * scratch folder with a home folder of its own. The folder that receives the releases is also
 * served over HTTP as the update feed, so making 0.1.1 is what publishes it. Small shell scripts
 * take the place of the system's install commands and leave files behind, which later attempts and
 * the last assertions read. The steps therefore depend on their order: a tampered download first,
 * then three attempts to install, of which only the last one changes the version.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildApplication } from '../../scripts/build-application.mjs';
import { makeRelease } from '../../scripts/release/make-release';
import type { AppUpdateStatus } from '../../sdk/contracts/system/app-updates';
import { hostEnvironment, NO_DISPLAY } from '../support/application';
import { openCommandLine, readCliAuth } from '../support/command-line';
import { eventually } from '../support/eventually';
import { startKeyring } from '../support/keyring';
import { OrvelCli } from '../support/orvel-cli';
import { newUser } from '../support/peers';
import { Program } from '../support/program';
import { homeEnvironment, scratchFolder } from '../support/scratch';
import { serveFolder } from '../support/static-folder';

test('a release runs without the checkout, refuses a tampered update, and comes back updated with its data', async (t) => {
  const [distFolder, outFolder, root] = [scratchFolder(), scratchFolder(), scratchFolder()];
  const [home, tools] = [scratchFolder(), scratchFolder()];
  const { url } = await serveFolder(outFolder);
  const { privateKey } = generateKeyPairSync('ed25519');
  await buildApplication(distFolder);
  const options = {
    distFolder,
    outFolder,
    maintainer: 'Test <test@localhost>',
    compression: 'none',
  } as const;
  // Both releases come from the same build and the same key, and differ only in their version. The
  // feed address is fixed at this point, while the release is made.
  const release = (version: string) =>
    makeRelease({ ...options, version, settings: { ORVEL_UPDATE_FEED_URL: url } }, privateKey);
  execFileSync('dpkg-deb', ['--extract', await release('0.1.0'), root]);

  // In place of the password prompt and the package manager. The first time the user refuses, and
  // the second time another program swaps the download while the password is being typed.
  const [asked, hostPid] = [join(tools, 'asked'), join(tools, 'pid')];
  const [settled, installs] = [join(tools, 'settled'), join(tools, 'installs')];
  // Each pkexec call adds a line to `asked`, so `wc -l` gives the number of the attempt: 1
  // refuses, 2 swaps the file and goes on, 3 just runs the command. The loop finds the last two
  // arguments: for `a b c` it ends with package=b and digest=c. The apt-get script unpacks only if
  // `dpkg --configure -a` has run before it.
  const programs = {
    pkexec: `
      echo $PPID > ${hostPid}
      echo >> ${asked}
      case $(wc -l < ${asked}) in
        1) echo Request dismissed >&2; exit 126;;
        2) for last; do package=$digest digest=$last; done; echo swapped > "$package";;
      esac
      exec "$@"`,
    // An earlier install has been cut off.
    dpkg: `[ "$*" = '--configure -a' ] && touch ${settled}`,
    'apt-get': `echo >> ${installs}; [ -e ${settled} ] && dpkg-deb --extract "$3" ${root}`,
  };
  for (const [name, script] of Object.entries(programs))
    writeFileSync(join(tools, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  // Each pkexec call overwrites this file with the id of its parent process. A restarted host is
  // not the child spawned below, so this id is the handle for ending it. Without any call there is
  // no file and nothing to kill.
  t.after(
    () => existsSync(hostPid) && process.kill(Number(readFileSync(hostPid, 'utf8')), 'SIGKILL'),
  );

  // The tools folder comes first in PATH, so its scripts win over the system's programs. The feed
  // address given here must lose to the one fixed in the release, or 0.1.1 would not be found.
  const env = {
    PATH: `${tools}:/usr/bin:/bin`,
    ORVEL_UPDATE_FEED_URL: 'http://127.0.0.1:9/not-the-fixed-one',
    ...homeEnvironment(home),
    ...NO_DISPLAY,
    ...(await startKeyring()),
    ...(await hostEnvironment()),
  };
  const installed = join(root, 'opt/orvel');
  const child = spawn(join(installed, 'bin/node'), [join(installed, 'server/main.js')], {
    env,
    cwd: home,
  });
  const first = new Program(child, home);
  t.after(() => first.stop('SIGKILL'));
  const { userId, keys } = newUser();
  await (await openCommandLine(home)).identity.signIn({ userId, secretKey: keys.secretKey });
  const orvel = new OrvelCli(home);
  // Compares only the expected keys: both sides hold the union of keys, and a key that is not
  // expected is compared with itself. For { state: 'error' } against a state of 'up-to-date', the
  // left side keeps 'up-to-date' and the right side gets 'error', so it fails and is tried again.
  // An expected `undefined` also fits a status that lacks the key.
  const reaches = (expected: Partial<AppUpdateStatus>) =>
    eventually(async () => {
      const [status] = await orvel.json<AppUpdateStatus>('app', 'status');
      assert.ok(status);
      assert.deepEqual({ ...expected, ...status }, { ...status, ...expected });
    });
  await reaches({
    currentVersion: '0.1.0',
    supported: true,
    state: 'up-to-date',
    installNeedsElevation: true,
  });
  await orvel.tool('create-group', { name: 'Kept' });

  const update = await release('0.1.1');
  cpSync(update, `${update}.good`);
  // With 'r+' the file is overwritten from its start and not shortened, so only the first eight
  // bytes change and its size stays the same.
  writeFileSync(update, 'tampered', { flag: 'r+' });
  await orvel.tool('checkForUpdates');
  await reaches({
    state: 'error',
    error: `${update.split('/').at(-1)} is not the file that was signed`,
  });
  rmSync(update);
  cpSync(`${update}.good`, update);

  await orvel.tool('installUpdateAndRestart');
  // The spawned process ends here, so each later status comes from a host that the test did not
  // start itself.
  assert.equal(await first.exited, 0);
  const ready = {
    currentVersion: '0.1.0',
    state: 'downloaded',
    downloadedVersion: '0.1.1',
  } as const;
  await reaches({ ...ready, error: 'The last install failed: Request dismissed' });
  const { token } = readCliAuth(home);
  await orvel.tool('installUpdateAndRestart');
  await eventually(() => assert.notEqual(readCliAuth(home).token, token)); // until then, the first host may answer
  await reaches({ ...ready, error: undefined });
  await orvel.tool('installUpdateAndRestart');
  await reaches({ currentVersion: '0.1.1', state: 'up-to-date' });
  assert.match(await orvel.text('groups', 'list'), /Kept/);
  // Each apt-get call appends one newline, so a single one means that one attempt of three got
  // that far.
  assert.equal(readFileSync(installs, 'utf8'), '\n'); // the swapped file got no further than the digest

  const licences = readFileSync(join(root, 'usr/share/doc/orvel/copyright'), 'utf8');
  // The space and digit after the name keep a package such as react-dom from matching in its
  // place.
  assert.match(licences, /^react \d.*: MIT\n\nMIT License\n/m);

  const userData = join(home, '.config', 'Orvel');
  assert.deepEqual(readdirSync(join(userData, 'updates')), []);
  // The user's own menu entry outlives the package, and must not be offered then.
  const menuEntry = readFileSync(join(home, '.local/share/applications/orvel.desktop'), 'utf8');
  // Desktop menus leave out an entry whose TryExec program does not exist. The newlines around it
  // make sure that the whole line is compared.
  assert.ok(menuEntry.includes(`\nTryExec=${join(installed, 'bin/node')}\n`), menuEntry);
});
