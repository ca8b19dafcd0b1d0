// One person at the real window, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { contactInviteFrom } from '../support/invite-tokens';
import { chooseTheme, reviewScreen } from '../support/page-checks';

/**
 * One instance serves the whole run, and the helpers below close over it. Because later tests read
 * tabs, groups, layout and focus left by earlier ones, a test cannot be moved, skipped or run
 * alone without changing what the next ones expect.
 */
const app = await startApp();
after(() => app.stop());

/**
 * Keys go out one after another, each awaited, because the tests depend on their order. An
 * argument is one key or one chord such as 'Control+k'; text is entered with keyboard.type
 * instead.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await app.page.keyboard.press(key);
}

/**
 * Enter runs whichever entry is highlighted, so the text must put the wanted one on top. Nothing
 * here waits for the outcome; callers follow with a check such as untilTabs.
 */
async function runFromPalette(text: string): Promise<void> {
  await press('Control+k');
  await app.page.getByRole('combobox', { name: /^Search apps/ }).fill(text);
  await press('Enter');
}

/** The titles in the strip, the active one with a star. */
function untilTabs(...titles: string[]): Promise<void> {
  // The list is compared as a whole, so an extra, missing or reordered tab fails as well. The star
  // comes from aria-current: 'Apps' followed by 'Console Logs*' means that the second tab is
  // active.
  return app.until(
    `[...document.querySelectorAll('.orvel-tab-label')].map((tab) => tab.innerText + (tab.ariaCurrent === 'page' ? '*' : ''))`,
    titles,
  );
}

/**
 * Checks the app's own path and the address together, so neither can run ahead of the other.
 * slice(1) drops the '#', and the launcher has an empty route in both places.
 */
const untilRoute = (route: string) =>
  app.until('[OrvelUI.mainContentPath(), location.hash.slice(1)]', [route, route]);
const untilFocused = (name: string | RegExp) =>
  app.button(name).and(app.page.locator(':focus')).waitFor();
/**
 * boundingBox gives null for an element that is not visible, and the exclamation mark satisfies
 * just the type checker. The box is measured once, so a size that is still changing needs
 * eventually around the call.
 */
const consoleBox = async () =>
  (await app.page.getByRole('region', { name: 'Operator Console' }).boundingBox())!;

/**
 * Choosing a group reloads the page, so the click runs inside reloadBy. The last wait makes sure
 * that the new group is shown before a caller looks at its tabs.
 */
async function switchTo(name: string): Promise<void> {
  await app.button(/^Current group/).click();
  await app.reloadBy(() => app.button(name).click());
  await app.button(`Current group: ${name}`).waitFor();
}

test('after sign-in the window shows the launcher tab, the group and the state of the network', async () => {
  await untilTabs('Apps*');
  await app.button('Current group: Personal').waitFor();
  await reviewScreen(app.page, 'shell');

  await app.button('Network offline; no active connections').click();
  await app.see('No connected devices');
  await reviewScreen(app.page, 'network-popover', { widths: [1280] });
  await press('Escape');
  await untilFocused(/^Network offline/);
  // count() does not wait. The return of focus to the button, awaited just before, is what makes
  // this a fair moment to look.
  assert.equal(await app.page.getByRole('dialog').count(), 0);
});

test('the palette finds commands and apps, and is worked by keyboard', async () => {
  const options = app.page.getByRole('option');
  const highlighted = () => app.page.getByRole('option', { selected: true }).innerText();
  await press('Control+k');
  // allInnerTexts reads whatever is there at that instant, so the result count has to appear
  // first.
  await app.see('9 results');
  assert.deepEqual(
    (await options.allInnerTexts()).map((text) => text.split('\n')[0]).join(),
    'Search Everything,Go Home,Close Tab,Next Tab,Previous Tab,Toggle Console,Use Tabs Layout,Use Tabs + Console Layout,Use Full-screen Layout',
  );
  // Up from the first entry must stay put: Down then gives Go Home, the second. If the list
  // wrapped, the pair would end on Search Everything.
  await press('ArrowUp', 'ArrowDown');
  assert.match(await highlighted(), /^Go Home/);
  // Ten steps from the second of nine entries overshoot the end by three. The highlight must stop
  // on the last one; wrapping would leave it on Close Tab.
  await press(...Array(10).fill('ArrowDown'));
  assert.match(await highlighted(), /^Use Full-screen/);

  await app.page.keyboard.type('zz');
  await app.see('No matching results');
  // With no result, Enter has nothing to run. Escape then closes the palette and gives focus back
  // to the network button, which held it before the palette opened.
  await press('Enter', 'Escape');
  await untilFocused(/^Network offline/);

  // The highlight is moved down before any text is typed, so the later match also covers a search
  // that starts from a moved highlight.
  await press('Control+k', 'ArrowDown', 'ArrowDown');
  await reviewScreen(app.page, 'palette');
  await app.page.keyboard.type('console l');
  assert.match(await highlighted(), /^Console Logs\s+System App/);
  await press('Enter');
  await untilTabs('Apps', 'Console Logs*');
  await app.see('Orvel initialization complete');
  await untilRoute('console-logs');
});

test('hidden tabs keep their screens, and the keys walk and close the tabs', async () => {
  const search = app.page.getByRole('searchbox', { name: 'Search', exact: true });
  // This text is a marker. It is read back at the end of the test, after several switches, and
  // would be gone if the hidden screen had been rebuilt.
  await search.fill('initialization');
  await runFromPalette('variables');
  await app.page.getByRole('tab', { name: 'System' }).click();
  await app.see('activeTabs_');
  await runFromPalette('tools');
  await untilTabs('Apps', 'Console Logs', 'Variables', 'Tools*');
  await app.page.getByPlaceholder('Search Tools').waitFor();
  // count() includes hidden elements, so a count of one means that the Variables screen is still
  // in the page, once, while Tools is shown.
  assert.equal(await app.page.getByPlaceholder('Search system variable').count(), 1);
  await reviewScreen(app.page, 'default-list');

  await press('Control+Tab');
  await untilTabs('Apps*', 'Console Logs', 'Variables', 'Tools');
  // Ctrl+W on the launcher leaves it open. Going back twice from Apps then wraps to Tools and ends
  // on Variables.
  await press('Control+w', 'Control+Shift+Tab', 'Control+Shift+Tab');
  await untilTabs('Apps', 'Console Logs', 'Variables*', 'Tools');
  // Closing the active tab moves to its right neighbour, here Tools. Tools is last when it is
  // closed in turn, so the left neighbour, Console Logs, takes over.
  await press('Control+w');
  await untilTabs('Apps', 'Console Logs', 'Tools*');
  await app.button('Close Tools').click();
  await untilTabs('Apps', 'Console Logs*');
  const untilTypingThere = () => search.and(app.page.locator(':focus')).waitFor();
  await untilTypingThere();
  const tab = (title: string) => app.page.locator('.orvel-tab-label', { hasText: title });
  await tab('Apps').click();
  // Puts focus outside the tabs, so that the return to Console Logs has to bring it back to the
  // search field.
  await app.button(/^Network offline/).click();
  await tab('Console Logs').click();
  await untilTypingThere();
  await chooseTheme(app.page, 'light');
  await app.button('Apps').hover();
  await app.until(
    `getComputedStyle(document.querySelector('.orvel-tab:hover')).backgroundColor`,
    'rgba(255, 255, 255, 0.42)',
  );
  await chooseTheme(app.page, 'dark');
  assert.equal(await search.inputValue(), 'initialization');
  await search.clear();
  await press('Control+h');
  await untilRoute('');
});

test('the fragment navigates, back and forward work, and a bad route leaves a way home', async () => {
  // Slashes at the ends and the capital letter are accepted, and the address is rewritten to the
  // route that the app uses.
  await app.page.evaluate(`location.hash = '/Contacts/'`);
  await untilRoute('identity/people');
  await app.goTo('console-logs?find=a b');
  await untilRoute('console-logs?find=a+b');
  await app.page.evaluate('history.back()');
  await untilTabs('Apps', 'Console Logs', 'Identity*');
  // The second step back reaches the launcher. That holds only if the rewritten address replaced
  // '/Contacts/' in the history; as an entry of its own, the raw form would be met here.
  await app.page.evaluate('history.back()');
  await untilRoute('');

  // A single plain name is looked up as a table, while the second address fails as a route. Both
  // failures end up in one New Tab.
  await app.goTo('no-such-table');
  await app.see('Table not found for path: "no-such-table"');
  await app.goTo('No/such route');
  await app.see('Unrecognized route: No/such route');
  await untilTabs('Apps', 'Console Logs', 'Identity', 'New Tab*');
  await reviewScreen(app.page, 'route-error');
  assert.equal(await app.page.evaluate('OrvelUI.mainContentPath()'), 'No/such route');
  await app.link('Home').click();
  await app.button('Close New Tab').click();
  await untilTabs('Apps*', 'Console Logs', 'Identity');
});

test('an invite link lands on the accept route, and its token never stays in the address', async () => {
  await app.host.call('openUrl', `orvel://i#${contactInviteFrom('Ann')}`);
  await untilRoute('identity/activity/accept');
  await app.see('Connect with Ann');

  // untilRoute compares the complete fragment, so it passes only once the token has left the
  // address. Here the invite reaches a page that is already running.
  await app.page.evaluate(`location.hash = 'invite=${contactInviteFrom('Bob')}'`);
  await app.see('Connect with Bob');
  await untilRoute('identity/activity/accept');

  await app.goTo('console-logs');
  // replaceState fires no hashchange event, so the running page is not told of the invite. The
  // reload then tests a start with the token already in the address.
  await app.page.evaluate(`history.replaceState(null, '', '#invite=${contactInviteFrom('Cat')}')`);
  await app.reload();
  await untilRoute('identity/activity/accept');
  await app.see('Connect with Cat');
});

test('at the width of a phone the tabs are in a menu, newest first', async () => {
  await app.page.setViewportSize({ width: 992, height: 800 });
  // The launcher is listed in the menu but not counted: two tabs, three entries.
  await app.button('Menu, 2 tabs').click();
  assert.deepEqual(await app.page.locator('.dropdown-item:visible').allInnerTexts(), [
    'Apps',
    'Identity',
    'Console Logs',
  ]);
  await reviewScreen(app.page, 'phone-menu', { widths: [390] });
  await app.button('Close Identity').click();
  await app.button('Menu, 1 tab').waitFor();
  await press('ArrowDown');
  await untilFocused('Apps');
  await press('ArrowUp', 'ArrowUp', 'Enter');
  await untilFocused('Menu, 1 tab');
  await app.page.getByRole('heading', { name: 'Console Logs' }).waitFor();

  // Focus came back to the menu button with the last choice, so Enter opens the menu again. The
  // click outside must then close it, and 'detached' asks that its entries leave the page, not
  // merely become hidden.
  await press('Enter');
  await app.page.mouse.click(100, 600);
  await app.button('Apps').waitFor({ state: 'detached' });
  await app.button(/^Network offline/).click();
  await reviewScreen(app.page, 'network-popover', { widths: [390] });
  // Later tests count on this size, for instance where the maximized console must be 1280 wide.
  await app.page.setViewportSize({ width: 1280, height: 800 });
});

test('the operator console opens, docks and resizes without rebuilding the tabs', async () => {
  await runFromPalette('+ console');
  const search = app.page.getByRole('searchbox', { name: 'Search', exact: true });
  await app.button('Open Console (Ctrl+`)').waitFor();
  // Another marker: the last line of the test expects it to survive opening, docking, resizing and
  // maximizing.
  await search.fill('o');
  await reviewScreen(app.page, 'console-collapsed');
  await press('Control+Backquote');
  assert.equal((await consoleBox()).height, 300);
  await reviewScreen(app.page, 'console-bottom');

  const divider = app.page.getByRole('separator', { name: 'Resize the console' });
  async function dragTo(x: number, y: number): Promise<void> {
    await divider.hover();
    await app.page.mouse.down();
    await app.page.mouse.move(x, y, { steps: 3 });
    await app.page.mouse.up();
  }
  // Letting go at 790 in a window 800 high would leave about 10 pixels, so the height is held at
  // its minimum of 120.
  await dragTo(600, 790);
  await app.until('OrvelUI.operatorConsolePanel().bottomHeight', 120);

  await app.button('Dock left').press('Enter');
  // The mouse stops near 503 and one ArrowRight brings the width to 520, so drag and key work on
  // the same size. The restart test expects this 520 again.
  await dragTo(503, 400);
  await divider.press('ArrowRight');
  await eventually(async () => {
    const { x, width } = await consoleBox();
    assert.deepEqual([x, width], [0, 520]);
  });
  await reviewScreen(app.page, 'console-left');

  await app.button('Maximize').click();
  assert.equal((await consoleBox()).width, 1280);
  assert.ok(await app.button('Dock right').isDisabled());
  await app.button('Restore').click();
  assert.equal(await search.inputValue(), 'o');
});

test('a person creates a group by keyboard and lands in it', async () => {
  await app.button('Current group: Personal').press('Enter');
  // Up from the freshly opened menu reaches the entry that creates a group.
  await press('ArrowUp', 'Enter');
  // A name of blanks alone counts as empty: Enter does not submit it and Create stays disabled.
  await app.page.keyboard.type('  ');
  await press('Enter');
  assert.ok(await app.button('Create').isDisabled());
  await press('Escape');
  await untilFocused('Current group: Personal');

  await press('Enter', 'ArrowUp', 'Enter');
  await app.page.keyboard.type(' Engine Room ');
  // The counter includes the blanks at both ends, 11 + 2 = 13, whereas the group is later found
  // under the trimmed name.
  await app.see('13/100 characters');
  await reviewScreen(app.page, 'create-group');
  await press('Tab', 'Backspace');
  await app.reloadBy(() => press('Enter'));
  await app.button('Current group: Engine Room').click();
  await reviewScreen(app.page, 'group-menu', { widths: [1280] });
  await press('Escape');
  await untilTabs('Apps*');
  await untilRoute('');
  // The whole list is compared, so exactly one group exists here, founded by this user; Personal
  // is not in it.
  await app.until(
    'globals.groups().map(({ name, iconClassName, founderUserId }) => [name, iconClassName, founderUserId])',
    [['Engine Room', 'bi-people-fill', app.user.userId]],
  );
});

test("each group's tabs and route, the layout and the console outlive a switch and a restart", async () => {
  await app.goTo('settings');
  await app.goTo('variables?of=group');
  // Personal must show the tabs it was left with, not the two just opened in Engine Room.
  await switchTo('Personal');
  await untilTabs('Apps', 'Console Logs*');
  await untilRoute('console-logs');
  await switchTo('Engine Room');

  await app.restart();
  await app.button('Current group: Engine Room').waitFor();
  await untilTabs('Apps', 'Settings', 'Variables*');
  await untilRoute('variables?of=group');
  const { x, width } = await consoleBox();
  assert.deepEqual([x, width], [0, 520]);
  await switchTo('Personal');
  await untilTabs('Apps', 'Console Logs*');
});

test('the full-screen layout shows one screen at a time, and switches groups too', async () => {
  await app.goTo('settings');
  await app.page.getByRole('tab', { name: 'Appearance' }).click();
  await app.button('Layout: Tabs + Console').click();
  await reviewScreen(app.page, 'layout-picker');
  await app.button(/^Full-screen/).click();
  await app.page.getByRole('heading', { name: 'Settings' }).waitFor();
  await runFromPalette('tools');
  // Read from the app's state instead of the strip. Tools has taken the place of Settings, whereas
  // under the tabs layout at the end of this test it opens beside the others.
  await app.until('OrvelUI.activeTabs().map(({ title }) => title)', [
    'Apps',
    'Console Logs',
    'Tools',
  ]);
  await reviewScreen(app.page, 'full-screen');
  await switchTo('Engine Room');
  await app.page.getByRole('heading', { name: 'Variables' }).waitFor();

  // An unknown layout name must fall back to one with a tab strip, or untilTabs would find no
  // labels.
  await app.page.evaluate(`OrvelUI.setRootLayout('no-such-layout')`);
  await runFromPalette('tools');
  await untilTabs('Apps', 'Settings', 'Variables', 'Tools*');
});

test('without its host the shell stays usable and says so, and it heals without a reload', async (context) => {
  const link = await app.takeLink();
  // Restores the link even if an assertion fails while it is cut. After a good run restore is
  // called twice.
  context.after(link.restore);
  // A reload would wipe this property from window, so finding it later shows that the page healed
  // in place.
  await app.page.evaluate('window.isSamePage = true');
  await link.cut();
  await app.button('Network status unavailable').click();
  await app.see('Network diagnostics are temporarily unavailable.');
  await app.button('Close Tools').click();
  await untilTabs('Apps', 'Settings', 'Variables*');

  link.restore();
  await app.button(/^Network offline/).waitFor();
  assert.equal(await app.page.evaluate('window.isSamePage'), true);
  // The restart shows that closing Tools, done while the link was cut, was stored after all.
  await app.restart();
  await untilTabs('Apps', 'Settings', 'Variables*');
});

test('a failing overlay takes nothing else along, and spoilt stored tabs do not stop the start', async () => {
  await app.page.evaluate(`
    OrvelUI.registerGlobalOverlay('a', () => { throw new Error('broken'); });
    OrvelUI.registerGlobalOverlay('b', () => 'The second overlay.');`);
  await app.see('The second overlay.');
  // Registering 'a' again replaces the broken overlay and puts it last, which is why its text
  // comes after that of 'b'.
  await app.page.evaluate(`OrvelUI.registerGlobalOverlay('a', () => 'The mended one.')`);
  await app.see('The second overlay.The mended one.');

  // The bad entries stand before the good ones, so loading has to step over each of them instead
  // of giving up at the first.
  await app.page.evaluate(`{
    const stored = OrvelSDK.groupDeviceVar('activeTabs');
    stored([null, { tabId: 7 }, ...stored().slice(0, 2)]);
  }`);
  await app.restart();
  await untilTabs('Apps', 'Settings', 'Variables*');
});

test('a screen that holds up the window does not do so again after a restart', async () => {
  // The loop never ends by itself, so the promise rejects when the page goes away. Catching that
  // here keeps it from becoming an unhandled rejection.
  const hung = app.page.evaluate('for (;;);').catch(() => {});
  await eventually(() => assert.match(app.host.output, /The UI stopped responding/));
  await app.stop();
  await hung;
  await app.startAgain();
  // The tabs are kept but the launcher is active, so the screen that hung is not opened again. The
  // ordinary restart below does return to the active tab.
  await untilTabs('Apps*', 'Settings', 'Variables');
  await app.goTo('variables?of=group');
  await app.restart();
  await untilTabs('Apps', 'Settings', 'Variables*');
});

test('after a reload the tabs stand where they stay, beside the name of the group', async () => {
  // Runs at the start of every later page load and notes the first tab's horizontal position in
  // each animation frame.
  await app.page.addInitScript(() => {
    const places = new Set<number>();
    Object.assign(window, { places });
    (function look() {
      const tab = document.querySelector('.orvel-tab');
      if (tab) places.add(tab.getBoundingClientRect().x);
      requestAnimationFrame(look);
    })();
  });
  await app.reload();
  await app.button(/^Current group/).click();
  await app.button('Personal').waitFor();
  await press('Escape');
  // One position means that the tab never shifted. Zero would fail too, as no tab would have been
  // seen.
  assert.equal(await app.page.evaluate('places.size'), 1);
});

test("neither a group's icon nor a tab's title can take the window", async () => {
  await app.page.evaluate(`{
    const groups = OrvelSDK.Groups(userContext.userDataContext);
    const iconClassName = 'orvel-switching-cover bi-star';
    groups.get(userContext.currentlyActiveGroupId()).then((row) => groups.signAndSave({ ...row, iconClassName }));
  }`);
  // Of the two stored classes only the icon's own survives; the other must not reach the element.
  await app.until(`document.querySelector('.orvel-group-button i').className.trim()`, 'bi bi-star');

  // An Error object stands in for a title that is not a string; it is shown in its text form.
  await app.page.evaluate('OrvelUI.updateActiveTabTitle(new Error("No title"))');
  await untilTabs('Apps', 'Settings', 'Error: No title*');
});

test("the indicator shows the user's second device for as long as it is connected", async (context) => {
  const second = await startApp({ user: app.user });
  context.after(() => second.stop());
  await second.host.call('connect', await app.host.call('address'));
  await app.button(/^Network synced; 1 active connection; 2 groups connected/).click();
  await app.page.getByRole('dialog').getByRole('listitem').getByText('Ada Lovelace').waitFor();
  await reviewScreen(app.page, 'network-connected', { widths: [1280] });
  await second.button('Current group: Personal').click();
  // The group was created on the first device, so its name here shows that it has synced.
  await second.button('Engine Room').waitFor();

  await second.stop();
  await app.see('No connected devices');
  await app.button('Use Invite').click();
  await untilRoute('identity/activity/accept');
});

test('the active tab stays in sight, also after a reload and as its title grows', async () => {
  await app.page.evaluate(`{
    const tabs = Array.from({ length: 12 }, (_, n) => ({
      ...OrvelUI.activeTabs()[0], tabId: 'tab' + n, packageId: 'system-apps', path: 'tools', title: 'Tab number ' + n }));
    OrvelUI.activeTabs(tabs);
    OrvelUI.activeTabId('tab11');
  }`);
  // The close button is measured because it sits at the tab's right end: if its right edge is
  // within the row, the end of the tab is too.
  const untilClosable = () =>
    app.until(
      `document.querySelector('.orvel-tab-active .orvel-tab-close').getBoundingClientRect().right
        <= document.querySelector('.orvel-tab-row').getBoundingClientRect().right`,
      true,
    );
  await untilClosable();
  // Without this wait the reload could come before the new tabs are stored.
  await app.page.evaluate('OrvelSDK.waitForVariableWrites()');
  await app.reload();
  await untilClosable();
  await app.page.evaluate(`OrvelUI.updateActiveTabTitle('A title that has grown')`);
  // The new title must be on screen first, or the check below could pass on the old, shorter tab.
  await app.button('A title that has grown').waitFor();
  await untilClosable();
  await reviewScreen(app.page, 'many-tabs', { widths: [1280] });
});

test('the Tab key goes on into an app that was just opened', async () => {
  await runFromPalette('settings');
  const firstThere = app.page.getByRole('tab', { name: 'User' });
  await firstThere.waitFor();
  // A single Tab must reach the first control of the new screen, wherever the closing palette left
  // the focus.
  await press('Tab');
  await firstThere.and(app.page.locator(':focus')).waitFor();
});
