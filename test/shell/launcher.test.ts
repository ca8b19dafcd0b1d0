// The launcher, in the real window of a real host.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import type { TestBuild } from '../support/stored-packages';

/**
 * All tests here share this app and run in order. The pins that the second test stores, for
 * example, are counted again by the last one.
 */
const app = await startApp();
after(() => app.stop());
const { page } = app;

const menu = page.getByRole('menu');
const item = (name: string | RegExp) => menu.getByRole('menuitem', { name });
const search = page.getByRole('searchbox', { name: 'Search apps' });
const nav = (name: string, iconClassName: string) => ({
  name,
  navigationPath: name,
  iconClassName,
});

async function install(name: string, build: TestBuild): Promise<string> {
  const { packageId } = await app.host.call('storePackage', build, { name });
  return packageId;
}

/**
 * Names must match in their order as well. An empty list also passes when the section is not on
 * the page at all, because reading the labels does not wait for any.
 */
function expectTiles(section: string, names: string[]): Promise<void> {
  return eventually(async () => assert.deepEqual(await tilesOf(section), names));
}

const tilesOf = (section: string) =>
  page.getByRole('list', { name: section }).locator('.orvel-app-label').allTextContents();

/** A tile that still glides to its place takes no other, so the mouse moves until one is taken. */
function dragOver(name: string, pinned: string[]): Promise<void> {
  return eventually(async () => {
    // The hover looks the tile up again in each try, so it follows a tile that has changed places.
    // The order is read in the same try, and a wrong one leads to another move.
    await app.button(name).hover({ position: { x: 100, y: 40 } });
    assert.deepEqual(await tilesOf('Pinned apps'), pinned);
  });
}

/**
 * The label counts before the text. The text is used only where there is no aria-label at all, not
 * where it is empty.
 */
function expectFocus(name: string): Promise<void> {
  return app.until('document.activeElement.ariaLabel ?? document.activeElement.innerText', name);
}

const notesBuild = { appNavs: [nav('Notes', 'bi-sticky')] };
const notesId = await install('Notes', notesBuild);
// One package with two apps: searching for the package must find both, and removing one of them
// must take the other along. Neither app has "Office" in its name.
await install('Office', { appNavs: [nav('Sheets', 'bi-table'), nav('Calendar', 'bi-calendar3')] });

test('apps are found by name or package, and the system section remembers its state', async () => {
  await app.see('Pin the apps you use most. Choose Edit to start.');
  await expectTiles('More in Personal', ['Calendar', 'Notes', 'Sheets']);
  await app.button('System apps').click();
  await expectTiles('System apps', []);

  // Spaces around the words and the case of letters must not matter. The match can only come from
  // the package's name.
  await search.fill(' OFFICE ');
  await expectTiles('More in Personal', ['Calendar', 'Sheets']);
  await search.fill('console');
  // The section was collapsed above, yet a search shows what it finds there. The button that folds
  // the section is gone meanwhile.
  await expectTiles('System apps', ['Console Logs']);
  assert.equal(await app.button('System apps').count(), 0);
  await app.button('Console Logs').click();
  await app.button('Close Console Logs').click();
  await search.fill('nothing like it');
  await app.see('No installed app matches.');

  // A reload could cut off a write that is still on its way, and the state would then seem
  // forgotten.
  await page.evaluate('OrvelSDK.waitForVariableWrites()');
  await app.reload();
  // The button is found only if the section is still collapsed after the reload. The click opens
  // it again for the tests that follow.
  await page.getByRole('button', { name: 'System apps', expanded: false }).click();
});

test('pins are chosen, dragged and moved by keyboard, and survive a reload', async () => {
  await app.button('Edit').click();
  await app.see('Choose + on an app to pin it here.');
  for (const name of ['Notes', 'Identity', 'Sheets']) await app.button(`Pin ${name}`).click();
  await expectTiles('Pinned apps', ['Notes', 'Identity', 'Sheets']);
  await reviewScreen(page, 'launcher-editing');

  // The drag is done in single mouse steps, so that the order can be checked while the button is
  // still down: Notes passes Identity first, then Sheets.
  await app.button('Notes').hover();
  await page.mouse.down();
  await dragOver('Identity', ['Identity', 'Notes', 'Sheets']);
  await dragOver('Sheets', ['Identity', 'Sheets', 'Notes']);
  await page.mouse.up();
  await expectTiles('Pinned apps', ['Identity', 'Sheets', 'Notes']);

  await app.button('Notes').press('Enter');
  await expectFocus('Open');
  // From the first item, ArrowUp wraps round to the last one. Notes is the last pin at this point,
  // so its menu has no item for moving it later.
  await page.keyboard.press('ArrowUp');
  await expectFocus('Remove from Personal…');
  assert.equal(await item('Move later').count(), 0);
  // Home goes to the first item and two ArrowDowns to the third, which moves Notes from the third
  // place to the second.
  for (const key of ['Home', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expectTiles('Pinned apps', ['Identity', 'Notes', 'Sheets']);
  // The focus must stay with the tile that was moved, or the keyboard user would lose their place.
  await expectFocus('Notes');

  await page.keyboard.press('Shift+F10');
  await menu.waitFor();
  // This Escape closes the menu only, since Unpin can still be clicked. The one after it ends the
  // editing and brings the Edit button back.
  await page.keyboard.press('Escape');
  await app.button('Unpin Identity').click();
  await page.keyboard.press('Escape');
  await app.button('Edit').waitFor();
  await page.evaluate('OrvelSDK.waitForVariableWrites()');
  await app.reload();
  await expectTiles('Pinned apps', ['Notes', 'Sheets']);
});

test('a resting finger opens the menu and not the app; a moving one opens nothing', async () => {
  // Playwright's own touchscreen can only tap. Holding and moving a finger takes raw events of the
  // DevTools protocol, in which touchEnd must carry an empty list of points.
  const session = await page.context().newCDPSession(page);
  const { x, y } = (await app.button('Calendar').boundingBox()) ?? assert.fail();
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', dx?: number) =>
    session.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: dx === undefined ? [] : [{ x: x + 20 + dx, y: y + 20 }],
    });

  // Held, so that the finger moves in time on a slow machine, too.
  await page.clock.install();
  // The clock can only be moved forward. If a slow call finds its time already past, the next try
  // works out a new one.
  await eventually(() => page.clock.pauseAt(Date.now() + 1000));
  // Both events arrive while the page's timers stand still, so the move of 30 pixels is seen
  // before any timer for a long press can fire. The wait after the clock resumes gives a wrongly
  // opened menu the time to show.
  await Promise.all([touch('touchStart', 0), touch('touchMove', 30)]);
  await page.clock.resume();
  await page.waitForTimeout(700);
  await touch('touchEnd');
  assert.equal(await menu.count(), 0);

  await touch('touchStart', 0);
  await menu.waitFor();
  await touch('touchEnd');
  await app.see('Office · v1.0.0 · stable');
  // Lifting the finger must not count as a click on the tile: an opened Calendar would have a tab
  // with a close button.
  assert.equal(await app.button('Close Calendar').count(), 0);
  await page.mouse.click(5, 500);
  await menu.waitFor({ state: 'detached' });
});

test('a tile tells of an update, a failure and a development build', async () => {
  // With its range pinned, the package does not take version 1.1.0 by itself, so the tile offers
  // it as an update.
  await app.host.call('changePackage', notesId, { versionFollowRange: 'pinned' });
  await app.host.call('storeVersion', notesId, { ...notesBuild, version: '1.1.0' });
  await install('Radio', {
    appNavs: [nav('Radio', 'bi-boombox')],
    providerSource: 'throw new Error("No signal")',
  });
  const draft = await app.host.call(
    'storePackage',
    { appNavs: [nav('Draft', 'bi-pencil')], versionTag: 'dev' },
    { name: 'Draft' },
  );
  const activePackageVersionId = draft.version.packageVersionId;
  // The dev version is made the active one by a preference, and the tile then carries the "dev
  // build" label.
  await app.host.call('changePackagePrefs', draft.packageId, { activePackageVersionId });
  await app.button('Draft, dev build').waitFor();
  await app.button('Notes, update ready').waitFor();
  await app.button('Radio, not running').waitFor();
  await reviewScreen(page, 'launcher');

  await app.button('Radio, not running').click({ button: 'right' });
  await app.see(/Not running here: .*No signal/);
  await page.keyboard.press('Tab');
  await app.button('Notes, update ready').click({ button: 'right' });
  await reviewScreen(page, 'launcher-menu', { widths: [1280] });
  await item(/^Update\s*v1\.1\.0 \(stable\) is ready/).click();
  // The end of the update can close a menu that is opened in the same moment.
  await eventually(async () => {
    // Each try starts by closing whatever menu is left. The short timeouts end a try that met a
    // closing menu, so that another can follow.
    await page.keyboard.press('Escape');
    await app.button('Notes').click({ button: 'right', timeout: 5000 });
    await page.getByText('v1.1.0 · stable').filter({ visible: true }).waitFor({ timeout: 5000 });
  });
  await page.keyboard.press('Escape');
});

test('removing an app names the apps that go with it, and its pin stays stored', async () => {
  await app.button('Sheets').press('ContextMenu');
  await item('Remove from Personal…').click();
  await page.getByRole('dialog', { name: 'Remove Office from Personal?' }).waitFor();
  await app.see(
    'Office is removed for every device in Personal. Its other app, Calendar, goes with it. You can install it again from Get apps.',
  );
  // The focus starts on Cancel, so an Enter pressed too early removes nothing.
  await expectFocus('Cancel');
  await page.keyboard.press('Shift+Tab');
  await expectFocus('Remove');
  await reviewScreen(page, 'launcher-remove');
  await app.button('Remove').click();
  await expectTiles('Pinned apps', ['Notes']);
  await expectTiles('More in Personal', ['Draft', 'Radio']);
  // Only Notes is shown as pinned, but two pins are stored: the pin of Sheets outlasts its app.
  await app.until(`OrvelSDK.groupUserVar('pinnedApps')().length`, 2);
});
