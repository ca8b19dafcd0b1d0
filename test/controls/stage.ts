// This process as a signed-in host with the real device runtime, and the test page in a browser.
import assert from 'node:assert/strict';
import { after, afterEach, mock } from 'node:test';
import type { Locator } from 'playwright-core';
import type { ComponentProps } from 'react';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { getUserContext } from '../../sdk/context/current';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { acceptMessageBoxes } from '../support/message-boxes';
import { type ReviewOptions, reviewScreen } from '../support/page-checks';
import { peerCommands } from '../support/peer-commands';
import { newUser } from '../support/peers';
import { enterScratchHome } from '../support/scratch';
import { startWindowHost } from '../support/window-page';
import type { Scenes } from './page';

// The steps from here on are awaited at the top level, so a test file that imports this module
// runs only once the host is up and the page is open.
mock.method(console, 'log', () => {});
enterScratchHome();
process.env.SOCKET_SERVER_PORT = String(await freePort());
await peerCommands.start(newUser());

export const userContext = await getUserContext();
export const host = await startWindowHost({}, 'test/controls/page.tsx');
export const page = await host.openPage();

/** The texts of the alerts and questions that the page has shown. Every question gets a yes. */
export const { texts: dialogs } = acceptMessageBoxes(page);

/**
 * Errors on the page arrive as events, outside the test's own promise, so they are kept here and
 * fail the test that has just run. Since splice(0) empties the list as it is compared, one error
 * does not fail the next test too.
 */
const uncaught: Error[] = [];
page.on('pageerror', (error) => uncaught.push(error));
afterEach(() => {
  // Emptied in place, because the tests hold this same array.
  dialogs.length = 0;
  assert.deepEqual(uncaught.splice(0), []);
});

after(async () => {
  await host.close();
  await getDeviceRuntime(userContext).dispose();
});

/**
 * The props travel as JSON, so functions in them are lost on the way. A scene makes its own
 * callbacks and reports through probe.
 */
export async function show<Name extends keyof Scenes>(
  name: Name,
  props?: ComponentProps<Scenes[Name]>,
): Promise<void> {
  // Left where it was, the pointer could hover over something in the new scene.
  await page.mouse.move(0, 0);
  await page.evaluate(`show('${name}', ${JSON.stringify(props ?? {})})`);
}

/**
 * The exact option matters for a string only. A regular expression is matched as it stands.
 */
export const find = (role: Parameters<Locator['getByRole']>[0], name?: string | RegExp) =>
  page.getByRole(role, { name, exact: true });

export async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** On the page's own clock, so that its earlier timers have run by then. */
export const passTime = (ms: number) =>
  page.evaluate(`new Promise((resolve) => setTimeout(resolve, ${ms}))`);

/**
 * Takes a function, so that each attempt reads the page as it is then.
 */
export function expectEqual(read: () => unknown, expected: unknown): Promise<void> {
  return eventually(async () => assert.deepEqual(await read(), expected));
}

/**
 * Compares the whole list in order, so an extra or repeated call is a mismatch too.
 */
export const expectTold = (...told: unknown[]) =>
  expectEqual(() => page.evaluate('probe.told'), told);

export const expectTexts = (locator: Locator, ...texts: string[]) =>
  expectEqual(() => locator.allTextContents(), texts);

export const expectFocus = (locator: Locator) =>
  expectEqual(() => locator.evaluate((element) => element === document.activeElement), true);

export const inspect = (name: string, options?: ReviewOptions) =>
  reviewScreen(page, `controls-${name}`, options);
