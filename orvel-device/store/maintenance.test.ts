/*
 * Runs the upkeep of a synced store on small note tables: compaction, reset of change tracking,
 * filling of new columns, deletion of one table and emptying of the whole store. Most tests open
 * two stores with `openNotes`, make them differ through saves, deletes or raw SQL, run one upkeep
 * step, and then let the stores exchange changes with `converge` or `pullFrom`. The exchange
 * matters as much as the step: a row that looks right in one store proves little until the other
 * store arrives at the same one.
 */
import assert from 'node:assert/strict';
import { mock, type TestContext, test } from 'node:test';
import { DeviceSyncInfos } from '../../sdk/data/changes/device-sync-infos';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import type { Table } from '../../sdk/orm/table/table';
import type { Field, ITableMetaData } from '../../sdk/orm/types';
import { idFromKey, newid } from '../../sdk/util/ids';
import { NOTES, notesMetaData } from '../../test/support/notes-table';
import { newIdentity } from '../../test/support/people';
import { votesDefinition } from '../../test/support/signed-table';
import { converge, SyncedStore, type SyncedStoreOptions } from '../../test/support/synced-stores';

mock.method(console, 'log', () => {});

/**
 * Shared by the tests: stores that save under the same one of these ids write the same record,
 * which is how their versions come to compete.
 */
const [one, two, three] = [idFromKey('1'), idFromKey('2'), idFromKey('3')];
const DAY_MS = 24 * 3_600_000;

/**
 * The default table definition is built anew for each call, so stores opened side by side share no
 * definition object.
 */
async function openNotes(options?: SyncedStoreOptions, metaData = notesMetaData()) {
  const store = await SyncedStore.open(options);
  return { store, notes: await store.table(metaData) };
}

test('compaction drops old history and nothing that synchronisation needs', async () => {
  // The store's clock reads this variable at each call. What happens before it is set to 0 is
  // dated 15 days back, and the save after that is dated now.
  let offsetMs = -15 * DAY_MS;
  const { store, notes } = await openNotes({ storeOptions: { now: () => Date.now() + offsetMs } });
  const stale = await openNotes();
  await notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'a' })));
  await converge(store, stale.store);
  await notes.delete(one);
  offsetMs = 0;
  // This supersedes the first version of `two` just now, whereas the delete superseded that of
  // `one` 15 days ago. Hence the default compaction leaves one superseded change out of two.
  await notes.save({ noteId: two, title: 'b' }, { saveAsSnapshot: true });
  await stale.store.table(notesMetaData({ name: 'Other', tableId: newid() }));
  const digest = await store.digest();

  await store.sync.compactDatabase();
  assert.equal(store.changes('superseded', NOTES).length, 1);
  // With an infinite limit no superseded change is recent enough to stay. The digest must not
  // move, because it would otherwise differ from that of a device that has not compacted.
  await store.sync.compactDatabase(Number.POSITIVE_INFINITY);
  assert.deepEqual([store.changes('superseded'), await store.digest()], [[], digest]);
  await store.sync.resetDeviceSyncInfo();
  // The stale store still has the row of `one`. It disappears there only if the delete itself
  // outlived both compactions.
  await converge(store, stale.store);
  assert.deepEqual(await stale.notes.list(), [{ noteId: two, title: 'b' }]);

  // A reader who has come to the end of the log stands at its newest change, whatever became of that.
  const end = store.sync.store.log.latestAppliedAt();
  // A time of 1 is older than any age limit, so by age alone the compaction below would drop this
  // change.
  store.sync.store.db.execSync('UPDATE ChangeTrackingV2 SET supersededAt = 1 WHERE appliedAt = ?', [
    end,
  ]);
  await store.sync.compactDatabase();
  assert.equal(store.sync.store.log.latestAppliedAt(), end);
});

test('typing in a long text stores it once, here and on a device that follows', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  const text = 'x'.repeat(10_000);
  const settings = PersistentVars(a.store.dataContext);
  for (let key = 0; key < 10; key++) {
    await a.notes.save({ noteId: one, title: text + key });
    const value = { value: text + key };
    await settings.save({ persistentVarId: '', name: 'draft', scope: 'group', value });
    // Pulling inside the loop makes `b` follow all ten versions. A single pull at the end would
    // show only what `a` had left over.
    await b.store.pullFrom(a.store);
  }
  for (const { store, notes } of [a, b]) {
    assert.equal((await notes.get(one))?.title, `${text}9`);
    const values = (['active', 'superseded'] as const).flatMap((state) => store.changes(state));
    // Each text has 10,000 characters and one digit, so a stored value that contains it is longer
    // than 10,000.
    const longOnes = values.filter(({ value }) => Number(value?.length) > 10_000);
    // Ten saves of each record leave three long values, active and superseded together. Two are
    // whole rows, at `/`, and one is the note's latest edit of a single field, at `/title`.
    assert.deepEqual(longOnes.map(({ path }) => path).sort(), ['/', '/', '/title']);
  }
});

test('records with numbers for keys are tracked like any others', async () => {
  const fields: Field[] = [
    { name: 'value', type: 'number' },
    { name: 'title', type: 'string' },
  ];
  const numbered = notesMetaData({ primaryKeyName: 'value', fields });
  const [a, b] = [await openNotes({}, numbered), await openNotes({}, numbered)];
  // Saves one layer below the tracking, so row 7 exists without any change when `bulkSave` writes
  // over it.
  await a.notes.dataSource.dataSource?.save({ value: 7, title: 'put in' });
  await a.notes.bulkSave([7, 1.5].map((value) => ({ value, title: 'a' })));
  await a.store.sync.resetChangeTracking();
  await b.store.pullFrom(a.store);
  assert.deepEqual(
    await b.notes.list(),
    [1.5, 7].map((value) => ({ value, title: 'a' })),
  );
});

test('a reset mends rows and changes without letting a stale row win', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'old' })));
  await converge(a.store, b.store);
  // Store `a` does not hear of these two saves until after its reset, so the reset must not stamp
  // its own old titles as newer.
  await b.notes.save({ noteId: one, title: 'newer' });
  await b.notes.save({ noteId: three, title: 'real' });
  const { db } = a.store.sync.store;
  // Raw SQL leaves no changes behind. Row `one` now has a field that its changes lack, and `two`
  // has changes but no row.
  db.execSync(`UPDATE ${NOTES} SET stars = 5 WHERE noteId = ?`, [one]);
  db.execSync(`DELETE FROM ${NOTES} WHERE noteId = ?`, [two]);
  const untracked = newid();
  // Both rows lack changes in `a`, but `three` also exists in `b` with a tracked title, which has
  // to win over this one.
  for (const id of [three, untracked]) {
    db.execSync(`INSERT INTO ${NOTES} (noteId, title) VALUES (?, 'put in')`, [id]);
  }

  // For `one` only `stars` is recorded, so the title from `b` still wins. Row `two` is written
  // back from its changes, and the two inserted rows are recorded as weak inserts, which give way
  // to the real `three`.
  await a.store.sync.resetChangeTracking();
  assert.equal(await DeviceSyncInfos(a.store.dataContext).count(), 0);
  await converge(a.store, b.store);
  for (const { notes } of [a, b]) {
    assert.deepEqual(await notes.list({}, { sortBy: ['title'] }), [
      { noteId: one, title: 'newer', stars: 5 },
      { noteId: two, title: 'old' },
      { noteId: untracked, title: 'put in' },
      { noteId: three, title: 'real' },
    ]);
  }
});

test('a reset rebuilds a signed row that was tampered with, and records a seeded one', async () => {
  const store = await SyncedStore.open();
  const users = Users(store.dataContext);
  const [tampered, seeded] = [newIdentity('Ann').user, newIdentity('Bob').user];
  await users.save({ ...tampered });
  // There is no WHERE because Ann's is the only user row so far. Run after the next save, it would
  // rename Bob as well.
  store.sync.store.db.execSync("UPDATE Users SET name = 'Eve'");
  await users.dataSource.dataSource?.save({ ...seeded });
  // User rows are signed and so are recorded whole or not at all. The changed name fails the write
  // check, and the row is rewritten from its changes; Bob's row has no changes yet and gets one.
  await store.sync.resetChangeTracking();
  const other = await SyncedStore.open();
  await other.pullFrom(store);
  for (const { dataContext } of [store, other]) {
    assert.deepEqual(await Users(dataContext).list({}, { sortBy: ['name'] }), [tampered, seeded]);
  }
});

test('columns that an upgrade adds are filled from the changes, even after a kill, and reach new devices', async (t) => {
  const colour: Field = { name: 'colour', type: 'string', optional: true };
  const size: Field = { name: 'size', type: 'number' };
  const newer = notesMetaData({ versionNumber: 2 }, [colour, size]);
  const [old, ahead] = [await openNotes(), await openNotes({}, newer)];
  await ahead.notes.save({ noteId: one, title: 'a', colour: 'red', size: 3 });
  // `old` receives `colour` and `size` without having columns for them. They live on in its
  // changes alone, and the reset below must not lose them.
  await old.store.pullFrom(ahead.store);
  await old.notes.save({ noteId: one, title: 'b' });
  await old.notes.save({ noteId: two, title: 'c' });
  await old.store.sync.resetChangeTracking();
  await ahead.store.pullFrom(old.store);
  const killed = await old.store.restart();
  await breakOffUpgrade(t, killed, newer);
  const notes = await (await killed.restart()).table(newer);
  for (const table of [notes, ahead.notes]) {
    // For `one` the values come from the changes: red and 3. Nobody ever gave `two` a size, so the
    // required number becomes 0, while the optional `colour` stays absent.
    assert.deepEqual(await table.list({}, { sortBy: ['title'] }), [
      { noteId: one, title: 'b', colour: 'red', size: 3 },
      { noteId: two, title: 'c', size: 0 },
    ]);
  }
});

test('an upgrade of a built-in table also fills the columns of the one before it, which a kill broke off', async (t) => {
  // Three successive versions of one table: without extra columns, with `colour`, and with
  // `colour` and `shape`.
  const [first, second, third] = [[], ['colour'], ['colour', 'shape']].map((names) =>
    notesMetaData(
      { packageId: undefined },
      names.map((name) => ({ name, type: 'string', optional: true })),
    ),
  );
  const [old, ahead] = [await openNotes({}, first), await openNotes({}, second)];
  await ahead.notes.save({ noteId: one, title: 'a', colour: 'red' });
  await old.store.pullFrom(ahead.store);
  const killed = await old.store.restart();
  await breakOffUpgrade(t, killed, second!);
  // The `colour` column already exists here but is empty, so comparing columns would show `shape`
  // as the only new one. The fill that was broken off has to be remembered in some other way.
  const notes = await (await killed.restart()).table(third!);
  assert.deepEqual(await notes.list(), [{ noteId: one, title: 'a', colour: 'red' }]);
});

/** As a kill does once the new columns are there, and before they have their values. */
async function breakOffUpgrade(
  t: TestContext,
  store: SyncedStore,
  newer: ITableMetaData,
): Promise<void> {
  const { db } = store.sync.store;
  // Bound before the method is replaced; otherwise the replacement would call itself.
  const runInTransaction = db.runInTransaction.bind(db);
  t.mock.method(
    db,
    'runInTransaction',
    (...[work, options]: Parameters<typeof runInTransaction>) => {
      // `fillColumns` passes this option. Transactions without it run as usual, so the columns are
      // added and only their filling fails.
      if (options?.isFlushedLater)
        throw Object.assign(new Error('killed'), { code: 'SQLITE_IOERR' });
      return runInTransaction(work, options);
    },
  );
  // The table object is awaited before `assert.rejects` gets its promise, so the failure has to
  // come from `list`, the first use of the table.
  await assert.rejects((await store.table(newer)).list(), /killed/);
}

test('rows that lack a field which an upgrade makes required still reach new devices', async () => {
  const old = await openNotes();
  await old.notes.bulkSave([
    { noteId: one, title: 'a' },
    { noteId: two, title: 'b', stars: 2 },
    { noteId: three, title: 'c', stars: 3 },
  ]);
  // A save without `stars` takes the 2 away again, so `two` lacks the field just as `one` does,
  // though its history has a value.
  await old.notes.save({ noteId: two, title: 'b' });
  const fields = notesMetaData().fields.map((field) =>
    field.name === 'stars' ? { ...field, optional: false } : field,
  );
  const newer = notesMetaData({ versionNumber: 2, fields });
  const [upgraded, fresh] = [await old.store.restart(), await openNotes({}, newer)];
  const starsOf = async (notes: Table) =>
    (await notes.list({}, { sortBy: ['title'] })).map(({ stars }) => stars);
  // In order of title: `one` never had stars and `two` lost them, so both show the filler 0;
  // `three` keeps its 3.
  assert.deepEqual(await starsOf(await upgraded.table(newer)), [0, 0, 3]);
  await converge(upgraded, fresh.store);
  assert.deepEqual(await starsOf(fresh.notes), [0, 0, 3]);
  assert.deepEqual(await fresh.store.digest(), await upgraded.digest());

  // A device that is still on this version keeps its filler from those on a laxer one.
  const lax = await openNotes({}, notesMetaData({ versionNumber: 3 }));
  await lax.notes.save({ noteId: one, title: 'a' });
  const behind = await lax.store.restart();
  await (await behind.table(newer)).count();
  // The only active change is the original insert. Had the filler been recorded too, it would
  // travel to devices where the field is optional.
  assert.equal(behind.changes('active', NOTES).length, 1);
});

test('a deleted table stops travelling, and its rows return with its definition', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.save({ noteId: one, title: 'before' });
  await converge(a.store, b.store);
  await a.store.sync.deleteTable(NOTES);
  assert.equal(a.store.sync.store.hasTable(NOTES), false);
  await b.notes.save({ noteId: two, title: 'meanwhile' });
  await converge(a.store, b.store);
  // Deleting the table drops its changes in `a`, but it deletes no notes elsewhere: `b` keeps both
  // of its rows.
  assert.deepEqual([a.store.changes('active', NOTES), await b.notes.count()], [[], 2]);
  assert.deepEqual(await a.store.digest(), await b.store.digest());
  const request = { store: b.store.sync.storeId, after: 0, limit: 100, idsOnly: true };
  const served = b.store.changes('active').filter(({ tableName }) => tableName !== NOTES);
  // The table's changes are left out of the ids, yet `through` still reaches the end of the log,
  // so a reader moves past them without receiving them.
  assert.deepEqual(await b.store.asPeerOf(a.store).call('sync.list', request), {
    ids: served.map(({ changeId }) => changeId),
    through: b.store.sync.store.log.latestAppliedAt(),
    isLast: true,
  });

  // It reads past the table's changes at `b` before `b` hears that the table is back.
  const back = await a.store.restart();
  const notes = await back.table(notesMetaData());
  await converge(back, b.store);
  // `a` dropped its own copy, so both notes, `before` and `meanwhile`, must come back from `b`.
  assert.equal(await notes.count(), 2);

  await back.table(votesDefinition());
  await assert.rejects(back.sync.deleteTable('Users'), /built-in/);
  await assert.rejects(back.sync.deleteTable('SyncRecoveryQueue'), /built-in/);
  await assert.rejects(back.sync.deleteTable('Nothing'), /no table/);
  // A doubled quote inside a quoted SQL name stands for one quote, so the table is called `left
  // "over`. It has no definition, and deletion must quote the name correctly.
  await back.sync.store.db.exec('CREATE TABLE "left ""over" (id TEXT)');
  await back.sync.deleteTable('left "over');
  assert.equal(back.sync.store.hasTable('left "over'), false);
  await assert.rejects(back.sync.deleteTable(`Votes_${votesDefinition().packageId}`), /signed/);
});

test('a store is emptied only when an own device holds it all, and keeps what is local', async () => {
  // The same user id makes the two stores devices of one person, which is what lets one vouch for
  // the other.
  const own = { userId: newid(), groupId: null };
  const [a, b] = [await openNotes(own), await openNotes(own)];
  const local = await a.store.table(
    notesMetaData({ name: 'L', tableId: newid(), localOnly: true }),
  );
  await local.save({ noteId: one, title: 'local' });
  const variables = PersistentVars(a.store.dataContext);
  for (const scope of ['device', 'user'] as const) {
    await variables.save({ persistentVarId: '', name: scope, scope, value: { value: 1 } });
  }
  await a.notes.save({ noteId: one, title: 'a' });
  const peer = b.store.asPeerOf(a.store);
  await assert.rejects(a.store.sync.deleteLocalDatabase([peer]), /None of your other/);
  await b.store.pullFrom(a.store);
  // `b` now holds the change from `a` only as superseded by its own snapshot. That must still
  // count as having it.
  await b.notes.save({ noteId: one, title: 'b' }, { saveAsSnapshot: true });
  // The same store under another user id: holding all the data is not enough if the device is not
  // the user's own.
  const stranger = { ...peer, userId: newid() };
  await assert.rejects(a.store.sync.deleteLocalDatabase([stranger]), /None of your other/);

  await a.store.sync.deleteLocalDatabase([peer]);
  const state = async () => [
    (await variables.list({ name: { $in: ['device', 'user'] } })).map(({ name }) => name).sort(),
    await local.count(),
    await a.notes.count(),
  ];
  // The device variable and the local table exist nowhere else, so they stay. The user variable
  // and the note go, and return from `b` afterwards.
  assert.deepEqual(await state(), [['device'], 1, 0]);
  await converge(a.store, b.store);
  assert.deepEqual(await state(), [['device', 'user'], 1, 1]);
});

test('deletes that the other own device holds without their rows do not prevent the emptying', async () => {
  // The check accepts everything, but with a check in place a delete can be held back until its
  // row is there to judge by.
  const own = { userId: newid(), groupId: null, rules: { writeCheckFor: () => async () => {} } };
  const [a, b] = [await openNotes(own), await openNotes(own)];
  await a.notes.save({ noteId: one, title: 'deleted by both' });
  await converge(a.store, b.store);
  await b.notes.delete(one);
  // Saved and deleted before `b` hears of it, so `b` gets this delete without ever having had the
  // row. Note `one` was deleted on both sides independently.
  await a.notes.save({ noteId: two, title: 'never seen there' });
  for (const noteId of [two, one]) await a.notes.delete(noteId);
  const empty = () => a.store.sync.deleteLocalDatabase([b.store.asPeerOf(a.store)]);
  await assert.rejects(empty(), /None of your other/);
  await converge(a.store, b.store);
  await empty();
  assert.deepEqual(a.store.changes('active'), []);
});

test("two devices that are emptied at the same moment do not rely on each other's copy", async () => {
  const own = { userId: newid(), groupId: null };
  const [a, b] = [await openNotes(own), await openNotes(own)];
  await a.notes.save({ noteId: one, title: 'the only work' });
  await converge(a.store, b.store);
  // Either call may be refused, so the outcomes are ignored. What counts is that one copy survives
  // for the other store to fetch.
  await Promise.allSettled([
    a.store.sync.deleteLocalDatabase([b.store.asPeerOf(a.store)]),
    b.store.sync.deleteLocalDatabase([a.store.asPeerOf(b.store)]),
  ]);
  await converge(a.store, b.store);
  assert.deepEqual([await a.notes.count(), await b.notes.count()], [1, 1]);
});
