/*
 * Exercises a table over a SQL store, and the editable documents made from it. The table tests
 * write through the table or straight to its data source and compare the recorded events, where
 * local or remote tells whether the table took the write for its own. Some fake timers or replace
 * a data source method to fix the moment at which something happens. The document tests make edits
 * collide or lose an answer, then check both row and document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testDatabase } from '../../../test/support/database';
import { type Note, notesMetaData } from '../../../test/support/notes-table';
import { newid } from '../../util/ids';
import { SubscribableDataSource } from '../sources/subscribable-data-source';
import { SQLDataSource } from '../sql/sql-data-source';
import { FieldType } from '../types';
import { initDoc } from './editable-doc';
import { EventRegistry } from './event-registry';
import { Table } from './table';

/**
 * Keeps each event as text such as 'local insert a'. A bare store has no layer that reports
 * writes, so there the table looks up the row itself to tell an insert from an update.
 */
function notesTable({ metaData = notesMetaData(), isBare = false, tableClass = Table<Note> } = {}) {
  const store = new SQLDataSource<Note>(testDatabase(), metaData);
  const dataSource = isBare ? store : new SubscribableDataSource(store);
  const table = new tableClass(metaData, { dataSource, eventRegistry: new EventRegistry(newid()) });
  const heard: string[] = [];
  table.dataChanged.subscribe(({ source, op, dataObject }) =>
    heard.push(`${source} ${op} ${dataObject.title}`),
  );
  return { table, dataSource, heard };
}

const note = (title: string): Note => ({ noteId: newid(), title });

for (const isBare of [false, true]) {
  test(`each own write is one local event (${isBare ? 'bare store' : 'whole chain'})`, async () => {
    const { table, heard } = notesTable({ isBare });
    const saved = await table.save({ noteId: '', title: 'a' });
    await table.save({ ...saved, title: 'b' });
    await table.update({ ...saved, title: 'c' });
    await table.delete(saved.noteId);
    // The row is gone, so this call returns before it writes and adds no event.
    await table.delete(saved.noteId);
    await table.insert({ noteId: '', title: 'd' });
    assert.deepEqual(heard, [
      'local insert a',
      'local update b',
      'local update c',
      'local delete c',
      'local insert d',
    ]);
  });
}

test('a write made below the table is one remote event', async () => {
  const { dataSource, heard } = notesTable();
  const saved = await dataSource.save(note('a'));
  await dataSource.delete(saved.noteId);
  assert.deepEqual(heard, ['remote insert a', 'remote delete a']);
});

test('two saves of one new key at once both succeed, as an insert and an update', async () => {
  const { table, heard } = notesTable();
  const first = note('a');
  // Both writes share one id. Each takes the oldest kept event that a save can cause: the first
  // gets the insert, the second the update.
  await Promise.all([table.save(first), table.save({ ...first, title: 'b' })]);
  assert.deepEqual(heard, ['local insert a', 'local update b']);
  assert.equal((await table.get(first.noteId))?.title, 'b');
});

test("another's write that lands during ours is still reported, and last", async (t) => {
  const { table, dataSource, heard } = notesTable();
  const saved = await table.save(note('a'));
  // Bound before the mock takes its place; otherwise the mock would call itself without end.
  const update = dataSource.update.bind(dataSource);
  t.mock.method(dataSource, 'update', async (ours: Note) => {
    await update(ours);
    // The table's update is still pending, so both events are kept. It takes the first as its own,
    // and the second comes out as remote when the write ends.
    await update({ ...ours, title: 'theirs' });
    return ours;
  });
  await table.update({ ...saved, title: 'ours' });
  assert.deepEqual(heard.slice(1), ['local update ours', 'remote update theirs']);
});

test('a write that fails after its commit is reported before the failure', async (t) => {
  const { table, dataSource, heard } = notesTable();
  t.mock.method(dataSource, 'save', async (record: Note) => {
    // The event of this insert is kept before the throw, so the table can report it on its error
    // path.
    await dataSource.insert(record);
    throw new Error('late failure');
  });
  await assert.rejects(table.save(note('a')), /late failure/);
  assert.deepEqual(heard, ['local insert a']);
});

test('a save does not wait for its listeners', async () => {
  const { table } = notesTable();
  // This listener never settles; a save that awaited it would hang.
  table.dataChanged.subscribe(() => new Promise(() => {}));
  assert.equal((await table.save(note('a'))).title, 'a');
});

test('a bulk save is all or nothing, and reports each row', async () => {
  const { table, heard } = notesTable();
  const old = await table.save(note('old'));
  // The second row makes the call fail and the first must go with it: no event names 'lost', and
  // the final count is 3, not 4.
  await assert.rejects(table.bulkSave([note('lost'), { noteId: 'no id', title: 'bad' }]));
  await table.bulkSave([{ ...old, title: 'renewed' }, note('new')]);
  assert.deepEqual(heard.slice(1), ['local update renewed', 'local insert new']);
  // With insertOnly an existing row stays as it is and is answered as stored, hence 'renewed' and
  // not 'x'.
  const kept = await table.bulkSave([{ ...old, title: 'x' }, note('y')], { insertOnly: true });
  assert.deepEqual(
    kept.map(({ title }) => title),
    ['renewed', 'y'],
  );
  assert.equal(await table.count(), 3);
});

test("a bulk save does not pass by a table class's own checks", async () => {
  class GuardedTable extends Table<Note> {
    override async save(): Promise<Note> {
      throw new Error('refused');
    }
  }
  const { table } = notesTable({ tableClass: GuardedTable });
  // The table notices that its class has its own save and calls that instead of the store's bulk
  // path.
  await assert.rejects(table.bulkSave([note('a')]), /refused/);
});

test('cached reads last 30 s, misses 1 s, and end with a write', async (t) => {
  const { table, dataSource } = notesTable();
  const { noteId } = note('');
  const cachedTitle = async () => (await table.get(noteId, { useCache: true }))?.title;
  await table.count();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  assert.equal(await cachedTitle(), undefined);
  // Written past the table, which leaves its cache alone, so the remembered miss still answers
  // until 1000 ms have passed.
  await dataSource.save({ noteId, title: 'a' });
  assert.equal(await cachedTitle(), undefined);
  t.mock.timers.tick(1000);
  assert.equal(await cachedTitle(), 'a');
  await dataSource.save({ noteId, title: 'b' });
  // The title 'a' was cached after the last tick, so 29,999 + 1 ms reaches the 30 s limit exactly.
  t.mock.timers.tick(29_999);
  assert.equal(await cachedTitle(), 'a');
  t.mock.timers.tick(1);
  assert.equal(await cachedTitle(), 'b');
  await table.save({ noteId, title: 'c' });
  assert.equal(await cachedTitle(), 'c');
});

test('what was read into the cache during a write does not outlast it', async () => {
  const { table } = notesTable();
  const saved = await table.save(note('old'));
  const cached = () => table.get(saved.noteId, { useCache: true });
  // The cached read may find the old row while the save runs. The table forgets the id again after
  // the write, so the next read goes to the store.
  await Promise.all([table.save({ ...saved, title: 'new' }), cached()]);
  assert.equal((await cached())?.title, 'new');
  await Promise.all([table.delete(saved.noteId), cached()]);
  assert.equal(await cached(), undefined);
});

test('findOne refuses two matches only when asked to', async () => {
  const { table } = notesTable();
  await table.bulkSave([note('twin'), note('twin')]);
  assert.equal((await table.findOne({ title: 'twin' }))?.title, 'twin');
  // Asking for uniqueness fetches up to two rows instead of one, which is how the second twin is
  // noticed.
  await assert.rejects(table.findOne({ title: 'twin' }, { enforceUnique: true }), {
    message: `Matched more than one record for ${table.tableName} with query {"title":"twin"}`,
  });
});

test('a document counts its changes, validates, saves and loads', async () => {
  const { table } = notesTable();
  const doc = table.initDoc({ noteId: newid() });
  await assert.rejects(doc.save());
  assert.notEqual(doc.validationError(), null);
  doc.title = 'a';
  await doc.save();
  assert.deepEqual([doc.hasChanges(), doc.validationError()], [false, null]);
  doc.qs.stars(3);
  assert.deepEqual([doc.hasChanges(), doc.stars, doc.toJS().stars], [true, 3, 3]);

  const again = await table.getDoc(doc.primaryKey()).load();
  // The 3 stars were set after the save and never stored, so a fresh document does not see them.
  assert.deepEqual([again.title, again.stars, again.hasChanges()], ['a', undefined, false]);
  await again.delete();
  await assert.rejects(again.load(), {
    message: `Could not find doc for ${table.tableName}:${doc.noteId}`,
  });
});

test("two documents of one row keep each other's changes, and what is typed while a save runs", async () => {
  const { table } = notesTable();
  const stored = await table.save({ ...note('old'), stars: 1 });
  const [mine, theirs] = [table.initDoc({ ...stored }), table.initDoc({ ...stored })];
  theirs.title = 'theirs';
  await theirs.save();
  mine.stars = 5;
  const saving = mine.save();
  // Set after the save began: the store gets 5, while the document keeps 6 and still counts it as
  // a change.
  mine.stars = 6;
  await saving;
  assert.deepEqual(await table.get(stored.noteId), { ...stored, title: 'theirs', stars: 5 });
  assert.deepEqual([mine.title, mine.stars, mine.hasChanges()], ['theirs', 6, true]);
  await mine.save();
  assert.deepEqual([(await table.get(stored.noteId))?.stars, mine.hasChanges()], [6, false]);
});

test('a save says once that others changed the edited field or deleted the row, and then goes ahead', async () => {
  const { table } = notesTable();
  const { noteId } = await table.save(note('old'));
  const doc = await table.getDoc(noteId).load();
  for (const [change, message] of [
    [() => table.save({ noteId, title: 'theirs' }), /^Title was changed elsewhere/],
    [() => table.delete(noteId), /^This was deleted elsewhere/],
  ] as const) {
    doc.title += ' and mine';
    await change();
    await assert.rejects(doc.save(), { message });
    assert.equal(doc.hasChanges(), true);
    // The same change is not refused twice. This save overwrites the other title, and in the
    // second round brings the deleted row back.
    await doc.save();
    assert.equal((await table.get(noteId))?.title, doc.title);
  }
  assert.equal(doc.title, 'old and mine and mine');
});

test('a save whose answer was lost is not taken for the change of somebody else', async () => {
  const { table } = notesTable();
  let isLost = true;
  // Stores the row and then throws, so the document does not learn that its change arrived.
  const doc = initDoc(note('one'), table, async (row) => {
    const stored = await table.save(row);
    if (isLost) throw new Error('disconnected');
    return stored;
  });
  // In the second round the store already holds 'one two' from the attempt that seemed to fail.
  // The error must still be 'disconnected', not a notice of a change made elsewhere.
  for (const title of ['one two', 'one two three']) {
    doc.title = title;
    await assert.rejects(doc.save(), { message: 'disconnected' });
  }
  isLost = false;
  doc.title = 'four';
  await doc.save();
  assert.deepEqual([(await table.get(doc.noteId))?.title, doc.hasChanges()], ['four', false]);
});

test("a field named like one of a document's members breaks neither", async () => {
  const metaData = notesMetaData({}, [{ name: 'save', type: FieldType.string, defaultValue: 'x' }]);
  const { table } = notesTable({ metaData });
  // Calls the document's method although the row has a field of that name; the listed row shows
  // that the field kept its default 'x'.
  const doc = await table.initDoc(table.initRecord(note('a'))).save();
  assert.deepEqual(await table.list(), [{ noteId: doc.noteId, title: 'a', save: 'x' }]);
});
