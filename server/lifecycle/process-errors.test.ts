/*
 * Checks that a full disk met by the database and by a file write gives the same sentence, counted
 * as a repeat.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { captureConsole } from '../../test/support/console';
import { openTestDatabase } from '../../test/support/database';
import { installMainProcessErrorLogging } from './process-errors';

test('a full disk is told in one sentence, whichever write has met it', async (t) => {
  const db = await openTestDatabase();
  // With one page allowed, the new table finds no room, as on a full disk.
  await db.exec('PRAGMA max_page_count = 1');
  const writes = [() => db.exec('CREATE TABLE t (x)'), async () => writeFileSync('/dev/full', 'x')];
  // Captures the handlers without installing them; the first is the one for uncaughtException.
  const { mock } = t.mock.method(process, 'on', () => process);
  installMainProcessErrorLogging();
  const handleFailure = Object(mock.calls[0]?.arguments[1]);
  mock.restore();
  const printed = captureConsole(t);
  for (const write of writes) await write().catch(handleFailure);
  const sentence = 'The disk is full, so Orvel cannot save anything.';
  assert.equal(printed(), `${sentence}\n${sentence} (2 times)`);
});
