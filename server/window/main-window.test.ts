/*
 * Drives the window code against a fake desktop that records what each window is told.
 * `installFakeDesktop` has to come before any window is opened, since the code under test looks up
 * the current desktop when it runs. Most tests open windows through `createWindow`, which also
 * makes them trusted; the Bluetooth test needs only a bare fake window and a mocked clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { eventually } from '../../test/support/eventually';
import { FakeWindow, installFakeDesktop } from '../../test/support/fake-desktop';
import { MemoryKeychain } from '../../test/support/keyring';
import { testUserContext } from '../../test/support/user-context';
import { CredentialStore } from '../credentials/credential-store';
import { handleOpenUrl } from '../lifecycle/single-instance';
import { followAppearanceSettings } from '../menu/appearance';
import { setupBluetoothHandlers } from './bluetooth';
import { createWindow } from './main-window';
import { getUIWindow, handleTrustedRequest } from './registry';

async function openWindow(): Promise<FakeWindow> {
  // Opening a window must not change database access, so the setter fails the test if it is
  // called.
  const window = await createWindow({
    credentialStore: new CredentialStore(new MemoryKeychain(), {}),
    isDbAccessEnabled: () => false,
    setDbAccessEnabled: () => assert.fail(),
  });
  // `createWindow` may answer undefined; this check rules that out and narrows the type to the
  // fake.
  assert.ok(window instanceof FakeWindow);
  return window;
}

test('the window opens dark and with its menu bar before sign-in, then follows the settings', async () => {
  const desktop = installFakeDesktop();
  followAppearanceSettings();
  const window = await openWindow();
  // A function, so that every comparison reads the present state.
  const look = () => [desktop.themeSource, window.background, window.isMenuBarShown];
  assert.deepEqual(look(), ['dark', '#1e1e1e', true]);

  // Toggled before there is a user context. The choice must survive sign-in, which the `false`
  // below shows.
  await desktop.pick('Toggle Menu Bar');
  await testUserContext({ isSingleton: true });
  const colorMode = await deviceVar('colorModePreference').loadingPromise;
  colorMode('light');
  // The settings take effect some time after they load, hence the repeated attempts.
  await eventually(() => assert.deepEqual(look(), ['light', '#ffffff', false]));
  colorMode('auto');
  // `auto` maps to the theme source `system` and applies at once, without waiting for the setting
  // to be stored.
  assert.deepEqual(look(), ['system', '#ffffff', false]);
  await colorMode.loadingPromise;
  assert.equal((await openWindow()).isMenuBarShown, false);

  // On macOS the window isn't maximized, and the menu bar stays shown despite the earlier toggle.
  installFakeDesktop('darwin');
  const { options, isMenuBarShown } = await openWindow();
  assert.deepEqual([options.isMaximized, isMenuBarShown], [false, true]);
});

test('only its own open windows are driven and answered', async () => {
  const desktop = installFakeDesktop();
  // Created directly on the desktop, so its id never enters `trustedWindows`.
  const stranger = await desktop.windows.create({
    page: '',
    isMaximized: true,
  });
  const [first, second] = [await openWindow(), await openWindow()];
  // Focus on a foreign window doesn't count, so the first of the application's own is chosen.
  stranger.isFocused = true;
  assert.equal(getUIWindow(), first);
  second.isFocused = true;
  assert.equal(getUIWindow(), second);

  handleTrustedRequest('echo', (value) => value);
  const echo = desktop.handlersByChannel.get('echo')!;
  assert.equal(echo(first, 7), 7);
  for (const sender of [stranger, undefined]) assert.throws(() => echo(sender), /forbidden/);

  // The ids stay in the trusted set after closing; the windows drop out because they are
  // destroyed.
  await Promise.all([first.close(), second.close()]);
  assert.equal(getUIWindow(), undefined);
});

test('links wait for a loaded page, and are sent once', async () => {
  installFakeDesktop();
  // Leaves a closed window behind, so the first link arrives with none open and must wait for the
  // next.
  await (await openWindow()).close();
  handleOpenUrl('orvel://one');
  const window = await openWindow();
  handleOpenUrl('https://not.ours');
  handleOpenUrl('orvel://two');
  assert.deepEqual([window.sent.length, window.isFocused], [0, true]);
  window.finishLoading();
  // A reload finishes loading again and must not repeat the links.
  window.finishLoading();
  assert.deepEqual(window.sent, [
    ['orvel-open-url', 'orvel://one'],
    ['orvel-open-url', 'orvel://two'],
  ]);
});

test('the first Bluetooth device of the newest list is chosen, once, after two seconds', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  t.mock.method(console, 'log', () => {});
  const window = new FakeWindow();
  const chosen: string[] = [];
  setupBluetoothHandlers(window);
  // The empty list starts no timer. The list with `a` comes at 999 ms and is due at 2999, the one
  // with `b` at 1998 and due at 3998. After three ticks the clock stands at 2997, so nothing is
  // chosen yet. The timer at 2999 then takes `b` from the newest list and clears it, which leaves
  // the second timer nothing to choose.
  for (const ids of [[], ['a'], ['b', 'a']]) {
    const devices = ids.map((id) => ({ id, name: '' }));
    window.emit('bluetoothDevices', devices, (id) => chosen.push(id));
    t.mock.timers.tick(999);
  }
  assert.deepEqual(chosen, []);
  t.mock.timers.tick(5000);
  assert.deepEqual(chosen, ['b']);
});
