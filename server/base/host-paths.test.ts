import assert from 'node:assert/strict';
import { mkdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { captureConsole } from '../../test/support/console';
import { enterScratchHome } from '../../test/support/scratch';
import { getOrvelAppDir, resolvePath } from './host-paths';

enterScratchHome();
const home = homedir();

test('a leading tilde is our own home, and other paths start at the working folder', () => {
  assert.deepEqual(['~', '~/a', '~root', 'a/~'].map(resolvePath), [
    home,
    join(home, 'a'),
    join(home, 'root'),
    join(process.cwd(), 'a', '~'),
  ]);
});

test('a data folder that was open to other accounts of the machine is closed to them', (t) => {
  captureConsole(t);
  mkdirSync(join(home, 'orvel', 'data'), { recursive: true, mode: 0o755 });
  assert.equal(statSync(getOrvelAppDir()).mode & 0o777, 0o700);
});
