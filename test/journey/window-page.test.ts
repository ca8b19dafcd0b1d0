/*
 * Drives the real window page in a browser against one host that all tests share, and compares
 * what the screen shows with what the stores of this same process hold. The tests depend on their
 * order: the sign-in test swaps the failing credential store for one that opens Ada, the welcome
 * test gives her the names that the next test expects to find, and the list test leaves the log
 * rows that the last one searches. Page helpers open, steer and read a page; whatever settles late
 * on the screen or in a store is polled until it matches.
 */
import assert from 'node:assert/strict';
import { after, mock, type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import { hydrateKeys, newKeys } from '../../sdk/crypto/keys';
import { Devices, thisDeviceId } from '../../sdk/data/devices/devices';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { getMe, Users } from '../../sdk/data/users/users';
import { ConsoleLogs } from '../../sdk/logging/console-logs-table';
import { TrustLevel } from '../../sdk/system/levels';
import { isid, newid } from '../../sdk/util/ids';
import { captureErrors } from '../support/console';
import { eventually } from '../support/eventually';
import { logRow } from '../support/log-rows';
import { answerMessageBox } from '../support/message-boxes';
import { openPerson } from '../support/people';
import { startWindowHost, type WindowHost } from '../support/window-page';

// This silences the test process only. The pages log to the browser's own console, where the last
// test still finds its "connected" line.
mock.method(console, 'log', () => {});

// One person's first run, in order: nobody is signed in until the test of the sign-in has passed.
const storeCredentials = mock.fn(async (_userId: string, _secretKey: string): Promise<void> => {
  // The line break is deliberate: the alert is read as rendered text, so the patterns below expect
  // "no keyring answers" with a space.
  throw new Error('no keyring\nanswers');
});
const host = await startWindowHost({ setUserIdAndSecretKey: storeCredentials });
after(() => host.close());

/**
 * Each page belongs to the test whose context is passed, and is closed when that test ends. The
 * loading screen must be gone first, since several checks read the page once without waiting.
 */
async function open(context: TestContext, options?: Parameters<WindowHost['openPage']>[0]) {
  const page = await host.openPage(options);
  context.after(() => page.close());
  await page.locator('#appLoadingDiv').waitFor({ state: 'detached' });
  return page;
}

/**
 * The route is pasted into a quoted script, so it must not contain a single quote itself.
 */
async function openAt(route: string, ...opening: Parameters<typeof open>) {
  const page = await open(...opening);
  await page.evaluate(`OrvelUI.mainContentPath('${route}')`);
  return page;
}

const press = (page: Page, name: string) => page.getByRole('button', { name }).click();

/**
 * Polled, because an earlier message may still be standing there when the next one is due.
 */
const expectAlert = (page: Page, expected: RegExp) =>
  eventually(async () => assert.match(await page.getByRole('alert').innerText(), expected));

test('the shell reaches the bottom of the window, below a title bar on macOS only', async (context) => {
  for (const [platform, top] of [
    ['linux', 0],
    ['darwin', 25],
  ] as const) {
    const page = await open(context, { platform });
    assert.equal(await page.locator('#titlebar').isVisible(), top > 0);
    const { y, height } = (await page.locator('main').boundingBox())!;
    // The lower edge must be 800 on both platforms: 0 + 800 on Linux, 25 + 775 on macOS.
    assert.deepEqual([y, y + height], [top, 800]);
  }
});

test('a script can use the published libraries but not replace them', async (context) => {
  const page = await open(context);
  // The Reflect calls answer false where an assignment could throw, so each name goes through all
  // three attempts, and it stays in the list if one of them succeeds.
  const replaced = await page.evaluate(() =>
    ['React', 'ReactDOM', 'OrvelSDK', 'zod', 'OrvelUI'].filter(
      (name) =>
        Reflect.set(window, name, {}) ||
        Reflect.defineProperty(window, name, { value: {} }) ||
        Reflect.deleteProperty(window, name),
    ),
  );
  assert.deepEqual(replaced, []);
  // The instance check holds only if the SDK's schemas were built with the very zod that the page
  // publishes; a second copy would have another ZodType.
  assert.ok(await page.evaluate('OrvelSDK.zodPeerId instanceof zod.ZodType'));
});

test("a new account that cannot be stored shows the host's own error, and may be tried again", async (context) => {
  const page = await open(context);
  await press(page, 'New account');
  await press(page, 'Create Account');
  await expectAlert(page, /^Error creating new user: Error: no keyring answers$/);
  // Enter works only if the failed attempt left the keyboard where it can repeat it. The click and
  // this key make the two calls, and the second one's arguments are examined.
  await page.keyboard.press('Enter');
  await eventually(() => assert.equal(storeCredentials.mock.callCount(), 2));
  const [userId, secretKey] = storeCredentials.mock.calls[1]!.arguments;
  assert.ok(isid(userId) && hydrateKeys(secretKey));
});

test('bad credentials never reach the host; good ones do in their canonical form, and the window reloads', async (context) => {
  const page = await open(context);
  const openForm = async () => {
    await page.getByText('Advanced').click();
    await press(page, 'Enter a user ID and secret key');
  };
  const fill = async (userId: string, secretKey: string) => {
    await page.getByLabel('User ID').fill(userId);
    await page.getByLabel('Secret Key').fill(secretKey);
  };
  const userId = newid();
  const { secretKey } = newKeys();
  // From byte 32 on, the secret key gets the public key of another pair. It still decodes and has
  // its full length, so only a check that really uses the key can refuse it.
  const mismatched = decodeBase64(secretKey);
  mismatched.set(decodeBase64(newKeys().publicKey), 32);
  storeCredentials.mock.resetCalls();

  await openForm();
  // A key of blanks counts as missing, while a blank before the ID is not trimmed but refused. An
  // ID of the right length with a wrong first character is refused as well.
  for (const [typedId, typedKey, expected] of [
    [userId, '  ', /^Please enter both User ID and Secret Key$/],
    [` ${userId}`, secretKey, /^Invalid User ID format$/],
    [`z${userId.slice(1)}`, secretKey, /^Invalid User ID format$/],
    [userId, 'no key!', /^Invalid credentials: TypeError: invalid encoding$/],
    [userId, encodeBase64(mismatched), /^Invalid credentials: .*Failed to open message$/],
  ] as const) {
    await fill(typedId, typedKey);
    await page.keyboard.press('Enter');
    await expectAlert(page, expected);
  }
  assert.equal(storeCredentials.mock.callCount(), 0);
  await fill(userId, secretKey);
  await page.keyboard.press('Enter');
  // This pair passes the page's own checks, so the error now comes from the host, under the same
  // prefix.
  await expectAlert(page, /^Invalid credentials: Error: no keyring answers$/);
  storeCredentials.mock.resetCalls();

  // From here on somebody is signed in, for this test and all later ones. The device ID is set
  // only after its stored value has loaded.
  storeCredentials.mock.mockImplementation(async () => {
    await openPerson('Ada', { isSingleton: true });
    await thisDeviceId.loadingPromise;
    thisDeviceId(newid());
  });
  // The same key in the standard base64 alphabet with padding; the host must receive it in the
  // spelling that newKeys gave.
  await fill(userId, Buffer.from(decodeBase64(secretKey)).toString('base64'));
  // Nothing is filled in again after going back, so the form has to remember both entries for the
  // sign-in to succeed.
  await press(page, 'Back');
  await openForm();
  await press(page, 'Sign In');
  await page.getByRole('dialog').waitFor();
  assert.deepEqual(storeCredentials.mock.calls[0]?.arguments, [userId, secretKey]);
});

test('the welcome dialog keeps the keyboard, stays open over a refused save, then stores both names and never returns', async (context) => {
  const page = await open(context);
  assert.equal(await page.getByLabel('Display Name').inputValue(), 'Ada');
  for (let count = 0; count < 6; count++) {
    await page.keyboard.press('Tab');
    // Matches a focused element that is not inside the dialog. Listing its HTML makes a failure
    // say where the focus went.
    const outside = page.locator(':focus:not([role=dialog] *)');
    assert.deepEqual(await outside.evaluateAll((all) => all.map((each) => each.outerHTML)), []);
  }
  await page.getByLabel('Display Name').fill(' Ada Lovelace ');
  await page.getByLabel('Device Name').fill('Engine');
  captureErrors(context);
  const saving = context.mock.method(Users(), 'save').mock;
  // Only the first save is replaced; the next one reaches the store. It fails only once nothing on
  // the page has the focus, so the second Enter works only if the focus is given back after the
  // refusal.
  saving.mockImplementationOnce(async () => {
    await page.locator('body:not(:has(:focus))').waitFor();
    throw new Error('The store is full');
  });
  await page.keyboard.press('Enter');
  await expectAlert(page, /^The store is full$/);
  assert.equal(hasShownWelcomeModal(), false);

  await page.keyboard.press('Enter');
  await eventually(() => assert.ok(hasShownWelcomeModal()));
  // A click needs a button that nothing covers, so this also shows that the dialog has gone.
  await press(page, 'Search everything');
  const device = await Devices().get(thisDeviceId()!);
  assert.deepEqual(
    [(await getMe()).name, device?.name, device?.trustLevel],
    ['Ada Lovelace', 'Engine', TrustLevel.NewDevice],
  );
  assert.equal(await (await open(context)).getByRole('dialog').count(), 0);
});

test('skipping the welcome saves nothing, and an empty name clears none', async (context) => {
  for (const [typed, key] of [
    ['Somebody else', 'Escape'],
    ['  ', 'Enter'],
  ] as const) {
    // The previous test left this flag set, and so does each pass of this loop; without the reset
    // no dialog would open.
    hasShownWelcomeModal(false);
    await hasShownWelcomeModal.loadingPromise;
    const page = await open(context);
    // Wait for the stored name to arrive in the field, so that the typing comes after it and not
    // before.
    await eventually(async () =>
      assert.equal(await page.getByLabel('Device Name').inputValue(), 'Engine'),
    );
    for (const label of ['Display Name', 'Device Name']) await page.getByLabel(label).fill(typed);
    await page.keyboard.press(key);
    await eventually(() => assert.ok(hasShownWelcomeModal()));
    const device = await Devices().get(thisDeviceId()!);
    // Escape drops "Somebody else", and Enter on blanks keeps the old names, though both mark the
    // welcome as shown.
    assert.deepEqual([(await getMe()).name, device?.name], ['Ada Lovelace', 'Engine']);
  }
});

test('the colour mode is stored, is in place before the first screen, and follows the host', async (context) => {
  // The preference is what was chosen and may be "auto"; the mode is the theme that results from
  // it, light or dark.
  const preference = deviceVar('colorModePreference', { defaultValue: 'dark' });
  const mode = deviceVar('colorMode', { defaultValue: 'dark' });
  const background = (page: Page) =>
    page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  const first = await openAt('settings', context);
  await first.getByRole('tab', { name: 'Appearance' }).click();
  await press(first, 'Color Mode: Dark');
  await first.getByRole('button', { name: 'Light' }).press('Enter');
  // After the choice by keyboard, the focus must be back on the button, which by then bears its
  // new label.
  await first
    .getByRole('button', { name: 'Color Mode: Light' })
    .and(first.locator(':focus'))
    .waitFor();
  await eventually(() => assert.deepEqual([preference(), mode()], ['light', 'light']));
  // Runs before the page's own scripts on the next load and records the theme at DOMContentLoaded.
  // A dark start that is corrected later would still be caught by the attribute.
  await first.addInitScript(() => {
    const noteTheme = () =>
      document.body.setAttribute('data-first', document.documentElement.dataset.bsTheme!);
    document.addEventListener('DOMContentLoaded', noteTheme);
  });
  await first.reload(); // which must not flash dark
  assert.equal(await first.locator('body').getAttribute('data-first'), 'light');
  await first.close();

  const second = await openAt('settings', context);
  assert.equal(await background(second), 'rgb(230, 233, 235)');
  // With "auto" the browser's scheme decides, so the page turns dark and reports that mode back to
  // the store.
  await second.emulateMedia({ colorScheme: 'dark' });
  preference('auto');
  await eventually(async () => assert.equal(await background(second), 'rgb(33, 37, 41)'));
  await eventually(() => assert.equal(mode(), 'dark'));

  // A value that is no known mode must still leave a usable button, here labelled Dark.
  preference('sepia');
  await second.getByRole('tab', { name: 'Appearance' }).click();
  await second.getByRole('button', { name: 'Color Mode: Dark' }).waitFor();
});

test('the list follows new rows from its newest end only, pages back to the beginning, and draws no more as more come', async (context) => {
  const logs = await ConsoleLogs();
  // What the earlier pages logged would lie between the beginning and the first of these rows.
  for (const row of await logs.list()) await logs.delete(row);
  // The full stop ends each number, because the text search also finds parts: "old 25" would match
  // "old 250." too.
  for (let index = 0; index < 260; index++) await logs.insert(logRow({ message: `old ${index}.` }));
  const page = await openAt('console-logs', context);
  const area = page.getByRole('log');
  // Zero is the newest end, and older rows lie at negative offsets.
  const offset = () => area.evaluate(({ scrollTop }) => scrollTop);
  const scrollTo = (top: number) => area.evaluate((element, top) => element.scrollTo({ top }), top);
  const topOf = async (text: string) => (await page.getByText(text).boundingBox())?.y;
  async function writeAndSee(message: string): Promise<void> {
    await logs.insert(logRow({ message }));
    await page.getByText(message).waitFor();
  }

  await page.getByText('old 259.').waitFor();
  // The page's own log line must have arrived before positions are measured, or it would shift
  // them midway.
  await page.getByText('connected').last().waitFor();
  await writeAndSee('at the end');
  assert.equal(await offset(), 0);

  // At 30 pixels from the end the list still counts as being there and returns to 0 with the new
  // row; at 400 it must leave the rows being read where they are.
  await scrollTo(-30);
  await writeAndSee('near the end');
  await eventually(async () => assert.equal(await offset(), 0));
  assert.equal(await page.locator('tbody tr').count(), 50);

  await scrollTo(-400);
  const before = await topOf('old 245.');
  await writeAndSee('out of sight');
  await eventually(async () => assert.equal(await topOf('old 245.'), before));
  assert.equal(await page.getByText('old 0.').count(), 0);

  // Each jump goes as far back as the loaded rows allow, and more are fetched from there, so it is
  // repeated until the first row is reached.
  await eventually(async () => {
    await scrollTo(-1e6);
    assert.ok(await page.getByText('beginning of logs').isVisible());
  });
  await page.getByText('old 0.').waitFor();
  await scrollTo(0);
  assert.equal(await offset(), 0);
});

test('a dragged column stops at its least width, and cards take over at 992 pixels', async (context) => {
  const page = await openAt('console-logs', context, { width: 993 });
  const widths = (selector: string) =>
    page
      .locator(selector)
      .evaluateAll((cells) => cells.map((cell) => cell.getBoundingClientRect().width));
  // Grabs the second column 2 pixels inside its right edge and pulls it 100 to the left, where it
  // stops at 50. The pointer leaves the header on the way, which must not end the drag.
  const { x, y, width } = (await page.locator('th').nth(1).boundingBox())!;
  await page.mouse.move(x + width - 2, y + 10);
  await page.mouse.down();
  await page.mouse.move(x + width - 102, y + 200);
  await page.mouse.up();
  // After the button is released, moving the mouse must change no width.
  await page.mouse.move(600, y);
  for (const selector of ['th', 'tbody tr >> nth=-1 >> td']) {
    await eventually(async () =>
      assert.deepEqual(await widths(selector), [150, 50, 100, 120, 519]),
    );
  }

  await page.setViewportSize({ width: 992, height: 800 });
  await page.locator('article').last().waitFor();
  assert.equal(await page.locator('table').count(), 0);
});

test('after the link was cut the same screen goes on, and clears the table only on a yes', async (context) => {
  const logs = await ConsoleLogs();
  const page = await openAt('console-logs', context);
  // Case is ignored and the words match separately: 15, 115, 215 and 150 to 159 make 13 rows.
  await page.getByRole('searchbox').fill('OLD 15');
  await page.getByText('13 logs').waitFor();
  // Listening starts before the restart, so that a quick reconnection is not missed.
  const reconnected = page.waitForEvent('console', (line) => line.text() === 'connected');
  await host.restartServer();
  await reconnected;
  await logs.insert(logRow({ message: 'old 15 again' }));
  await page.getByText('14 logs').waitFor();

  await press(page, 'Clear All');
  await answerMessageBox(page, 'Cancel');
  await logs.insert(logRow({ message: 'old 15 once more' }));
  await page.getByText('15 logs').waitFor();

  await press(page, 'Clear All');
  await answerMessageBox(page);
  await page.getByText('No logs found').waitFor();
  // With no rows left, the footer has no count, only its button.
  assert.equal(await page.locator('footer').innerText(), 'Clear All');
  await logs.insert(logRow({ message: 'old 15 anew' }));
  await page.getByText('old 15 anew').waitFor();
  await page.getByText('1 log', { exact: true }).waitFor();
});
