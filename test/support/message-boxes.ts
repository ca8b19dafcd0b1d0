import assert from 'node:assert/strict';
import type { Page } from 'playwright-core';
import { eventually } from './eventually';

/** Answers the page's alerts and questions with OK. `next` gives their texts, each once, in order. */
export function acceptMessageBoxes(page: Page): { next(): Promise<string> } {
  const texts: string[] = [];
  page.on('dialog', (box) => {
    texts.push(box.message());
    box.accept().catch(() => {}); // the page may have gone meanwhile
  });
  return { next: () => eventually(() => texts.shift() ?? assert.fail('No box was shown')) };
}
