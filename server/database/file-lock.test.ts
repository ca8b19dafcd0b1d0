/*
 * Checks that junk in a lock file does not prevent locking, and that the lock excludes a second
 * taker until it is released.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import { tryLockFile } from './file-lock';

test('a lock file that a failing disk has filled can be taken, by one', () => {
  const path = join(scratchFolder(), 'instance.lock');
  writeFileSync(path, 'junk'.repeat(2000));
  const lock = tryLockFile(path);
  assert.ok(lock);
  // Each call opens its own connection, so the lock holds even within one process.
  assert.equal(tryLockFile(path), undefined);
  lock.release();
  assert.ok(tryLockFile(path));
});
