/*
 * Runs the invite page in a real browser against a test service, first with a whole token and then
 * with broken ones. The page works on the link's fragment, so only a browser can show what its
 * script makes of it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../server/desktop/browser/command';
import { startTestService } from '../../test/support/cloud-service';

test('the invite page hands a token to the application and the clipboard, and nothing else', async (t) => {
  const { url } = await startTestService(t);
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--disable-background-networking'],
  });
  t.after(() => browser.close());
  const page = await browser.newPage({ permissions: ['clipboard-read', 'clipboard-write'] });
  page.setDefaultTimeout(120_000);
  const token = 'eyJ2IjoxLCJuYW1lIjoiw7_Dv8O-In0';

  // The token pattern stops at the question mark, so the markup behind it must reach neither the
  // link nor the clipboard.
  await page.goto(`${url}/i#${token}?"><b>`);
  const link = page.getByRole('link', { name: 'Open in Orvel' });
  assert.equal(await link.getAttribute('href'), `orvel://i#${token}`);
  await page.getByRole('button', { name: 'Copy invite' }).click();
  await page.getByText('Copied').waitFor();
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), `orvel://i#${token}`);

  // The first has only ten token characters before its colon, fewer than the sixteen required. The
  // second is long enough, but its JSON is cut short.
  for (const broken of ['javascript:alert(1234567890123456)', token.slice(0, -4)]) {
    await page.goto(`${url}/i/#${broken}`);
    await page.getByText('This link is incomplete').waitFor();
    assert.equal(await link.count(), 0);
  }
});
