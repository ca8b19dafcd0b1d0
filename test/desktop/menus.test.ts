/*
 * Uses the menu bar, the context menus and the boxes of one host as a user does, by visible names
 * and keys, and checks the effect in the page, on the clipboard or in the host. The tests run in
 * turn on the same window, so text in the field, the clipboard, the theme and the state of the bar
 * carry over. A test that leaves a menu or box open, or the bar hidden, would disturb those after
 * it.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MessageBox } from '../../server/desktop/types';
import { eventually } from '../support/eventually';
import { replacingDocument, startHost, untilPageSays } from './start-host';

const host = await startHost();
const run = (script: string) => host.call('run', script);
const FIELD = 'document.querySelector("input")';
/**
 * A box answers with the index of its button, so Cancel is 0 and Go is 1. The detail contains tags
 * to show that they come out as text.
 */
const QUESTION: MessageBox = {
  type: 'warning',
  title: 'Question',
  message: 'Go on?',
  detail: '<b>Plain text</b>',
  buttons: ['Cancel', 'Go'],
};

/**
 * The names are clicked strictly in turn, because a menu item or a box button exists only after
 * the click before it.
 */
async function click(...names: string[]): Promise<void> {
  for (const name of names) await host.call('click', name);
}

async function press(...chords: string[]): Promise<void> {
  for (const chord of chords) await host.call('press', chord);
}

/**
 * Reads the names afresh on each try. With isShown false it waits for the name to go away.
 */
function untilShown(name: string, isShown = true): Promise<void> {
  return eventually(async () => assert.equal((await host.call('names')).includes(name), isShown));
}

test('the editing items act on the field that has the focus', async () => {
  await click('Field');
  await host.call('type', 'words');
  await click('Edit', 'Select All');
  await untilPageSays(host, 'String(getSelection())', 'words');
  await click('Edit', 'Cut');
  await untilPageSays(host, `${FIELD}.value`, '');
  // The text given here differs from what is on the clipboard, and "words" has to survive:
  // clearing must not wipe something that was copied later.
  await host.call('clearClipboard', 'copied before');
  assert.equal(await host.call('readClipboard'), 'words');
  await click('Edit', 'Undo');
  await untilPageSays(host, `${FIELD}.value`, 'words');
  await click('Edit', 'Redo');
  await untilPageSays(host, `${FIELD}.value`, '');

  // The Redo above emptied the field, so after the paste its value is the copied ID and nothing
  // else.
  await click('File', 'Copy User ID', 'OK');
  await host.call('click', 'Field', 'right');
  await click('Paste');
  await untilPageSays(host, `${FIELD}.value`, '0123456789abcdefghijklmno');
});

test('a screen reader follows the keys through the menus, which then act on the same field', async () => {
  await click('Field');
  await host.call('type', 'more');
  // Each key is paired with the name that has the focus after it. ArrowDown on File opens the menu
  // but leaves the focus on its name; ArrowUp from Undo, the first item of Edit, goes round to
  // Select All, the last.
  const steps = [
    ['F10', 'File'],
    ['ArrowDown', 'File'],
    ['ArrowRight', 'Edit'],
    ['ArrowDown', 'Undo'],
    ['ArrowUp', 'Select All'],
    ['Enter', 'Field'],
  ] as const;
  for (const [key, name] of steps) {
    await press(key);
    assert.equal(await host.call('focusedName'), name);
  }
  // Select All has just marked the whole text. Three times ArrowDown inside Edit passes Undo and
  // lands two items below it, on the one that cuts, so the field ends up empty.
  await press('Alt', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter');
  await untilPageSays(host, `${FIELD}.value`, '');
});

test('a right click saves a picture beside earlier ones, unless the page has its own menu', async () => {
  for (let count = 0; count < 2; count++) {
    await host.call('click', 'Dot', 'right');
    await click('Save Image', 'OK');
  }
  const downloads = join(host.home, 'Downloads');
  // The second save must not overwrite the first. Sorting makes the order certain, and the space
  // in "dot (1).svg" sorts before the dot in "dot.svg".
  assert.deepEqual(readdirSync(downloads).sort(), ['dot (1).svg', 'dot.svg']);
  assert.deepEqual(
    readFileSync(join(downloads, 'dot.svg')),
    readFileSync('test/desktop/public/dot.svg'),
  );

  // The listener removes itself after one event, so later right clicks get the host's menu again.
  await run('addEventListener("contextmenu", (event) => event.preventDefault(), { once: true })');
  await host.call('click', 'Dot', 'right');
  await run('desktopAPI.getClientToken()'); // the host has heard all that came before
  // An absence is true at once, before a menu could have come up, so this check means something
  // only after the round trip above.
  await untilShown('Save Image', false);
});

test('a box answers the user alone; Enter, Escape and a reload all mean its first button', async () => {
  // Each ending comes with the index it must answer. The focus starts on the first button, so
  // Enter alone gives 0 and Tab before it gives 1, while Escape gives 0 even after Tab.
  const endings: [() => Promise<unknown>, number][] = [
    [() => click('Go'), 1],
    [() => press('Tab', 'Enter'), 1],
    [() => press('Enter'), 0],
    [() => press('Tab', 'Escape'), 0],
    [() => replacingDocument(host, () => host.call('reload')), 0],
  ];
  for (const [end, expected] of endings) {
    // Kept as a promise, because it settles only when the box ends; awaiting it here would wait
    // forever.
    const answer = host.call('showBox', QUESTION);
    await untilShown('<b>Plain text</b>');
    // The braces keep surface local, so the script can run again in the same document, and the
    // last expression is its result. A click and a key made by the page's own script must not
    // answer the box, and the page can reach neither its shadow root nor its text.
    const seenByPage = await run(`{
      const surface = document.activeElement;
      surface.click();
      surface.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
      [surface.shadowRoot, document.documentElement.innerText.includes('Go on?')];
    }`);
    assert.deepEqual(seenByPage, [null, false]);
    await end();
    assert.equal(await answer, expected);
  }
});

test('a checkbox stays as its question was answered', async () => {
  const item = 'Enable CLI Database Access';
  await click('File', item, 'Cancel');
  // The question comes up again only because Cancel left the access off. Switching it off in the
  // end asks nothing.
  await click('File', item, 'Enable');
  await eventually(async () => assert.equal(await host.call('isDbAccessEnabled'), true));
  await click('File', item);
  await eventually(async () => assert.equal(await host.call('isDbAccessEnabled'), false));
});

test('the bar makes room, hides by its shortcut, and then comes out for Alt', async () => {
  const room = 'getComputedStyle(document.documentElement).getPropertyValue("--orvel-shell-top")';
  await untilPageSays(host, room, '28px');
  // A Ctrl+Q made by the page's script must not quit the host; all the steps after it need the
  // host alive.
  await run('dispatchEvent(new KeyboardEvent("keydown", { key: "q", ctrlKey: true }))');
  await press('Alt+m');
  await untilPageSays(host, room, '0px');
  await untilShown('File', false);

  // ArrowLeft from File, the first menu, goes round to the last one, and ArrowDown and Enter take
  // its first item.
  await press('Alt', 'ArrowDown', 'ArrowLeft', 'ArrowDown', 'Enter');
  await untilShown('About Orvel');
  await click('OK');
  await untilShown('File', false);
  // Brings the bar back for good, as the tests below click its menus.
  await press('Alt+m');
  await untilShown('File');
});

test('the items of View and Window act', async () => {
  await click('View', 'Zoom In');
  await untilPageSays(host, 'devicePixelRatio > 1', true);
  assert.equal((await host.call('capture', { maxWidth: 500 })).width, 500);
  await click('View', 'Reset Zoom');
  await untilPageSays(host, 'devicePixelRatio', 1);
  await replacingDocument(host, () => click('View', 'Force Reload'));

  // Each state builds on the one before: the window starts maximized, so the first Zoom gives
  // normal and the second maximized, and leaving full screen has to return to maximized.
  const states: [string, string, string][] = [
    ['Window', 'Zoom', 'normal'],
    ['Window', 'Zoom', 'maximized'],
    ['View', 'Toggle Full Screen', 'fullscreen'],
    ['View', 'Toggle Full Screen', 'maximized'],
  ];
  for (const [menu, item, state] of states) {
    // Each try closes what is open and opens the menu anew, and the item is clicked only once it
    // has been seen.
    await eventually(async () => {
      // A change of size may close the menu under the pointer.
      await press('Escape');
      await click(menu);
      assert.ok((await host.call('names')).includes(item));
    });
    await click(item);
    await eventually(async () => assert.equal(await host.call('windowState'), state));
  }

  for (const isOpen of [true, false]) {
    await click('View', 'Toggle Developer Tools');
    await eventually(async () => {
      const urls = await host.call('targetUrls');
      assert.equal(urls.join().includes('devtools:'), isOpen);
    });
  }
});

test('menus and boxes are pictured in both themes', async () => {
  // Two equal pictures would collapse into one entry, so a size of 2 proves that the theme changes
  // the box. The menu pictures are taken but not compared.
  const pictures = new Set<string>();
  for (const theme of ['dark', 'light'] as const) {
    await host.call('setTheme', theme);
    await click('File');
    await host.call('screenshot', `desktop-menu-${theme}`);
    await click('Copy Secret Key');
    await untilShown('Copy to Clipboard');
    await host.call('screenshot', `desktop-box-${theme}`);
    await click('Cancel');
    pictures.add(readFileSync(`.screenshots/desktop-box-${theme}.png`, 'base64'));
  }
  assert.equal(pictures.size, 2);
});
