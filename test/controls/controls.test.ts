/*
 * Drives the scenes in a real browser and checks what a user would see, hear or cause. Each test
 * mounts a scene with `show`, works it by mouse and keyboard, and compares texts, focus or the
 * values that the scene has told. `expectEqual` is given functions so that it can ask again until
 * the page has caught up. The tests share one `page`, save for the one about questions, so a
 * changed window size has to be put back. Records are read and mocked on this side, in the same
 * tables that the controls in the page write to.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { type PeerType, PeerTypes } from '../../sdk/data/peer-types';
import { getUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { newid } from '../../sdk/util/ids';
import { captureErrors } from '../support/console';
import { reviewScreen } from '../support/page-checks';
import {
  dialogs,
  expectEqual,
  expectFocus,
  expectTexts,
  expectTold,
  find,
  host,
  inspect,
  page,
  passTime,
  press,
  show,
  userContext,
} from './stage';

const options = find('option');
const type = (typed: string) => page.keyboard.type(typed);
const typeRow = (name: string): PeerType => ({
  peerTypeId: newid(),
  name,
  schema: { type: 'none', fields: [] },
});
const expectValue = (input: Locator, value: string) => expectEqual(() => input.inputValue(), value);
/**
 * The function runs inside the browser and cannot see this scope, so `top` is passed along as its
 * argument. The browser limits it to the scroll range, so 1e6 means the far end.
 */
const scrollTo = (selector: string, top: number) =>
  page.locator(selector).evaluate((element, top) => element.scrollTo({ top }), top);

test('inputs write their observables, a tooltip opens, and a trust level is stored', async () => {
  const userId = newid();
  await show('Widgets', { userId });
  await find('checkbox', 'Urgent').check();
  // An emptied number field writes 0, not an empty text or null.
  await find('spinbutton', 'Count').fill('');
  await expectTexts(page.locator('output'), '[true,0]');
  await expectTexts(
    page.locator('.hstack > .badge'),
    'Self',
    'Known',
    'New Device',
    'Unknown',
    'Malicious',
    'Unknown',
  );

  await press('Tab', 'Enter');
  await expectTexts(find('dialog').locator('strong'), 'count');
  await inspect('tooltip');
  await page.mouse.click(900, 600);
  await expectTexts(find('dialog'));

  await find('button', 'Unknown').click();
  await expectTexts(
    find('listitem'),
    'Malicious',
    'Untrusted',
    'Unknown',
    'New User',
    'Known',
    'Trusted',
    'Self (full remote contract access)',
  );
  await inspect('trust');
  await find('button', 'Trusted').click();
  await expectTold(50);
  await expectTexts(find('button', 'Trusted'), 'Trusted');
  assert.equal(await getUserTrustLevel(userContext.userDataContext, userId), 50);
  await find('button', 'Trusted').first().click();
  await find('button', 'Self (full remote contract access)').click();
  await expectTold(50, 100);
});

test('tabs keep their panes, render a lazy one late, and open on the route’s or the last used one', async () => {
  const shownTab = page.getByRole('tab', { selected: true });
  await show('Widgets', { userId: newid() });
  await find('textbox', 'Note').fill('kept');
  assert.equal(await page.getByLabel('Version', { exact: true }).count(), 0);
  // From the first tab the arrow wraps round to the last, Versions.
  await find('tab', 'Info').press('ArrowLeft');
  await find('textbox', 'Version').fill('kept too');
  await find('tab', 'Info').click();
  await expectValue(find('textbox', 'Note'), 'kept');
  await find('tab', 'Versions').click();
  await expectValue(find('textbox', 'Version'), 'kept too');

  await show('Widgets', { userId: newid() });
  await expectTexts(shownTab, 'Versions');
  // Versions is still the last used tab, so Info opens because the route comes first. `INFO` also
  // shows that case does not matter.
  await page.evaluate(`mainContentPath('packages/x?tab=INFO')`);
  await show('Widgets', { userId: newid() });
  await expectTexts(shownTab, 'Info');
});

test('the save button saves, discards and deletes a real record, and tells each failure', async (context) => {
  captureErrors(context);
  const row = typeRow('Colour');
  const [name, save] = [find('textbox', 'Name'), find('button', 'Save Changes')];
  const choose = async (entry: string) => {
    await find('button', 'Toggle Dropdown').click();
    await find('button', entry).click();
  };
  await page.evaluate(`mainContentPath('peer-types/${row.peerTypeId}')`);
  await show('Record', { row });
  await name.fill('Never saved');
  await choose('Discard Changes');
  await expectEqual(() => save.isDisabled(), true);

  // Hue is saved and Tint is not, so the discard must lead back to Hue, the last saved name, and
  // not to the Colour that the record began with.
  await name.fill('Hue');
  await save.click();
  await expectEqual(() => save.isDisabled(), true);
  await name.fill('Tint');
  await find('button', 'Toggle Dropdown').press('Enter');
  await expectTexts(find('listitem'), 'Discard Changes', 'Copy', '', 'Remove');
  await inspect('save');
  await press('ArrowDown', 'Enter');
  await expectValue(name, 'Hue');
  await expectEqual(() => save.isDisabled(), true);

  await passTime(100); // a discard clears the changes once more

  const refuse = () => Promise.reject(new Error('full'));
  // Both methods are replaced on the table itself, so a save or delete in the page reaches
  // `refuse`. Each `mock` is kept to restore the real method for the last step.
  const refusals = (['save', 'delete'] as const).map(
    (method) => context.mock.method(PeerTypes(), method, refuse).mock,
  );
  await name.fill('Shade');
  dialogs.length = 0;
  await save.click();
  await expectEqual(() => dialogs.length, 1);
  await choose('Remove');
  await expectEqual(
    () => dialogs.map((text) => text.replace(/: .*full$/, '')),
    ['Save failed', 'Are you sure you want to remove this?', 'Remove failed'],
  );
  await expectEqual(() => save.isEnabled(), true);

  for (const refusal of refusals) refusal.restore();
  await choose('Remove');
  await expectEqual(() => page.evaluate('mainContentPath()'), 'peer-types');
  assert.equal(await PeerTypes().get(row.peerTypeId), undefined);
});

/**
 * Has a right-to-left word, a path of 1020 characters without a space, and enough words to make
 * the box scroll.
 */
const LONG_TEXT = `Could not save שלום: ${'a/very/long/path/'.repeat(60)}\n${'and some words '.repeat(60)}end`;

test('a question has the keyboard for itself, and the next one waits for its answer', async (context) => {
  const asking = await host.openPage(); // in the other, every box is closed as it comes
  context.after(() => asking.close());
  // All three boxes are asked for in one click, so they have to queue up. The page script is a
  // string, which is why the long text goes in as a JSON literal.
  await asking.evaluate(`show('Board', {}).then(() => {
    const button = document.querySelector('button');
    button.onclick = async () => {
      window.answers = await Promise.all([ask('One?'), ask('Two?'), tell(${JSON.stringify(LONG_TEXT)})]);
    };
    button.focus();
  })`);
  const { keyboard } = asking;
  const expectBox = (name: string, text: string) =>
    expectTexts(asking.getByRole('alertdialog', { name }).locator('p'), text);
  // Enter goes down and stays down: the keydown alone clicks the button and brings the box up. The
  // second `down` is then a key repeat, and neither it nor the release may answer the question.
  await keyboard.down('Enter');
  await expectBox('Question', 'One?');
  await reviewScreen(asking, 'controls-question');
  await keyboard.down('Enter'); // it is still held
  await keyboard.up('Enter');
  await expectBox('Question', 'One?');
  await asking.getByRole('button', { name: 'OK' }).hover();
  await asking.mouse.down({ clickCount: 2 }); // the second click of a double-click that has brought it up
  await asking.mouse.up({ clickCount: 2 });
  await expectBox('Question', 'One?');
  await keyboard.press('Enter');
  await expectBox('Question', 'Two?');
  await keyboard.press('Escape');
  await expectBox('Message', LONG_TEXT);
  await reviewScreen(asking, 'controls-long-message');
  // A box that scrolled down to a focused button would hide the beginning of its message.
  const isReadFromTop = `document.querySelector('dialog').scrollTop === 0`;
  assert.equal(await asking.evaluate(isReadFromTop), true);
  await keyboard.press('PageDown');
  await expectEqual(() => asking.evaluate(isReadFromTop), false);
  await keyboard.press('Enter');
  await expectEqual(() => asking.evaluate('answers'), [true, false, undefined]);
  assert.equal(
    await asking.evaluate(`document.activeElement === document.querySelector('button')`),
    true,
  );

  // As in a field where Enter creates something: the box is there before the press has ended.
  await asking.evaluate(`document.querySelector('button').onkeydown = () => void tell('Failed')`);
  await keyboard.press('Enter');
  // The release of that same press must leave the box open; it takes the next press to close it.
  await expectBox('Message', 'Failed');
  await keyboard.press('Enter');
  await expectTexts(asking.getByRole('alertdialog'));
});

test('a list screen fills, loads more on scrolling, searches, and creates', async () => {
  const rows = find('link');
  // Starting at 10 keeps the numbers at two digits, so order by name equals order by number, from
  // Type 10 to Type 74.
  const names = Array.from({ length: 65 }, (_, index) => `Type ${index + 10}`);
  await PeerTypes().bulkSave([
    ...names.map(typeRow),
    typeRow('Wild pear'),
    { ...typeRow('Zest'), description: 'wild pear' },
  ]);
  await show('Types');
  await expectTexts(rows, ...names.slice(0, 50));
  await inspect('list');
  await expectEqual(async () => {
    await scrollTo('.orvel-list-container', 1e6);
    return rows.count();
  }, 67);

  await expectFocus(find('textbox', 'Search or create types'));
  // Enter after mere spaces must create nothing: `expectTold` below would otherwise find an entry
  // before `pear wild`.
  await type('  \n');
  await type('pear wild');
  await expectTexts(rows, 'Wild pear', 'Zest');
  await page.keyboard.up('Enter'); // pressed elsewhere, as in the palette
  await expectValue(find('textbox'), '  pear wild');
  await press('Enter');
  await expectTold('pear wild');
  await expectValue(find('textbox'), '');
});

test('a list whose page fails waits for a scroll before it asks again', async () => {
  await show('Numbers', { failsAt: 20 });
  await expectTold(0, 10, 20);
  await passTime(100);
  await expectTold(0, 10, 20);
  await scrollTo('#scrollableDiv', 1e6);
  // The scroll asks for 20 again, which now succeeds because the scene fails it once; 30 and 40
  // follow from the same scroll.
  await expectTold(0, 10, 20, 20, 30, 40);
});

test('a history opens at its newest item, grows upwards, and takes a new item at the bottom', async () => {
  const items = find('paragraph');
  await show('History');
  await expectEqual(() => items.count(), 20);
  // The scroll position runs backwards here: 0 is the newest end at the bottom, and older items
  // lie at negative values.
  await scrollTo('#history', -1e6);
  await expectEqual(() => items.count(), 30);
  await scrollTo('#history', 0);
  await page.evaluate('probe.act()');
  await expectEqual(() => items.first().textContent(), '-1');
  const [newest, older] = [await items.nth(0).boundingBox(), await items.nth(1).boundingBox()];
  assert.ok(older!.y > 0 && older!.y < newest!.y && newest!.y < 316);
});

test('a sortable list is reordered by dragging and by keys, and hands items to a list that takes them', async () => {
  const itemsOf = (name: string) => find('list', name).getByRole('listitem');
  async function drag(
    name: string,
    target: Locator,
    hasArrived: () => Promise<boolean>,
    amidThat?: () => Promise<unknown>,
  ) {
    await find('button', `Move ${name}`).hover();
    await page.mouse.down();
    const { x, y, height } = (await target.boundingBox())!;
    let jitter = 0;
    // Each try shifts the pointer by one pixel, between 30 and 31 from the target's left edge, so
    // that the list keeps getting moves until it has made room. The mouse button is released after
    // that.
    await expectEqual(async () => {
      await page.mouse.move(x + 30 + (jitter++ % 2), y + height / 2);
      return hasArrived();
    }, true);
    await amidThat?.();
    await page.mouse.up();
  }
  await show('Board');
  await drag(
    'Apple',
    page.locator('#apricot'),
    async () => (await itemsOf('Left').nth(1).textContent()) === 'Apple',
  );
  // Halfway between its new neighbours: (220 + 100) / 2 = 160.
  await expectTold(['Apple', 160]);
  await expectTexts(itemsOf('Left'), 'Apricot', 'Apple', 'Banana', 'Grape');
  await page.evaluate(`{
    window.heard = [];
    for (const region of document.querySelectorAll('[aria-live=polite]')) {
      const listen = new MutationObserver(() => heard.push(region.textContent));
      listen.observe(region, { childList: true, characterData: true, subtree: true });
    }
  }`);
  await find('button', 'Move Apple').focus();
  await press('ArrowDown');
  await expectTexts(itemsOf('Left'), 'Apricot', 'Banana', 'Apple', 'Grape');
  await press('ArrowDown', 'ArrowDown');
  await expectEqual(() => page.evaluate('heard'), ['3 of 4', '4 of 4', '4 of 4']);
  // Apple's first step down leads between Banana and Grape, both at 100, where no number is free.
  // Banana and Apple are therefore spread between Apricot at 220 and Grape at 100 in steps of 40:
  // 180 and 140. The step past Grape gives 100 - 10000 = -9900, and the third press moves nothing,
  // so it tells nothing.
  const told = [
    ['Apple', 160],
    ['Banana', 180],
    ['Apple', 140],
    ['Apple', -9900],
  ];
  await expectTold(...told);

  await drag('Banana', find('list', 'Right'), async () => (await itemsOf('Right').count()) === 1);
  await expectTexts(itemsOf('Left'), 'Apricot', 'Grape', 'Apple');
  await expectTexts(itemsOf('Right'), 'Banana');

  // Somebody else deletes the first one meanwhile.
  await drag(
    'Grape',
    page.locator('#apple'),
    async () => (await itemsOf('Left').nth(2).textContent()) === 'Grape',
    () => page.evaluate('probe.act("apricot")'),
  );
  // Grape lands below Apple: -9900 - 10000 = -19900. Apricot must not return with the drop, though
  // it was there when the drag began.
  await expectTold(...told, ['Grape', -19_900]);
  await expectTexts(itemsOf('Left'), 'Apple', 'Grape');
});

test('the grid sorts by several columns, and holds its order while it is edited', async () => {
  const expectOrder = (ids: string) => expectTexts(page.locator('[data-grid-col="0"]'), ...ids);
  const sortBy = (name: RegExp, ...modifiers: 'Shift'[]) =>
    find('button', name).click({ modifiers });
  await show('Orders');
  // Ascending, descending, unsorted. Crate 2 comes before Crate 10, so digits are compared as
  // numbers; the last two orders happen to be equal.
  for (const order of ['CBA', 'ABC', 'ABC']) {
    await sortBy(/^Name/);
    await expectOrder(order);
  }
  // C has 1, while A and B tie at 2 and keep their stored order. Name as a second key then turns
  // the tie round, as Crate 2 precedes Crate 10.
  await sortBy(/^Count/);
  await expectOrder('CAB');
  await sortBy(/^Name/, 'Shift');
  await expectOrder('CBA');
  await expectTexts(page.locator('[aria-sort=ascending]'), 'Count ↓1');

  await find('textbox', 'Count — C').fill('10');
  await expectTexts(page.locator('tfoot .fw-bold'), '14');
  // C with 10 now belongs last, but the rows stay put while the focus is in the grid. Leaving it
  // sorts them: B and A with 2, then C.
  await expectOrder('CBA');
  await find('textbox', 'Elsewhere').focus();
  await expectOrder('BAC');
});

test('the grid is worked by keyboard like a spreadsheet', async () => {
  await show('Orders');
  // No fruit has the id `quince`, so the cell names the stored value instead of looking empty.
  await expectValue(find('combobox', 'Fruit — B'), 'Unavailable (quince)');
  await find('textbox', 'Name — A').focus();
  // Each step goes on from the cell that the one before it reached. Left and right move the caret
  // within a text first and leave the cell at its edge. Going left from Name — B passes over the
  // read-only No. column to Paid — A, the end of the row above. Enter leads on to the name in the
  // next row, and past the last row a new one, D, is added.
  for (const [keys, label] of [
    ['Home ArrowRight', 'Name — A'],
    ['End ArrowRight', 'Count — A'],
    ['ArrowDown', 'Count — B'],
    ['ArrowLeft ArrowLeft', 'Paid — A'],
    ['Space ArrowUp Enter', 'Name — B'],
    ['ArrowRight ArrowRight ArrowDown ArrowDown', 'Fruit — B'],
    ['Enter Enter', 'Name — C'],
    ['Enter Enter', 'Name — D'],
  ] as const) {
    await press(...keys.split(' '));
    await expectFocus(page.getByLabel(label, { exact: true }));
  }
  await expectTexts(find('alert'), 'D: It needs a name');
  await find('button', 'Clear Fruit — A').click();
  await expectTold(true, 'apricot', '');
  await find('button', 'Show Fruit — A choices').click();
  await press('ArrowUp');
  await inspect('grid');
  await press('Tab');
  await expectValue(find('combobox', 'Fruit — A'), 'Grape');
  await expectFocus(page.getByLabel('Due — A'));
});

test('a cell shows what is typed into its middle until it is left, however late that is saved', async () => {
  const changesFromOutside = { name: 'Chest', count: '7', due: '2029-01-01' };
  // Home puts the caret in front, so `13` typed before `2` gives `132`. The date is filled part by
  // part: month, day, year.
  for (const [label, typed, shown, shownAfterwards] of [
    ['Due — A', '12252031', '2031-12-25', changesFromOutside.due],
    ['Name — A', 'Big ', 'Big Crate 10', changesFromOutside.name],
    ['Count — A', '13', '132', changesFromOutside.count],
  ] as const) {
    await show('Orders', { saveMs: 50 });
    const cell = page.getByLabel(label, { exact: true });
    await cell.focus();
    await press('Home');
    await type(typed);
    assert.equal(await cell.inputValue(), shown);
    // Outlasts the 50 ms of each save, so all of them have landed. Neither they nor the change
    // from outside may alter the cell while it has the focus; once left, it shows what is stored.
    await passTime(100);
    await page.evaluate(`probe.act(${JSON.stringify(changesFromOutside)})`);
    assert.equal(await cell.inputValue(), shown);
    await find('textbox', 'Elsewhere').focus();
    await expectValue(cell, shownAfterwards);
  }
});

test('a combobox shows only the newest answer of its loader, or why it has none', async () => {
  const [input, list] = [find('combobox', 'Fruit'), find('listbox', 'Fruit choices')];
  await show('Combobox', { top: 720 });
  await input.press('ArrowDown');
  await expectTexts(list, 'Type at least 1 characters');
  await input.fill('a');
  // Waits until the search for `a` has begun. Filled in at once, `ap` could replace it within the
  // 20 ms debounce, and no late answer would come.
  await expectTold('a');
  await input.fill('ap');
  await expectTexts(options, 'Apple', 'Apricot', 'Grape');
  // Longer than the 300 ms of the first search, whose answer holds all four fruits. The count must
  // stay at 3.
  await passTime(350);
  assert.equal(await options.count(), 3);
  const [listBox, inputBox] = [await list.boundingBox(), await input.boundingBox()];
  assert.equal(Math.round(listBox!.y + listBox!.height), Math.round(inputBox!.y));
  await options.nth(1).click();
  await expectValue(input, 'Apricot');

  for (const [query, status] of [
    ['ap!', 'The orchard is closed'],
    ['x', 'No matches'],
  ] as const) {
    await input.fill(query);
    await expectTexts(list, status);
    await press('Enter', 'Escape');
    await expectValue(input, 'Apricot');
  }
});

test('a typeahead picks several up to its limit, or one that must be removed first', async () => {
  const [input, badges] = [find('combobox'), page.locator('.badge')];
  await show('Picker', { multiSelect: true, maxSelections: 2 });
  await input.fill('ap');
  await expectTexts(options, 'Apple', 'Apricot', 'Grape');
  await press('Enter', 'Tab');
  await input.fill('ap');
  await expectTexts(options, 'Apricot', 'Grape');
  await press('ArrowUp');
  await inspect('typeahead');
  await press('Enter');
  await input.fill('ban');
  // Two are picked already, so the click on Banana must add nothing.
  await options.click();
  await expectTexts(badges, 'Apple', 'Grape');
  for (const query of ['kiwi', 'ban!']) {
    // Brings a real option up first, so that the next query has something to clear away. A failing
    // search ends in the same words as an empty one.
    await input.fill('ban');
    await expectTexts(options, 'Banana');
    await input.fill(query);
    await expectTexts(page.getByText('No results found'), 'No results found');
  }
  await input.fill('');
  await press('Backspace');
  await expectTexts(badges, 'Apple');

  await show('Picker');
  await input.fill('ban');
  await expectTexts(options, 'Banana');
  await press('Enter');
  // A single choice blocks the field until it is removed, and the focus then returns there.
  assert.ok(await page.getByPlaceholder('Selection made').isDisabled());
  await find('button', 'Remove').press('Enter');
  await expectFocus(input);
});

test('sections stand at the side of a wide window and across the top of a narrow one', async () => {
  const width = async () => (await find('navigation', 'Sections').boundingBox())?.width;
  await show('Sections');
  await inspect('sections');
  await find('button', 'Groups').press('Enter');
  await expectTexts(page.locator('[aria-current=page]'), 'Groups');
  await expectEqual(width, 220);
  await page.setViewportSize({ width: 800, height: 800 });
  await expectEqual(width, 768);
  // The page is shared with the other tests, so the wide window is put back.
  await page.setViewportSize({ width: 1280, height: 800 });
});

test('the scanner reads on past a refused code, reports one, and lets the camera go', async () => {
  const film = (text: string) => page.evaluate(`probe.act('${text}')`);
  // Draws the code again on each try, since the canvas stream gets its frames from painting.
  const filmUntil = (text: string, ...told: string[]) =>
    expectEqual(() => film(text).then(() => page.evaluate('probe.told')), told);
  await show('Scanner');
  await filmUntil('other', 'saw other');
  await inspect('scanner');
  await filmUntil('orvel:1', 'saw other', 'saw orvel:1', 'orvel:1');
  // `false` is the state of the stream: one accepted code is enough for the scanner to stop the
  // camera.
  assert.equal(await film('orvel:2'), false);

  await show('Scanner', { failure: 'NotAllowedError' });
  await expectTold('Camera access was denied.');
  await show('Scanner', { failure: 'NotFoundError' });
  await expectTold('Could not open the camera.');
});

test('the local network is offered once, and its row says what stands in the way', async () => {
  const state = { permission: 'prompt', desktop: { name: 'Desk' } } as const;
  const expectText = (pattern: RegExp) =>
    expectEqual(async () => pattern.test((await find('main').textContent())!), true);
  await show('LocalNetwork', { state });
  await inspect('local-network');
  await find('button', 'Connect').click();
  await expectTold('connect');
  // The patterns run words together, as in `DeskJoin`, because `textContent` puts nothing between
  // elements. `^Direct` in the first case also shows that the card stays away after Connect,
  // although the state is the same as before.
  for (const [changes, pattern] of [
    [{}, /^Direct on Wi-Fi:Connect to Desk$/],
    [{ cellular: true }, /Connect to DeskJoin your Wi-Fi first$/],
    [{ desktop: undefined }, /No desktop of yours/],
    [{ permission: 'denied' }, /Chrome is blocking/],
    [
      { permission: 'granted', lastResult: { ok: false, message: 'Timed out' } },
      /AllowedTimed out$/,
    ],
    [{ androidBlocked: true }, /^Android may be .*OKDirect on Wi-Fi:Android may be/],
  ] as const) {
    await show('LocalNetwork', { state: { ...state, ...changes } });
    await expectText(pattern);
  }
  await find('button', 'OK').click();
  await expectText(/^Direct on Wi-Fi:/);
  await show('LocalNetwork');
  await expectText(/^$/);
});
