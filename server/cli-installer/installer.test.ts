import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { FakeWindow, installFakeDesktop } from '../../test/support/fake-desktop';
import { MemoryKeychain } from '../../test/support/keyring';
import { homeEnvironment, scratchFolder } from '../../test/support/scratch';
import { CredentialStore } from '../credentials/credential-store';
import { setupAppMenu } from '../menu/app-menu';
import { installCliCommand, isCliInstalled, uninstallCliCommand } from './installer';
import { CLI_FILENAME, CLI_README_MD } from './readme';
import { gitRemoteHelperScript, orvelWrapperScript } from './wrappers';

const PATH_BLOCK = '\n# Added by Orvel app for CLI\nexport PATH="$HOME/.local/bin:$PATH"\n';

function setUp(
  t: TestContext,
  { platform = 'linux' as NodeJS.Platform, shell = '/bin/bash' } = {},
) {
  t.mock.method(console, 'log', () => {});
  const home = join(scratchFolder(), "O'Brien $HOME");
  mkdirSync(home);
  Object.assign(process.env, homeEnvironment(home), { SHELL: shell, PATH: '/usr/bin:/bin' });
  const desktop = installFakeDesktop(platform);
  desktop.app.paths.resources = scratchFolder();
  const source = join(desktop.app.paths.resources, 'cli', CLI_FILENAME);
  mkdirSync(join(source, '..'));
  writeFileSync(source, 'console.log(JSON.stringify(process.argv.slice(2)))');
  const inHome = (path: string) => join(home, path);
  return { desktop, source, inHome, read: (path: string) => readFileSync(inHome(path), 'utf8') };
}

test('the wrappers run the script from any home folder, and replace a link without following it', async (t) => {
  const { inHome, read } = setUp(t);
  mkdirSync(inHome('.local/bin'), { recursive: true });
  writeFileSync(inHome('precious'), 'mine');
  symlinkSync(inHome('precious'), inHome('.local/bin/orvel'));
  assert.equal((await installCliCommand()).success, true);
  const run = (name: string) => JSON.parse(String(execFileSync(inHome(name), ['a b', '*'])));
  assert.deepEqual(run('.local/bin/orvel'), ['a b', '*']);
  assert.deepEqual(run('.local/bin/git-remote-orvel'), ['git-remote-helper', 'a b', '*']);
  assert.equal(read('precious'), 'mine');

  assert.match(uninstallCliCommand().message, /uninstalled successfully/);
  assert.deepEqual(
    [isCliInstalled(), existsSync(inHome('.local/bin/git-remote-orvel'))],
    [false, false],
  );
  assert.match(uninstallCliCommand().message, /was not installed/);
});

test('on Windows the paths are quoted for its two shells', () => {
  const paths = ['C:\\100%\\node.exe', "C:\\O'B\\cli.cjs", 'win32'] as const;
  assert.ok(
    orvelWrapperScript(...paths).endsWith(`=1\r\n"C:\\100%%\\node.exe" "C:\\O'B\\cli.cjs" %*\r\n`),
  );
  assert.ok(gitRemoteHelperScript(...paths).includes(` 'C:/100%/node.exe' 'C:/O'\\''B/cli.cjs' `));
});

test('what the user has edited stays, and the rest follows the application', async (t) => {
  const { source, inHome, read } = setUp(t);
  await installCliCommand();
  writeFileSync(source, 'newer');
  const config = () => JSON.parse(read('orvel/cli-config.json'));
  const written = config();
  const edited = { ...written, appPath: '/before/the/move', mine: 1 };
  writeFileSync(inHome('orvel/cli-config.json'), JSON.stringify(edited));
  for (const [text, expected] of [
    ['# updates enabled \r\nold', CLI_README_MD],
    ['# my notes\n# updates enabled', '# my notes\n# updates enabled'],
    ['', ''],
  ] as const) {
    writeFileSync(inHome('orvel/cli/README.md'), text);
    await installCliCommand();
    assert.equal(read('orvel/cli/README.md'), expected);
  }
  rmSync(source);
  assert.equal((await installCliCommand()).success, true);
  assert.deepEqual(
    [read(`orvel/cli/${CLI_FILENAME}`), config()],
    ['newer', { ...written, mine: 1 }],
  );
});

test("the shell's profile gets the PATH lines once", async (t) => {
  for (const [platform, shell, profile] of [
    ['linux', '/bin/zsh', '.zshrc'],
    ['linux', '/bin/bash', '.bashrc'],
    ['darwin', '/bin/bash', '.bash_profile'],
    ['darwin', '', '.zshrc'],
  ] as const) {
    const { read } = setUp(t, { platform, shell });
    await installCliCommand();
    assert.ok((await installCliCommand()).message.endsWith(`• Run: source ~/${profile}`));
    assert.equal(read(profile), PATH_BLOCK);
  }
});

test('no profile is written when the folder is on the PATH, and an unwritable one is passed over', async (t) => {
  const { inHome, read } = setUp(t, { shell: '' });
  process.env.PATH = `/bin:${inHome('.local')}//bin/`;
  assert.match((await installCliCommand()).message, /from any terminal/);
  assert.equal(existsSync(inHome('.bashrc')), false);

  process.env.PATH = '/bin';
  mkdirSync(inHome('.bashrc'));
  writeFileSync(inHome('.profile'), '# has .local/bin');
  assert.match((await installCliCommand()).message, /source ~\/\.profile$/);
  assert.equal(read('.profile'), '# has .local/bin');

  process.env.SHELL = '/bin/bash';
  const { success, needsPathUpdate, message } = await installCliCommand();
  assert.deepEqual([success, needsPathUpdate], [true, true]);
  assert.match(message, /manually:\n\nAdd this line to your ~\/\.bashrc \(or ~\/\.zshrc\):/);
});

test('the menu item shows the outcome, and offers to reinstall afterwards', async (t) => {
  const { desktop, source, inHome } = setUp(t);
  desktop.createdWindows.push(new FakeWindow());
  const credentialStore = new CredentialStore(new MemoryKeychain(), {});
  async function pick(label: string) {
    setupAppMenu({ credentialStore, isDbAccessEnabled: () => false, setDbAccessEnabled() {} });
    await desktop.pick(label);
    const { type, message, detail } = desktop.shownBoxes.at(-1)!;
    return `${type} ${message}: ${detail}`;
  }
  writeFileSync(inHome('.local'), 'in the way');
  assert.match(
    await pick('Install CLI Command...'),
    /^error Installation Failed: Failed to install CLI: /,
  );
  rmSync(inHome('.local'));
  assert.match(await pick('Install CLI Command...'), /^info CLI Installed: CLI installed/);
  for (const path of [source, inHome('orvel')]) rmSync(path, { recursive: true });
  assert.match(await pick('Reinstall CLI Command...'), /^error .* Failed to sync CLI files/);
});
