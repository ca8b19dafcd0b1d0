/*
 * Checks how a local save is judged, which errors count as final refusals, and how a row id is
 * derived from values. The first test runs real tables from a test user context through
 * `checkLocalSave`, while the others call the helpers directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Note, notesMetaData } from '../../test/support/notes-table';
import { testUserContext } from '../../test/support/user-context';
import type { TableWriteCheck } from '../orm/types';
import { deterministicPeerId, newid } from '../util/ids';
import { derivedRowId, isDerivedRowId } from './derived-row-id';
import {
  checkLocalSave,
  isWriteRefusedForGood,
  writeNotAuthorized,
  writeRefusedForGood,
} from './write-check';

test('a local save is checked against the stored row, in group stores only', async () => {
  const userContext = await testUserContext();
  const groupId = newid();
  const refuse: TableWriteCheck<Note> = async (stored, incoming, { dataContext }) => {
    throw writeNotAuthorized(
      'Notes',
      `${stored?.title} to ${incoming?.title} in ${dataContext.groupId}`,
    );
  };
  // The check gets the row as `save` returned it, with only the title changed, so its id finds the
  // stored "old" row.
  const check = async (id?: string) => {
    const table = userContext.getDataContext(id).tableContainer.getTable<Note>(notesMetaData());
    const row = await table.save({ noteId: '', title: 'old' });
    await checkLocalSave(table, { ...row, title: 'new' }, refuse);
  };
  // Without a group id the check is never run, so a check that always throws does no harm here.
  await check();
  await assert.rejects(check(groupId), {
    message: `Write not authorized: Notes: old to new in ${groupId}`,
  });
});

test('only the exact flag marks a refusal as final', () => {
  const errors = [
    writeRefusedForGood('T', 'r'),
    writeNotAuthorized('T', 'r'),
    { refusedForGood: 1 },
  ];
  // The flag must be exactly `true`: the truthy 1 does not count, and `undefined` gives false
  // instead of throwing.
  assert.deepEqual([...errors, undefined].map(isWriteRefusedForGood), [true, false, false, false]);
});

test('a derived id comes from the compact text of its values', () => {
  // JSON text escapes the lone surrogate, turns -0 into 0 and writes 1e21 as 1e+21.
  const id = derivedRowId('T', ['é\n\ud800', true, -0, 1e21]);
  assert.equal(id, deterministicPeerId('000r', '["row/1","T",["é\\n\\ud800",true,0,1e+21]]'));
  assert.deepEqual([id, newid(), '000r'].map(isDerivedRowId), [true, false, false]);
  for (const value of [Number.NaN, Infinity, null, {}]) {
    assert.throws(() => derivedRowId('T', [value]), /must be strings, numbers or booleans/);
  }
});
