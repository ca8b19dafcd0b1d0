import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { resolvePath } from './host-paths';

const home = homedir();

test('a leading tilde is our own home, and other paths start at the working folder', () => {
  assert.deepEqual(['~', '~/a', '~root', 'a/~'].map(resolvePath), [
    home,
    join(home, 'a'),
    join(home, 'root'),
    join(process.cwd(), 'a', '~'),
  ]);
});
