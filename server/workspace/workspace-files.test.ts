/*
 * Runs `ensureWorkspaceFiles` twice in a scratch home, editing the guides in between, to show
 * which edits are kept.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { enterScratchHome } from '../../test/support/scratch';
import { ensureWorkspaceFiles } from './workspace-files';

test('each guide follows the application until its user takes it over', () => {
  const workspace = join(enterScratchHome(), 'orvel');
  const paths = ['AGENTS.md', 'CLAUDE.md', 'packages/README.md'].map((name) =>
    join(workspace, name),
  );
  const texts = () => paths.map((path) => readFileSync(path, 'utf8'));
  ensureWorkspaceFiles();
  const [guide, sameGuide, packagesGuide] = texts();
  assert.equal(guide, sameGuide);
  for (const text of [guide, packagesGuide]) assert.match(text!, /^# updates enabled\n\n# \w/);

  // The first edit keeps the marker line, despite trailing spaces and a Windows line end, so its
  // file is overwritten. The other two lack it, and even the emptied file stays as it is.
  const edits = ['# updates enabled  \r\nedited', '# my own\n', ''];
  for (const [index, path] of paths.entries()) writeFileSync(path, edits[index]!);
  ensureWorkspaceFiles();
  assert.deepEqual(texts(), [guide, '# my own\n', '']);
});
