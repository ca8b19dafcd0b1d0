import assert from 'node:assert/strict';
import type { Locator, Page } from 'playwright-core';
import { eventually } from '../support/eventually';
import { answerMessageBox, type BoxButton } from '../support/message-boxes';

export const buttonIn = (scope: Page | Locator, name: string) =>
  scope.getByRole('button', { name, exact: true });

export const cardIn = (scope: Page | Locator, name: string) =>
  scope.getByRole('region', { name, exact: true });

/** Waits until what the element shows matches, with every run of white space as one blank. */
export function untilText(element: Locator, pattern: RegExp | string): Promise<void> {
  return eventually(async () =>
    assert.match((await element.innerText()).replace(/\s+/g, ' '), new RegExp(pattern)),
  );
}

/** Clicks, answers the alert or question that follows, and gives its text. */
export async function clickAndAnswer(button: Locator, answer?: BoxButton): Promise<string> {
  await button.click();
  return answerMessageBox(button.page(), answer);
}

/** Runs the open troubleshooter again, and gives the report that it copies. */
export async function rerunAndCopy(page: Page): Promise<string> {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await buttonIn(page, 'Re-run').click();
  const message = await clickAndAnswer(buttonIn(page, 'Copy details').first());
  assert.equal(message, 'Diagnostic report copied to the clipboard.');
  return page.evaluate(() => navigator.clipboard.readText());
}

/** Such as "WARN Known devices". Latencies are left out: they tell of the machine's load. */
export function troublesOf(report: string): string[] {
  return [...report.matchAll(/^ {2}(WARN|FAIL) +([^:]+)/gm)]
    .map(([, status, label]) => `${status} ${label}`)
    .filter((trouble) => !/relay latency|Connection health/.test(trouble));
}
