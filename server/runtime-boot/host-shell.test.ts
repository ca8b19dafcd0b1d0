/*
 * Runs the Host Shell contract on one booted device, which all the tests share, and checks what
 * reaches the desktop. The first test needs the shell still unconfigured and then configures it;
 * the later tests rely on that configuration, so the order matters. Each later test installs a
 * fake desktop of its own, whose records of opened paths, clipboard text and endings start afresh.
 * Calls go through the contract's tools, so permission checks and error texts are tested along
 * with the hooks.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { decryptDataForGroup } from '../../orvel-device/store/secrets';
import type { DataContext } from '../../sdk/context/data-context';
import { getHostShellContractDefinition } from '../../sdk/contracts/system/host-shell';
import type { HostShellContract } from '../../sdk/contracts/system/host-shell-shape';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicPvarId, newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { eventually } from '../../test/support/eventually';
import { installFakeDesktop } from '../../test/support/fake-desktop';
import { folderWith } from '../../test/support/folders';
import { foundGroup } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { scratchFolder } from '../../test/support/scratch';
import { consumerIn } from '../../test/support/system-consumer';
import { clearCopiedSecret } from '../lifecycle/secret-clipboard';
import { trustedWindows } from '../window/registry';
import { UI_BRIDGE_TIMEOUT_MS } from '../window/ui-bridge';
import { configureDesktopHostShell } from './host-shell';

const device = await bootDevice();
after(device.close);

/**
 * With a caller package ID the call counts as that package's, and the limits on what packages may
 * open apply. Without one it is the user's own call.
 */
const shellIn = (context: DataContext, callerPackageId?: string) =>
  consumerIn<HostShellContract>(context, getHostShellContractDefinition(), callerPackageId).tools;
const shell = shellIn(device.personal);

test('a host says whether it has a shell', async () => {
  // Has to run before the configuration below, which stays in place for the rest of the process.
  assert.equal((await shell.getCapabilities()).capabilities.ui, false);
  await assert.rejects(shell.quitApp(), /not available locally/);
  configureDesktopHostShell({
    decryptDataForGroup: (value, groupId) =>
      decryptDataForGroup(value, groupId, () => device.keys.secretKey),
  });
  const { name, ui } = (await shell.getCapabilities()).capabilities;
  assert.deepEqual([name, ui], ['desktop', true]);
});

test('it takes an Owner to use the shell, and the user themselves to end the application', async () => {
  const desktop = installFakeDesktop();
  const admin = shellIn(await device.joinAs(GroupMemberRole.Admin));
  const owner = shellIn(await device.joinAs(GroupMemberRole.Owner));
  // An Admin may not even look at the window. An Owner may, but ending the application is refused
  // to them too.
  for (const call of [admin.inspectUI, admin.screenshot, owner.quitApp, owner.restartApp]) {
    await assert.rejects(call(), /Permission denied/);
  }
  await owner.open({ target: 'https://example.org' });
  assert.deepEqual(
    [await shell.quitApp(), await shell.restartApp()],
    [{ quitting: true }, { restarting: true }],
  );
  // A restart ends the application by quitting as well, hence two equal entries.
  await eventually(() => assert.deepEqual(desktop.app.endings, ['quit', 'quit']));
});

test('a window that is missing, silent, confused or hidden fails each in its own words', async (t) => {
  const desktop = installFakeDesktop();
  for (const call of [shell.inspectUI, shell.reloadUI, shell.screenshot]) {
    await assert.rejects(call(), /No Orvel window is open/);
  }
  const window = await desktop.windows.create({ page: '', isMaximized: false });
  // Once the window is registered, the failure is no longer about a missing window but about the
  // picture.
  trustedWindows.add(window.id);
  await assert.rejects(shell.screenshot(), /could not be captured \(is it minimized or hidden\?\)/);
  // The window does reply here, but plain text is not a reply that the bridge accepts.
  const run = t.mock.method(window, 'run', async (): Promise<unknown> => 'text');
  await assert.rejects(shell.inspectUI(), /The Orvel window gave no answer/);

  // Only setTimeout is faked, so that nextTurn below still comes round by itself.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  run.mock.mockImplementation(() => {
    // The clock moves one turn after the window is asked. Moved at once, it could pass before the
    // bridge has set its timeout, and the call would hang, as the promise below never settles.
    void nextTurn().then(() => t.mock.timers.tick(UI_BRIDGE_TIMEOUT_MS));
    return new Promise(() => {});
  });
  await assert.rejects(shell.inspectUI(), /The Orvel window did not answer within 10s/);
});

test('links go to the browser and paths to the system, whose failure is passed on', async () => {
  const desktop = installFakeDesktop();
  assert.deepEqual(await shell.open({ target: ' mailto:a@b.c' }), { opened: 'browser' });
  assert.deepEqual(await shell.open({ target: '~/notes' }), { opened: 'path' });
  await assert.rejects(shell.open({ target: 'file:///etc' }), /open refuses file:/);
  assert.deepEqual(
    [desktop.openedUrls, desktop.openedPaths],
    [['mailto:a@b.c'], [join(homedir(), 'notes')]],
  );
  desktop.openPathFailure = 'it does not exist';
  // The error names the target as it was typed, not the expanded path.
  await assert.rejects(shell.open({ target: '~/x' }), /Could not open ~\/x: it does not exist/);
});

test('a package opens folders and documents, but nothing that the system could run', async () => {
  // The capitals in "Report.PDF" must not hide a document, nor the dot in "v1.2" turn a folder
  // into a file with an extension. "Game.app" is a folder too, but one that macOS runs as a
  // program.
  const folder = folderWith({ 'Report.PDF': '', 'v1.2/a': '', 'Game.app/a': '' });
  // In "a.pdf.command" the last extension decides, not the harmless one before it. "a.html." ends
  // in a dot, and "a" has no extension to judge by.
  const programs = ['a.desktop', 'a.sh', 'a.exe', 'a.pdf.command', 'a.js', 'a.html.', 'a'];
  for (const name of programs) writeFileSync(join(folder, name), '', { mode: 0o755 });
  // The link's name looks like a text file, so it is refused only if the check follows it to its
  // target.
  symlinkSync(join(folder, 'a.desktop'), join(folder, 'shown.txt'));
  const fromPackage = shellIn(device.personal, newid());

  const desktop = installFakeDesktop();
  const documents = [folder, join(folder, 'Report.PDF'), join(folder, 'v1.2')];
  for (const path of documents) {
    assert.deepEqual(await fromPackage.open({ target: path }), { opened: 'path' });
    assert.deepEqual(await fromPackage.openInEditor({ path }), { editor: 'os' });
  }
  // Each of the three documents appears twice, once from open and once from openInEditor.
  assert.deepEqual(
    desktop.openedPaths,
    documents.flatMap((path) => [path, path]),
  );

  const macintosh = installFakeDesktop('darwin');
  const refused = [...programs, 'shown.txt', 'Game.app'].map((name) => join(folder, name));
  // The last two are network forms: a share with backslashes, and the allowed PDF with a second
  // slash in front.
  for (const path of [...refused, '\\\\share.example\\a.txt', `/${documents[1]}`]) {
    const refusal = /Packages can open folders and documents of this device only, not /;
    await assert.rejects(fromPackage.open({ target: path }), refusal);
    await assert.rejects(fromPackage.openInEditor({ path }), refusal);
  }
  await assert.rejects(fromPackage.open({ target: join(folder, 'none.txt') }), /it does not exist/);
  assert.deepEqual(macintosh.openedPaths, []);
  // The same script opens when the user asks, since the limit is for packages.
  await shell.open({ target: join(folder, 'a.sh') });
  assert.deepEqual(macintosh.openedPaths, [join(folder, 'a.sh')]);
});

test('a folder goes to the editor as one argument, and to the system where that fails', async (t) => {
  const programs = scratchFolder();
  const [editor, log] = [join(programs, 'code'), join(programs, 'log')];
  const { PATH } = process.env;
  t.after(() => Object.assign(process.env, { PATH }));
  // PATH holds nothing but the scratch folder, so an editor installed on this machine is not
  // found. ComSpec names the fake editor as well, so that starting it through a command shell
  // would leave a log.
  Object.assign(process.env, { PATH: programs, ComSpec: editor });
  // A shell would split this path or run parts of it.
  const path = '/a b; $(touch x) & c';
  const open = async () => (await shell.openInEditor({ path })).editor;

  const desktop = installFakeDesktop();
  assert.equal(await open(), 'os');
  // An editor that starts but exits with an error counts as a failure, and the system opens the
  // folder.
  writeFileSync(editor, '#!/bin/sh\nexit 3', { mode: 0o755 });
  assert.equal(await open(), 'os');
  assert.deepEqual(desktop.openedPaths, [path, path]);

  // Overwriting keeps the file executable. Each argument is printed in its own brackets, so a
  // split path would show as several pairs.
  writeFileSync(editor, `#!/bin/sh\nprintf '[%s]' "$@" > ${log}`);
  installFakeDesktop('win32');
  assert.deepEqual([await open(), existsSync(log)], ['os', false]);
  installFakeDesktop();
  assert.deepEqual([await open(), readFileSync(log, 'utf8')], ['code', `[${path}]`]);
});

test("a variable is copied as text, and a group's secret in the clear but not for long", async () => {
  const desktop = installFakeDesktop();
  const group = await foundGroup(device);
  // The 0 guards against treating every falsy value as unset; only the undefined one gives empty
  // text.
  for (const [holder, isSecret, value, text] of [
    [device.personal, false, { a: [1] }, '{\n  "a": [\n    1\n  ]\n}'],
    [device.personal, false, 0, '0'],
    [device.personal, false, undefined, ''],
    [device.personal, true, 'mine', 'mine'],
    [group, true, 'ours', 'ours'],
  ] as const) {
    const name = newid();
    const persistentVarId = deterministicPvarId(name);
    const { groupId } = holder;
    await PersistentVars(holder).save({
      persistentVarId,
      name,
      scope: groupId ? 'group' : 'user',
      isSecret,
      value: { value },
    });
    const answer = await shell.copyVariableToClipboard({ persistentVarId, groupId });
    assert.deepEqual(answer, { copied: true, ...(isSecret && { clearsAfterMs: 30_000 }) });
    assert.equal(desktop.clipboardText, text);
    // Clears now instead of after 30 seconds, and must leave text alone that was not a secret.
    await clearCopiedSecret();
    assert.equal(desktop.clipboardText, isSecret ? '' : text);
  }
  const persistentVarId = newid();
  await assert.rejects(shell.copyVariableToClipboard({ persistentVarId }), /Variable not found/);
  await assert.rejects(
    shell.copyVariableToClipboard({ persistentVarId, groupId: newid() }),
    /not available locally/,
  );
});
