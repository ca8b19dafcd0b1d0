/*
 * Checks how `signingStamp` settles on a time: above the stored row, from the write clock of the
 * data source, and above the floor kept for a deleted approval row. Each test opens its own table
 * in a personal or group store and compares the whole stamp, so an unexpected `signedContextId`
 * fails too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notesMetaData } from '../../../test/support/notes-table';
import { testUserContext } from '../../../test/support/user-context';
import { FieldType } from '../../orm/types';
import { newid } from '../../util/ids';
import { raiseDeletedSignedAt, signingStamp } from './signing-stamp';

/**
 * An hour ahead, so that the floor decides the result and not `Date.now()`.
 */
const AHEAD = Date.now() + 3_600_000;

async function signedTable(name: string, groupId?: string) {
  const dataContext = (await testUserContext()).getDataContext(groupId);
  const metaData = notesMetaData({ name, tableId: undefined, packageId: undefined }, [
    { name: 'signedAt', type: FieldType.number },
  ]);
  return { dataContext, table: dataContext.createTable(metaData) };
}

// 'Profiles' holds no approvals, so the stamp names no context although the store belongs to a
// group.
test('a stamp is later than the stored row, even when the clock is behind', async () => {
  const { table } = await signedTable('Profiles', newid());
  const row = await table.save({ title: 'a', signedAt: AHEAD });
  assert.deepEqual(await signingStamp(table, row), { signedAt: AHEAD + 1 });
});

test("a stamp takes the chain's write clock, rounded up", async () => {
  const { table } = await signedTable('Profiles');
  Object.assign(table.dataSource, { getWriteClock: async () => ({ tick: () => 1000.25 }) });
  assert.deepEqual(await signingStamp(table, { noteId: newid() }), { signedAt: 1001 });
});

test('an approval made again outranks its deleted row, whose floor is never lowered', async () => {
  const groupId = newid();
  const { table, dataContext } = await signedTable('Packages', groupId);
  const options = { dataContext, recordId: newid() };
  // Both raises share one queue key and run in turn: 5 cannot overwrite AHEAD.
  await Promise.all(
    [AHEAD, 5].map((signedAt) => raiseDeletedSignedAt('Packages', options, { signedAt })),
  );
  assert.deepEqual(await signingStamp(table, { noteId: options.recordId }), {
    signedAt: AHEAD + 1,
    signedContextId: groupId,
  });
  // Without a group no floor is kept, hence 0 in spite of AHEAD.
  const personal = { ...options, dataContext: dataContext.userContext.userDataContext };
  assert.equal(await raiseDeletedSignedAt('Packages', personal, { signedAt: AHEAD }), 0);
});
