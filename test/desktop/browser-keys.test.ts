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

async function xdotool(...args: string[]): Promise<void> {
  await promisify(execFile)('xdotool', args, { env: { ...process.env, DISPLAY } });
}

test("the browser's shortcuts end nothing over an open palette or message box", async () => {
  const closing = ['ctrl+w', 'ctrl+shift+w', 'ctrl+F4', 'ctrl+shift+q'];
  const palette = app.page.getByRole('combobox');
  await xdotool('search', '--sync', '--onlyvisible', '--name', 'Orvel', 'windowfocus', '--sync');
  await xdotool('key', 'ctrl+k');
  await palette.waitFor();
  await xdotool('key', 'a', ...closing, 'b');
  await eventually(async () => assert.equal(await palette.inputValue(), 'ab'));

  await app.host.call('click', 'File');
  await app.host.call('click', 'Copy User ID');
  await eventually(async () => assert.ok((await app.host.call('names')).includes('OK')));
  await xdotool('key', ...closing);
  await app.host.call('click', 'OK');
  assert.equal(await palette.inputValue(), 'ab');
});
