// What every screen is held to in a real browser: it is accessible, fits a phone, and is looked at.
import assert from 'node:assert/strict';
import axe from 'axe-core';
import type { Page } from 'playwright-core';

export type Theme = 'light' | 'dark';

export interface AccessibilityOptions {
  /** Ids of rules that the screen breaks on purpose. */
  allow?: string[];
}

export interface ReviewOptions extends AccessibilityOptions {
  /** For a screen that has only one of the two forms. */
  widths?: number[];
  /** For a page that has no stored setting to choose its theme by. */
  showTheme?(page: Page, theme: Theme): Promise<void>;
}

const HEIGHT = 780;

/** A change of width may build the button anew that such a layer hangs on, and so close it. */
const LAYERS = '[role=dialog]:visible, [role=menu]:visible, [role=listbox]:visible';

/** Its name says in a sentence what its digits show, and so does not repeat them. */
const NETWORK_BUTTON_NAME =
  /^label-content-name-mismatch: <button[^>]*(orvel-network-button|title="Network )/;

/**
 * Writes the screen to `.screenshots/<name>-<theme>-<width>.png` in both themes, at 390 and 1280
 * pixels, and checks each for width and accessibility. It leaves the page dark, and as large as it was.
 */
export async function reviewScreen(
  page: Page,
  name: string,
  options: ReviewOptions = {},
): Promise<void> {
  const { widths = [390, 1280], showTheme = chooseTheme } = options;
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  const layerCount = await page.locator(LAYERS).count();
  for (const theme of ['light', 'dark'] as const) {
    await showTheme(page, theme);
    for (const width of widths) {
      await page.setViewportSize({ width, height: HEIGHT });
      await settle(page);
      const shownCount = await page.locator(LAYERS).count();
      assert.equal(shownCount, layerCount, `Open menus and cards of "${name}" at ${width} pixels`);
      await page.screenshot({ path: `.screenshots/${name}-${theme}-${width}.png` });
      const fits = await page.evaluate(() => document.documentElement.scrollWidth <= innerWidth);
      assert.ok(fits, `"${name}" is wider than a window of ${width} pixels`);
      await assertAccessible(page, options);
    }
  }
  await page.setViewportSize(size);
  await settle(page);
}

/** Fails on every serious or critical finding of axe-core in what is on show. */
export async function assertAccessible(
  page: Page,
  { allow = [] }: AccessibilityOptions = {},
): Promise<void> {
  await settle(page);
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.run({ preload: false, resultTypes: ['violations'] })`,
  );
  const findings = violations
    .filter(
      ({ id, impact }) => (impact === 'serious' || impact === 'critical') && !allow.includes(id),
    )
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html}\n${node.failureSummary}`))
    .filter((finding) => !NETWORK_BUTTON_NAME.test(finding));
  assert.ok(findings.length === 0, `The screen is not accessible:\n${findings.join('\n\n')}`);
}

/** By the stored setting, past the button that a dialog may cover. */
export async function chooseTheme(page: Page, theme: Theme): Promise<void> {
  await page.evaluate(`void OrvelSDK.deviceVar('colorModePreference')('${theme}')`);
  await page.locator(`html[data-bs-theme=${theme}]`).waitFor({ state: 'attached' });
}

function settle(page: Page): Promise<void> {
  return page.evaluate(async () => {
    await document.fonts.ready;
    await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    // Ended, not awaited: one in content that is not drawn, as in a closed disclosure, may never end.
    for (const each of document.getAnimations()) if (each instanceof CSSTransition) each.finish();
    await new Promise(requestAnimationFrame);
  });
}
