/*
 * Reads the Markdown files of the root and docs folders, collects their links to other files and
 * headings, and fails with a list of those that lead nowhere.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';

const documents = ['.', 'docs'].flatMap((folder) =>
  readdirSync(folder)
    .filter((name) => name.endsWith('.md'))
    .map((name) => join(folder, name)),
);

/** The names by which links reach a document's headings. */
function anchorsOf(document: string): string[] {
  // A heading "What's new?" becomes "whats-new".
  const headings = readFileSync(document, 'utf8').matchAll(/^#+ (.*)$/gm);
  return Array.from(headings, ([, heading = '']) =>
    heading
      .toLowerCase()
      .replace(/[^\w\- ]/g, '')
      .replaceAll(' ', '-'),
  );
}

test('every link in the documents leads to a file, and to a heading that it has', () => {
  // Targets with a scheme such as "https:" are skipped. A link "#usage" has no path and so points
  // into its own document.
  const links = documents.flatMap((document) =>
    Array.from(readFileSync(document, 'utf8').matchAll(/\]\((?!\w+:)([^)#\s]*)#?([^)\s]*)\)/g)).map(
      ([, path, anchor]) => ({
        document,
        target: path ? join(dirname(document), path) : document,
        anchor,
      }),
    ),
  );
  // Without this, a pattern that matched nothing would pass the test.
  assert.ok(links.length > 0);
  const broken = links.filter(
    ({ target, anchor }) => !existsSync(target) || (anchor && !anchorsOf(target).includes(anchor)),
  );
  assert.deepEqual(broken, []);
});
