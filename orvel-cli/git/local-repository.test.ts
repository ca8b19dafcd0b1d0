/*
 * Checks with real Git in a temporary folder that `storePacks` takes a bundle as well as a bare
 * pack.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { presentObjects, storePacks } from './local-repository';

test('a push that an earlier version kept as a bundle can be fetched, whatever its commits are called', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'bundle-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args]);
  const commit = (subject: string) => {
    const author = ['-c', 'user.name=Ann', '-c', 'user.email=ann@home.invalid'];
    git(...author, 'commit', '--allow-empty', '-qm', subject);
  };
  git('init', '-q');
  // The bundle's header quotes this subject for the commit it requires, so looking for "PACK"
  // would cut the header off too early.
  commit('Sort PACKAGES');
  // Cloned before the second commit, so that it has what the bundle requires, but not yet its tip.
  git('clone', '-q', '--bare', '.', 'other');
  commit('next');
  const tip = git('rev-parse', 'HEAD').toString().trim();
  const bundle = git('bundle', 'create', '-q', '-', 'HEAD', '^HEAD~');
  process.env.GIT_DIR = join(folder, 'other');
  await storePacks([bundle]);
  assert.deepEqual(await presentObjects([tip]), new Set([tip]));
});
