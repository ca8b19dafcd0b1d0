import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { chooseFolder } from '../../server/desktop/system/folder-chooser';
import { openPath } from '../../server/desktop/system/shell';
import { eventually } from '../support/eventually';
import { folderWith } from '../support/folders';
import { startDisplay, startPrivateBus } from '../support/private-desktop';

const bus = await startPrivateBus();
// Nothing but the chooser itself is to be started on the bus.
const quietToolkit = { NO_AT_BRIDGE: '1', GIO_USE_VFS: 'local', GSETTINGS_BACKEND: 'memory' };
Object.assign(process.env, bus.env, quietToolkit, {
  DISPLAY: await startDisplay(),
  WAYLAND_DISPLAY: '',
});

const folder = join(folderWith({ 'my 100% nötes/a': '' }), 'my 100% nötes');
const choose = (signal = new AbortController().signal) => chooseFolder(signal);
const xdotool = async (...args: string[]) => (await promisify(execFile)('xdotool', args)).stdout;
/**
 * xdotool search fails when no window matches, so this rejects while there is no chooser. The
 * tests use that to wait both for its coming and for its going.
 */
const findChooser = async () =>
  (await xdotool('search', '--onlyvisible', '--name', 'Choose a folder')).trim();

/**
 * A variable that was not set has to be deleted afterwards, as assigning undefined to process.env
 * would store the text 'undefined'.
 */
function setEnvironment(t: TestContext, name: string, value: string): void {
  const before = process.env[name];
  process.env[name] = value;
  t.after(() => {
    if (before === undefined) delete process.env[name];
    else process.env[name] = before;
  });
}

/** Repeats the keys until the chooser has answered: it takes none while it is still opening. */
async function chooseWithKeys(...keys: string[]): Promise<string | undefined> {
  let isOpen = true;
  const giveUp = new AbortController();
  const choice = choose(giveUp.signal).finally(() => {
    isOpen = false;
  });
  await eventually(async () => {
    // Skipped once the chooser has answered, since there is no window left to find. The assertion
    // below fails until then and so brings on the next round of keys.
    if (isOpen) await xdotool('windowfocus', await findChooser(), 'key', '--delay', '200', ...keys);
    // Aborting also takes down a chooser that never answered, so that it does not stay open for
    // later tests.
    assert.ok(!isOpen);
  }).finally(() => giveUp.abort());
  return choice;
}

test('the folder chooser can be cancelled, and goes when we quit', async (t) => {
  // Alt+Home goes to the home folder, so setting HOME decides what is chosen. The C locale keeps
  // the labels in English, and with them the Alt keys.
  setEnvironment(t, 'HOME', folder);
  setEnvironment(t, 'LC_ALL', 'C');
  assert.equal(await chooseWithKeys('alt+Home', 'alt+o'), folder);
  assert.equal(await chooseWithKeys('Escape'), undefined);

  const quitting = new AbortController();
  const choice = choose(quitting.signal);
  // Waits for the window first, so that the abort meets an open chooser.
  await eventually(findChooser);
  quitting.abort();
  assert.equal(await choice, undefined);
  await eventually(() => assert.rejects(findChooser()));

  setEnvironment(t, 'DISPLAY', '');
  await assert.rejects(choose(), /could not be shown: zenity has no display/);
  // Comes last, because with this PATH xdotool cannot be found either.
  setEnvironment(t, 'PATH', folderWith());
  await assert.rejects(choose(), /could not be shown: zenity is not installed/);
});

test('a path reaches the opener as one argument, and a failure comes back in words', async (t) => {
  const programs = folderWith();
  setEnvironment(t, 'PATH', programs);
  assert.equal(await openPath(folder), 'xdg-open is not installed');
  // There is still no xdg-open here, so this answer shows that the path is checked before the
  // opener is started.
  assert.equal(await openPath(join(folder, 'none')), 'it does not exist');
  const log = join(programs, 'log');
  for (const [exitCode, reason] of [
    [0, ''],
    [3, 'no application is set to open it'],
    [9, 'xdg-open failed (exit code 9)'],
  ] as const) {
    // Prints each argument in its own brackets: a path split at its space would give [a][b], not
    // [a b]. /bin/sh is named in full, as PATH holds only this folder.
    writeFileSync(
      join(programs, 'xdg-open'),
      `#!/bin/sh\nprintf '[%s]' "$@" > ${log}\nexit ${exitCode}`,
      { mode: 0o755 },
    );
    // The elements are evaluated from left to right, so the script has written its log before that
    // is read.
    assert.deepEqual([await openPath(folder), readFileSync(log, 'utf8')], [reason, `[${folder}]`]);
  }
});
