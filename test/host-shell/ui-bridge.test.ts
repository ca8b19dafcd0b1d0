/*
 * Loads one Chromium page and talks to it through the script that uiBridgeScript builds, comparing
 * the answers with what the page holds. The page is set up once, from fixed markup and then a
 * bundle whose output element reports its state as text. Requests go through ask, which returns
 * the raw answer, or run, which insists on a successful one and decodes its value. The tests share
 * the page and need their order: the first installs the bridge, and the inspection expects values
 * that the typing test then changes.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import type { UIStateSnapshot } from '../../sdk/contracts/system/host-shell-shape';
import { fromJSON } from '../../sdk/util/serial-json';
import { findBrowser } from '../../server/desktop/browser/command';
import {
  type UIBridgeOperation,
  type UIBridgeResponse,
  uiBridgeScript,
} from '../../shared/ui-bridge';
import { eventually } from '../support/eventually';

/**
 * Order, nesting and class names matter here, because the inspection test expects selectors and
 * text derived from them literally. The nav is 99 pixels square around a box of 999, so it can
 * scroll both ways.
 */
const MARKUP = `<title>Test</title><main></main>
<div class="_own panel md:wide third">
  <p>Seen <span style="visibility: hidden">unseen</span><style>p {}</style></p>
  <p><a href="https://example.org" title="Link"></a><button disabled>${'x'.repeat(120)}</button></p>
</div>
<select><option value="1">One</option></select>
<i tabindex="-1"></i>
<button id="gone" style="display: none"></button>
<input id="locked" aria-disabled="true" type="file" hidden><input id="file" type="file" hidden>
<section contenteditable>old</section>
<nav style="overflow: auto; width: 99px; height: 99px"><div style="width: 999px; height: 999px"></div></nav>`;

const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: ['--disable-background-networking'],
});
after(() => browser.close());
const page = await browser.newPage();
await page.setContent(MARKUP);
const { outputFiles } = await build({
  entryPoints: ['test/host-shell/page.tsx'],
  bundle: true,
  write: false,
});
await page.addScriptTag({ content: outputFiles[0]!.text });
// The bundle has to have rendered before the first inspection, or its inputs would be absent from
// the lists below.
await page.waitForSelector('output');

/**
 * The operation is a plain string so that a test can also send names outside UIBridgeOperation.
 */
const ask = (operation: string, input?: object) =>
  page.evaluate<UIBridgeResponse>(uiBridgeScript(operation as UIBridgeOperation, input));

/**
 * An action that could not be done still passes the check here: it arrives with ok true and
 * success false inside the value.
 */
async function run<Value>(operation: UIBridgeOperation, input?: object): Promise<Value> {
  const answer = await ask(operation, input);
  assert.ok(answer.ok, JSON.stringify(answer));
  return fromJSON(answer.value);
}
const inspect = (input?: object) => run<UIStateSnapshot>('inspect', input);
const untilOutput = (expected: RegExp) =>
  eventually(async () => assert.match(await page.innerText('output'), expected));

test('the bridge answers once it is installed, and then cannot be replaced', async () => {
  assert.deepEqual(await ask('inspect'), { ok: false, error: 'The Orvel window is still loading' });
  // A throw from the assignments or the delete would fail the test too, so they have to be ignored
  // silently; the requests that follow show that the bridge still works.
  await page.evaluate(
    'installUIBridge(); orvelUIBridge = 1; orvelUIBridge.run = 1; delete window.orvelUIBridge',
  );
  // Every ordinary object inherits toString, so a lookup by name that reached the prototype would
  // wrongly accept it.
  for (const name of ['hover', 'toString']) {
    assert.deepEqual(await ask(name), { ok: false, error: `Unknown UI operation: ${name}` });
  }
  // Browsers throw when a script gives a file input a non-empty value, and that has to come back
  // as an answer with ok false.
  assert.equal((await ask('setText', { selector: '#file', text: 'a' })).ok, false);
});

test('an inspection tells what is visible, with selectors that find it again', async () => {
  await page.evaluate('location.hash = "tools"');
  // The string 'true' does not count as true: the elements compared below carry no rect, unlike
  // those asked for with the boolean.
  const { elements, ...state } = await inspect({ includeRects: 'true' });
  assert.deepEqual(state, {
    url: 'about:blank#tools',
    title: 'Test',
    route: 'tools',
    text: `ab 0 Seen ${'x'.repeat(120)} One old`,
  });
  // Of the four classes, the one with a leading underscore and the last are left out, and the
  // colon is escaped for CSS.
  const row = 'body > div.panel.md\\:wide > p:nth-of-type(2)';
  // The button's 120 characters are cut to 100 here but stay whole in the page text above. The
  // link has no text of its own and shows its title, and the password field comes without a value.
  assert.deepEqual(elements, [
    { tag: 'input', selector: '#a\\.b', type: 'text', value: 'ab', placeholder: 'Name' },
    { tag: 'input', selector: 'body > main > input:nth-of-type(2)', type: 'password' },
    { tag: 'a', selector: `${row} > a`, text: 'Link', href: 'https://example.org/' },
    { tag: 'button', selector: `${row} > button`, text: 'x'.repeat(100), disabled: true },
    { tag: 'select', selector: 'body > select', text: 'One', type: 'select', value: '1' },
  ]);
  for (const { selector, tag, rect } of (await inspect({ includeRects: true })).elements) {
    assert.equal(
      await page.evaluate(`document.querySelector(${JSON.stringify(selector)}).localName`),
      tag,
    );
    // A missing rect would give an empty array and fail, so this demands four whole numbers.
    assert.deepEqual(Object.values(rect ?? {}).map(Number.isInteger), [true, true, true, true]);
  }
});

test('an action that cannot be done says why', async () => {
  // Pasted unquoted into the script, this text would end its string and set window.isOwned. As a
  // selector it is not valid CSS, which is reported as not found.
  const hostile = '"); window.isOwned = true; ("';
  for (const [operation, selector, reason] of [
    ['click', undefined, 'not found'],
    ['click', hostile, 'not found'],
    ['click', '#gone', 'is hidden'],
    ['click', 'p > button', 'is disabled'],
    ['setText', 'select', 'is not an input'],
    ['setText', '#locked', 'is disabled'],
    ['scroll', '#none', 'not found'],
  ] as const) {
    assert.deepEqual(await run(operation, { selector }), {
      success: false,
      error: `Element ${reason}: ${selector ?? ''}`,
    });
  }
  assert.equal(await page.evaluate('window.isOwned'), undefined);
});

test("typing, clicking and scrolling reach the page's own state", async () => {
  // Without clear the text is appended, so 'ab' becomes 'abc'; with clear, further down, it
  // replaces what was there.
  await run('setText', { selector: '#a\\.b', text: 'c', pressEnter: true });
  await run('click', { selector: '#buried' });
  await untilOutput(/^abc 0 input:c Enter:13 buried$/);
  await run('setText', { selector: '#a\\.b', text: 'new', clear: true });
  await untilOutput(/^new /);
  await run('setText', { selector: 'section', text: 'typed', clear: true });
  assert.equal(await page.innerText('section'), 'typed');
  const untilScrolled = (left: number, top: number) =>
    eventually(async () => {
      const offsets = await page.$eval('nav', (nav) => [nav.scrollLeft, nav.scrollTop]);
      assert.deepEqual(offsets, [left, top]);
    });
  // A direction takes the place of y but leaves x in force: from 0, 0 the nav goes to 50, 300 and
  // not to 50, 7.
  await run('scroll', { selector: 'nav', direction: 'down', x: 50, y: 7 });
  await untilScrolled(50, 300);
  await page.$eval('nav', (nav) =>
    nav.setAttribute('style', 'overflow: auto; position: fixed; inset: 0'),
  );
  // Without a selector the nav is still found, as it now fills the window. Going up 999 from 300
  // stops at 0, and left returns to 0 because the default width of 1280 pixels holds the whole 999
  // pixel box.
  await run('scroll', { direction: 'up', amount: 999 });
  await untilScrolled(0, 0);
});

test('a typed password is neither handed out nor to be guessed with a selector', async () => {
  await run('setText', { selector: '[type=password]', text: 'hunter2' });
  // The second word of the output was 0 before and is now the length of the password, 7.
  await untilOutput(/^\w+ 7/);
  // The page copies the typed value into the attribute, so a CSS attribute selector could
  // otherwise test it letter by letter.
  assert.equal(await page.getAttribute('[type=password]', 'value'), 'hunter2');
  assert.doesNotMatch(JSON.stringify(await inspect({ includeRects: true })), /hunter/);
  for (const selector of ['[value^=h]', 'main:has([value^=h])']) {
    assert.deepEqual(await run('scroll', { selector }), {
      success: false,
      error: `Element not found: ${selector}`,
    });
  }
  // Refusing those selectors must leave the typed value as it was.
  assert.equal(await page.inputValue('[type=password]'), 'hunter2');
});
