/*
 * Starts the stuck program and checks that SIGKILL, rather than a normal exit, ended it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startProgram } from '../test/support/program';

test('a process whose event loop stands still is ended', async () => {
  const program = await startProgram('test/support/programs/stuck.ts');
  assert.equal(await program.exited, 'SIGKILL');
});
