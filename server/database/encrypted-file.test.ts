/*
 * Takes the right to write away from an existing store file and checks that opening it for writing
 * throws the advice.
 */
import assert from 'node:assert/strict';
import { chmodSync, chownSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { TEST_DB_SECRET } from '../../test/support/database';
import { scratchFolder } from '../../test/support/scratch';
import { openForWriting } from './encrypted-file';

const NOBODY = 65534;

test('a file that we may not write is refused with advice, and not opened for reading alone', () => {
  const folder = scratchFolder();
  const path = join(folder, 'store.sqlite');
  openForWriting(path, TEST_DB_SECRET).close();
  chmodSync(path, 0o444);
  if (process.getuid?.() === 0) {
    // Only root can give the folder away, so this comes before the change of user. That change
    // lasts for the rest of the process.
    chownSync(folder, NOBODY, NOBODY);
    process.setuid?.(NOBODY); // nothing is barred to root
  }
  assert.throws(
    () => openForWriting(path, TEST_DB_SECRET),
    (error: Error) => error.message.includes(`${folder} and all in it belong to you`),
  );
});
