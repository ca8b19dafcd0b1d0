import assert from 'node:assert/strict';
import type { Page } from 'playwright-core';
import { eventually } from './eventually';

export type BoxButton = 'OK' | 'Cancel';

/** Waits for the page's next question or message, closes it by the button, and answers its text. */
export async function answerMessageBox(page: Page, button: BoxButton = 'OK'): Promise<string> {
  const text = await readBox(page);
  await pressInBox(page, button);
  return text;
}

/** Closes each one as it comes. `next` gives their texts, each once, in order. */
export function acceptMessageBoxes(
  page: Page,
  choose: () => BoxButton | Promise<BoxButton> = () => 'OK',
): { texts: string[]; next(): Promise<string> } {
  const texts: string[] = [];
  async function answerAll(): Promise<never> {
    for (;;) {
      const text = await readBox(page);
      await pressInBox(page, await choose());
      texts.push(text);
    }
  }
  answerAll().catch(() => {}); // the page has gone
  return {
    texts,
    next: () => eventually(() => texts.shift() ?? assert.fail('No box was shown')),
  };
}

const boxOf = (page: Page) => page.locator('dialog[open]');

async function readBox(page: Page): Promise<string> {
  return (await boxOf(page).locator('p').textContent({ timeout: 0 })) ?? '';
}

function pressInBox(page: Page, button: BoxButton): Promise<void> {
  return boxOf(page).getByRole('button', { name: button }).click();
}
