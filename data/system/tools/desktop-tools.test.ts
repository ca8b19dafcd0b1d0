/*
 * Calls the desktop tools through their contract, with a fake desktop in place of the system's and
 * a test user's store behind them. The providers are registered first, because the tools are then
 * looked up through that store. The tests share the fake and its list of opened paths, so a
 * further test that opens something would have to allow for the entries already there.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  type DesktopToolsContract,
  getDesktopToolsContractDefinition,
} from '../../../sdk/contracts/system/desktop-tools';
import { newid } from '../../../sdk/util/ids';
import { installFakeDesktop } from '../../../test/support/fake-desktop';
import { scratchFolder } from '../../../test/support/scratch';
import { toolsIn } from '../../../test/support/system-tools';
import { openTestUser } from '../../../test/support/user-context';
import '../../../sdk/package-loading/package-loader';
import { provideDesktopTools } from './desktop-tools';

provideDesktopTools();
const desktop = installFakeDesktop();
const user = await openTestUser();
after(user.close);
const store = user.userContext.userDataContext;
const tools = toolsIn<DesktopToolsContract>(store, getDesktopToolsContractDefinition());

test('a folder is described files first, to the depth asked for, and past no link', async () => {
  const dirPath = scratchFolder();
  mkdirSync(join(dirPath, 'docs', 'deep'), { recursive: true });
  for (const file of ['z.txt', 'docs/deep/hidden.md']) writeFileSync(join(dirPath, file), '');
  // The link points back to the folder that holds it, so following it would never reach an end.
  symlinkSync(dirPath, join(dirPath, 'docs', 'loop'));
  const describe = tools['describe-directory-contents'];
  assert.equal(await describe({ dirPath }), `${dirPath}\n  z.txt\n  docs/`);
  // The link stands among the files, before the folder and without a slash. The folder deep is
  // named but not entered at depth 1, so hidden.md does not appear.
  assert.equal(
    await describe({ dirPath, recurseDepth: 1 }),
    `${dirPath}\n  z.txt\n  docs/\n    loop\n    deep/`,
  );
  // An unreadable folder gives its resolved path alone, not an error.
  assert.equal(await describe({ dirPath: '~/missing' }), join(homedir(), 'missing'));
});

test('a folder counts as opened only when the system has opened it', async () => {
  const packagesFolder = await tools['get-orvel-packages-directory']();
  assert.equal(packagesFolder, join(homedir(), 'orvel', 'packages'));
  assert.equal(await tools['open-directory-in-os'](), 'Opened /');
  // From here on the fake refuses to open, and its reason has to reach the caller within the
  // message.
  desktop.openPathFailure = 'no file browser';
  await assert.rejects(tools['open-directory-in-os']({ dirPath: '~/orvel/packages' }), {
    message: `Could not open ${packagesFolder}: no file browser`,
  });
  // The refused path is in the list as well, so the list tells what was attempted and not what
  // succeeded.
  assert.deepEqual(desktop.openedPaths, ['/', packagesFolder]);
});

test('a package learns the version, and nothing of the folders', async () => {
  const definition = getDesktopToolsContractDefinition();
  const { 'app-version': version, ...others } = toolsIn(store, definition, {
    callerPackageId: newid(),
  });
  assert.equal(await version!(), desktop.app.version);
  // Takes the tools from the contract, so one added later has to refuse packages too or this
  // fails.
  for (const [name, run] of Object.entries(others)) {
    await assert.rejects(run({ dirPath: '~' }), {
      message: `Permission denied: packages cannot call ${name}`,
    });
  }
});
