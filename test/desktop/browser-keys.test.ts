/*
 * Presses real keys with xdotool in an app window on a display of its own, and checks that the
 * browser's shortcuts neither close, reload nor cover what is open. Most checks type a before the
 * shortcuts and b after them: a reload would lose the a, and a find bar would swallow the b. The
 * tests share one window and run in order, as the second uses the console log page that the first
 * leaves open.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { after, test } from 'node:test';
import { promisify } from 'node:util';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { startDisplay } from '../support/private-desktop';

// The browser acts on its own shortcuts only in a window on a display, and not on a debugger's keys.
const DISPLAY = await startDisplay();
const app = await startApp({ env: { ORVEL_HEADLESS: '', DISPLAY, WAYLAND_DISPLAY: '' } });
after(() => app.stop());

/**
 * Uses the same display as the app. It rejects when xdotool exits with an error.
 */
async function xdotool(...args: string[]): Promise<void> {
  await promisify(execFile)('xdotool', args, { env: { ...process.env, DISPLAY } });
}

const opening = ['ctrl+f', 'ctrl+g', 'F3', 'ctrl+p'];
const closing = ['ctrl+w', 'ctrl+shift+w', 'ctrl+F4', 'ctrl+shift+q'];
const reloading = ['F5', 'ctrl+F5', 'shift+F5'];
/**
 * Follows each opening shortcut with all the others, so that they also meet whatever it might have
 * opened: 4 × (1 + 4 + 3) = 32 key presses.
 */
const keys = opening.flatMap((key) => [key, ...closing, ...reloading]);

test("the browser's shortcuts end nothing over an open palette, message box or question", async () => {
  const palette = app.page.getByRole('combobox', { name: /Search apps,/ });
  // Both --sync flags make xdotool wait, first for the window and then for its focus, since the
  // later keys go to whichever window is focused.
  await xdotool('search', '--sync', '--onlyvisible', '--name', 'Orvel', 'windowfocus', '--sync');
  await xdotool('key', 'ctrl+k');
  await palette.waitFor();
  await xdotool('key', 'a', ...keys, 'b');
  await eventually(async () => assert.equal(await palette.inputValue(), 'ab'));

  await app.host.call('click', 'File');
  await app.host.call('click', 'Copy User ID');
  await eventually(async () => assert.ok((await app.host.call('names')).includes('OK')));
  await xdotool('key', ...keys);
  // OK can be clicked only if the message box has outlived the keys, and the palette beneath must
  // still hold its text.
  await app.host.call('click', 'OK');
  assert.equal(await palette.inputValue(), 'ab');

  await xdotool('key', 'Escape');
  await app.goTo('console-logs');
  await app.button('Clear All').click();
  const question = app.page.getByRole('alertdialog', { name: 'Question' });
  await question.getByText(/clear all console logs/).waitFor();
  // Adds the palette's own shortcut, which must not open it over a question.
  await xdotool('key', ...keys, 'ctrl+k');
  assert.equal(await palette.count(), 0);
  await xdotool('key', 'Escape');
  await question.waitFor({ state: 'detached' });
  await app.see(/^\d+ logs$/);
});

test('nor over an open list of choices or a question of the browser, where the page hears no keys', async () => {
  const level = app.page.getByRole('combobox', { name: 'Level' });
  await level.focus();
  await xdotool('key', 'space');
  await app.page.locator('select:open').waitFor();
  // Down and Return choose an entry only if the list is still open after the closing keys.
  await xdotool('key', ...closing, 'Down', 'Return');
  await eventually(async () => assert.equal(await level.inputValue(), 'error'));

  const isAsked = app.page.waitForEvent('dialog');
  // confirm() blocks the page until it is answered, so a timer calls it and evaluate can return
  // first.
  await app.page.evaluate(`void setTimeout(() => { window.answer = confirm('Delete it?'); })`);
  await isAsked;
  await xdotool('key', ...closing, 'Escape');
  await app.until('answer', false);
});

test('nor in a frame of an app', async () => {
  // Keys pressed in the frame go to the frame's document, and the outer page gets no events for
  // them.
  await app.page.evaluate(`document.body.append(
    Object.assign(document.createElement('iframe'), { srcdoc: '<input>' }))`);
  const field = app.page.frameLocator('iframe').locator('input');
  await field.focus();
  await xdotool('key', 'a', ...closing, ...reloading, 'b');
  await eventually(async () => assert.equal(await field.inputValue(), 'ab'));
});
