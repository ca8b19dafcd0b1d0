/*
 * Drives the application menu through a fake desktop: each test picks items by label, sets the
 * button that message boxes answer with, and then checks the boxes, the clipboard or the way the
 * app ended. The credential store is the real one over an in-memory keychain, so failures are
 * produced by mocking a keychain method. `setUp` has to come first, because it installs the
 * desktop on which the menu is set.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { FakeWindow, installFakeDesktop } from '../../test/support/fake-desktop';
import { MemoryKeychain } from '../../test/support/keyring';
import { CredentialStore } from '../credentials/credential-store';
import { installAppShutdownHandlers } from '../lifecycle/exit-path';
import { setupAppMenu } from './app-menu';

function setUp(t: TestContext) {
  t.mock.method(console, 'error', () => {});
  const desktop = installFakeDesktop();
  desktop.createdWindows.push(new FakeWindow());
  const keychain = new MemoryKeychain();
  const credentialStore = new CredentialStore(keychain, {});
  setupAppMenu({ credentialStore, isDbAccessEnabled: () => false, setDbAccessEnabled() {} });
  const signIn = () => credentialStore.setUserIdAndSecretKey(newid(), 'secret');
  return { desktop, keychain, credentialStore, signIn };
}

test('copying tells a signed-out user from a keychain that fails', async (t) => {
  const { desktop, keychain } = setUp(t);
  desktop.pressedButton = 'Copy to Clipboard';
  await desktop.pick('Copy User ID');
  await desktop.pick('Copy Secret Key');
  // From here on a read rejects instead of finding nothing, and the user has to be told so in
  // other words. The button stays pressed throughout, so all four picks mean to copy.
  t.mock.method(keychain, 'get', () => Promise.reject(new Error('Locked')));
  await desktop.pick('Copy User ID');
  await desktop.pick('Copy Secret Key');
  assert.deepEqual(
    desktop.shownBoxes.filter(({ type }) => type === 'error').map(({ message }) => message),
    [
      'No User ID found',
      'No Secret Key found',
      'Failed to copy User ID',
      'Failed to copy Secret Key',
    ],
  );
  assert.equal(desktop.clipboardText, '');
});

test('the secret key is cleared 30 seconds after its last copy, if it is still there', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { desktop, signIn } = setUp(t);
  async function clipboardAfter(ms: number): Promise<string> {
    // The tick fires the clearing timer, and the turn after it lets pending promises settle before
    // the clipboard is read.
    t.mock.timers.tick(ms);
    await nextTurn();
    return desktop.clipboardText;
  }
  await signIn();
  // No button has been set yet, so the box counts as dismissed and nothing may be copied.
  await desktop.pick('Copy Secret Key');
  assert.equal(desktop.clipboardText, '', 'dismissed');

  desktop.pressedButton = 'Copy to Clipboard';
  await desktop.pick('Copy Secret Key');
  assert.match(
    desktop.shownBoxes.at(-1)?.detail ?? '',
    /Paste it into your password manager immediately\.$/,
  );
  // The key is copied again 10 seconds after the first copy. A timer left from that copy would
  // clear it 20 seconds into the next wait, so finding it at 29,999 ms shows that the count began
  // anew.
  await clipboardAfter(10_000);
  await desktop.pick('Copy Secret Key');
  assert.equal(await clipboardAfter(29_999), 'secret');
  assert.equal(await clipboardAfter(1), '');

  await desktop.pick('Copy Secret Key');
  // Stands for something the user copied meanwhile, which the timer must leave alone.
  desktop.clipboardText = 'something else';
  assert.equal(await clipboardAfter(30_000), 'something else');
});

test('logout restarts only when it was confirmed and the key is really gone', async (t) => {
  const { desktop, keychain, credentialStore, signIn } = setUp(t);
  installAppShutdownHandlers();
  await signIn();
  // Not confirmed, since no button is set: the user stays signed in.
  await desktop.pick('Logout');
  desktop.pressedButton = 'Logout';
  // Fails a single deletion, so that the same menu item can succeed further down.
  t.mock.method(keychain, 'delete', () => Promise.reject(new Error('Locked')), { times: 1 });
  await desktop.pick('Logout');
  await nextTurn();
  assert.equal(await credentialStore.getSecretKey(), 'secret');
  assert.deepEqual(desktop.app.endings, []);

  await desktop.pick('Logout');
  await nextTurn();
  assert.equal(await credentialStore.getUserId(), undefined);
  assert.deepEqual(desktop.app.endings, ['relaunch', 'quit']);
});
