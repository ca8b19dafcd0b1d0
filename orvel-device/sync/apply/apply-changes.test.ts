/*
 * Opens whole stores and checks what arrives when changes pass between them, or when hand-made
 * changes are fed to one of them. Changes travel by pullFrom and converge, which go from store to
 * store, or by receive, which hands a page straight to one store. The outcome is read from the
 * rows, the log's active, superseded and held changes, the recovery list and the digests. The
 * clock tests give a store a now function over a local variable, so assigning that variable moves
 * the device's time at once. Stores belong to one test each; the tests share only the console mock
 * and a few constants and helpers.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { DeviceSyncInfos } from '../../../sdk/data/changes/device-sync-infos';
import { userVar } from '../../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../../sdk/data/settings/update-variable';
import { Users } from '../../../sdk/data/users/users';
import { writeNotAuthorized, writeRefusedForGood } from '../../../sdk/data/write-check';
import { FieldType, type Row, type TableWriteCheck } from '../../../sdk/orm/types';
import { UNASKED } from '../../../sdk/orm/unasked';
import { deterministicPvarId, idFromKey, newid } from '../../../sdk/util/ids';
import { nextTurn } from '../../../sdk/util/timers';
import { NOTES, notesMetaData } from '../../../test/support/notes-table';
import { newIdentity } from '../../../test/support/people';
import { holdSteadyClock } from '../../../test/support/process-clock';
import {
  converge,
  forgeChange,
  SyncedStore,
  type SyncedStoreOptions,
} from '../../../test/support/synced-stores';
import { MAX_ANSWER_BYTES } from '../exchange/protocol';

// Mocked for the whole file and not restored, so a warning such as the one for a table that cannot
// be built does not show up in the test output.
mock.method(console, 'warn', () => {});

const [one, two] = [idFromKey('1'), idFromKey('2')];
const MINUTE_MS = 60_000;

async function openNotes(options?: SyncedStoreOptions, metaData = notesMetaData()) {
  const store = await SyncedStore.open(options);
  return { store, notes: await store.table(metaData) };
}

/**
 * Makes a whole-row change for record one unless told otherwise. A given recordId also becomes the
 * noteId in the default value, since fitsTable refuses a row whose key differs from its record. A
 * delete has to pass value: undefined explicitly: the spread copies that too and so removes the
 * default row, which a delete may not carry. A path given without a value keeps the whole row as
 * the field's value.
 */
function noteChange(content: Partial<Parameters<typeof forgeChange>[0]> = {}, madeAt?: number) {
  const { recordId = one } = content;
  const whole = { tableName: NOTES, recordId, value: { noteId: recordId, title: 'a' } };
  return forgeChange({ ...whole, ...content }, madeAt);
}

/**
 * Names one table only, so the check that a test passes in is not handed the rows of definitions,
 * users or settings that the same store writes.
 */
function checkingNotes(check: TableWriteCheck): SyncedStoreOptions {
  return { rules: { writeCheckFor: ({ name }) => (name === 'Notes' ? check : undefined) } };
}

// Here c never meets a before its result is checked, so a's edits can reach it only by way of b.
test('edits of different fields merge, travel on through others, and are reported as remote', async () => {
  const [a, b, c] = [await openNotes(), await openNotes(), await openNotes()];
  await a.notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'a', stars: 1 })));
  await converge(a.store, b.store, c.store);
  const events: string[] = [];
  c.notes.dataChanged.subscribe(({ op, source }) => events.push(`${source} ${op}`));
  // Leaving out stars clears that field, so this edit touches stars alone, while b's next one
  // keeps stars at 1 and touches the title alone. Merged, they give title b and no stars.
  await a.notes.save({ noteId: one, title: 'a' });
  await b.notes.save({ noteId: one, title: 'b', stars: 1 });
  await a.notes.delete(two);
  await b.store.pullFrom(a.store);
  await c.store.pullFrom(b.store);
  assert.deepEqual(await c.notes.list(), [{ noteId: one, title: 'b' }]);
  // The same changes come round once more after this reset. The event list must still hold its two
  // entries, since a change that is already here alters no row and is not reported.
  await c.store.sync.resetDeviceSyncInfo();
  await converge(a.store, b.store, c.store);
  assert.deepEqual(events, ['remote delete', 'remote update']);
  assert.deepEqual(await a.store.digest(), await c.store.digest());
});

// A delete wins over what was written before it and loses to a person's later edit. Row two has
// only an earlier edit and one by the program, so it stays away. Row one gets two later edits and
// comes back.
test('what two people write in a row that another has deleted before keeps it for all, with both edits', async () => {
  const [a, b, c, reader] = [
    await openNotes(),
    await openNotes(),
    await openNotes(),
    await openNotes({ storeOptions: { localUser: { userId: 'r', isWriter: async () => false } } }),
  ];
  const stores = [a, b, c, reader].map(({ store }) => store);
  await a.notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'a', stars: 1 })));
  await converge(...stores);
  await b.notes.save({ noteId: two, title: 'written before its delete' });
  await a.notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'last', stars: 1 })));
  for (const noteId of [one, two]) await a.notes.delete(noteId);
  // The row that b and c still have is title a, stars 1. So b changes only the title and c, in the
  // next save, only the stars, which is why the revived row is title b with stars 2 and not either
  // one's whole version.
  await b.notes.save({ noteId: one, title: 'b', stars: 1 });
  await c.notes.save({ noteId: one, title: 'a', stars: 2 });
  // What the program writes by itself brings nothing back.
  await c.notes.save({ noteId: two, title: 'a', stars: 2 }, UNASKED);
  // The reader gets the deletes first and the edits that undo them later, and cannot write a
  // change of its own to repair the row. It must still end with the same digest as a.
  await reader.store.pullFrom(a.store);
  await converge(...stores);
  for (const { notes } of [a, b, c, reader]) {
    assert.deepEqual(await notes.list(), [{ noteId: one, title: 'b', stars: 2 }]);
  }
  assert.deepEqual(await a.store.digest(), await reader.store.digest());
});

// The stars edit is dated 1000 ms after savedAt and the ten deletes 0 to 9 ms after it, so the row
// outlives each of them, including the title that was written before.
test('a row that is kept against one delete after another is stored once', async () => {
  const { store, notes } = await openNotes();
  const title = 'x'.repeat(10_000);
  await notes.save({ noteId: one, title });
  const savedAt = Date.now() + 1;
  await store.receive([noteChange({ path: '/stars', value: 3 }, savedAt + 1000)]);
  for (let at = savedAt; at < savedAt + 10; at++) {
    await store.receive([noteChange({ op: 'delete', value: undefined }, at)]);
  }
  assert.deepEqual(await notes.get(one), { noteId: one, title, stars: 3 });
  // As JSON the title alone takes 10,002 characters with its quotes, so this bound counts a copy
  // of the title as well as a copy of the whole row. One such value may exist after ten deletes; a
  // fresh copy for each delete would make the log grow with the size of the row.
  const values = (['active', 'superseded'] as const).flatMap((state) => store.changes(state));
  assert.equal(values.filter(({ value }) => Number(value?.length) > 10_000).length, 1);
});

test('the request for the next page can leave before this one is written', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.bulkSave(Array.from({ length: 150 }, () => ({ noteId: newid(), title: 'a' })));
  const writtenAtSending: number[] = [];
  // The count is taken as a request leaves, before its answer exists. Two zeros therefore mean
  // that the second page was asked for while none of the first had been stored.
  await b.store.pullFrom(a.store, async (name, _request, pass) => {
    await nextTurn(); // as on a socket
    if (name === 'sync.list') writtenAtSending.push(b.store.changes('active', NOTES).length);
    return pass();
  });
  assert.deepEqual([writtenAtSending, await b.notes.count()], [[0, 0], 150]);
});

// Two bounds pull against each other: 1300 rows may cost at most four list requests, and yet one
// commit may write at most 600 of them, so at least three commits are needed. Both hold for a
// device of the same user and for one of somebody else.
test('many missed rows take few requests, and are written a page at a time', async () => {
  const a = await openNotes();
  await a.notes.bulkSave(Array.from({ length: 1300 }, () => ({ noteId: newid(), title: 'a' })));
  for (const userId of [a.store.userId, newid()]) {
    const b = await openNotes({ userId });
    const rowsWritten: number[] = [];
    // The listener only collects the sizes, since a commit listener must not throw. Commits that
    // touch other tables count as 0.
    b.store.sync.store.onCommit(({ recordIdsByTableName }) => {
      rowsWritten.push(recordIdsByTableName.get(NOTES)?.size ?? 0);
    });
    let pageCount = 0;
    await b.store.pullFrom(a.store, (name, _request, pass) => {
      if (name === 'sync.list') pageCount++;
      return pass();
    });
    assert.equal(await b.notes.count(), 1300);
    assert.ok(pageCount <= 4, `${pageCount} pages`);
    assert.ok(Math.max(...rowsWritten) <= 600, `Written at once: ${rowsWritten}`);
  }
});

// After four failed pulls an ordinary one still brings the note. Had a broken page counted as
// read, the checkpoint would have moved past that note and it would not be asked for again.
test('a page that holds no list of changes fails the pull, and is not passed by', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.save({ noteId: one, title: 'a' });
  for (const changes of [Buffer.from('[{'), Buffer.from('{}'), '[]', 7]) {
    // Only the changes are swapped in an otherwise genuine answer, so nothing else can be the
    // reason for the failure. The text '[]' is refused too, although it would parse as an empty
    // list.
    const pull = b.store.pullFrom(a.store, async (_name, _request, pass) => ({
      ...(await pass()),
      changes,
    }));
    await assert.rejects(pull, { message: 'Malformed sync.list answer' });
  }
  await b.store.pullFrom(a.store);
  assert.equal(await b.notes.count(), 1);
});

test('malformed changes are left out, and the good ones around them arrive', async () => {
  const { store, notes } = await openNotes();
  const variable = { persistentVarId: one, name: 'n', scope: 'device', value: {} };
  // Opening the table may already have logged changes, so the final comparison starts from what is
  // here now.
  const before = store.changes('active');
  const good = noteChange({ recordId: two });
  // A whole row must be a plain object whose key equals its record id, so noteId two under record
  // one fails. A field's path must survive being turned into a field name and back, and may name
  // neither the primary key nor __proto__. The unreadable date is aimed at record two and dated
  // later than the good change: if it were stored, it would spoil the one row that should arrive.
  await store.receive([
    null,
    'text',
    { ...noteChange(), op: 'drop' },
    { ...noteChange(), changeId: 'short' },
    { ...noteChange(), createdAt: Number.NaN },
    { ...noteChange(), value: '{not json' },
    { ...noteChange(), value: `${'['.repeat(100_000)}${']'.repeat(100_000)}` },
    noteChange({ value: ['a list'] }),
    noteChange({ recordId: two, path: '/title', value: '__DATE never' }, Date.now() + 1000),
    noteChange({ value: { noteId: two, title: 'under another id' } }),
    noteChange({ op: 'delete', path: '/title', value: undefined }),
    ...['/', '/title'].map((path) => noteChange({ op: 'patch-text', path })),
    ...['/noteId', '/a/b', 'title', '/__proto__', '/~2'].map((path) => noteChange({ path })),
    forgeChange({ tableName: 'PersistentVars', recordId: one, value: variable }),
    forgeChange({ tableName: 'Users', recordId: one, path: '/name', value: 'unsigned' }),
    forgeChange({ tableName: 'DeviceSyncTracking', recordId: one, value: { deviceId: one } }),
    forgeChange({ tableName: 'ChangeTrackingV2', recordId: one, value: { changeId: one } }),
    good,
    good,
  ]);
  assert.deepEqual(await notes.list(), [{ noteId: two, title: 'a' }]);
  // The good change is sent twice and logged once. Nothing is held either: what does not fit its
  // table is dropped, whereas changes that merely come too soon for their table are kept.
  assert.deepEqual([store.changes('active'), store.changes('held')], [[...before, good], []]);
});

// A misfit stays in the log without showing in the row, which keeps the last value that fits. Here
// stars stays 3 although 'many' is newer, and it is not listed for recovery.
test('a value that its field cannot hold waits for a later schema, and nobody loses an edit', async () => {
  const [a, b, late] = [await openNotes(), await openNotes(), await openNotes()];
  await a.notes.save({ noteId: one, title: 'a', stars: 3 });
  await converge(a.store, b.store);
  // The second change has no value of its own, so it puts noteChange's default row object into the
  // title. Unlike 'many', it is later overruled, by b's title, which is dated another second
  // ahead.
  await a.store.receive([
    noteChange({ path: '/stars', value: 'many' }, Date.now() + 1000),
    noteChange({ path: '/title' }, Date.now() + 1000),
  ]);
  await b.notes.save({ noteId: one, title: 'b', stars: 3 }, { writtenAt: Date.now() + 2000 });
  await converge(a.store, b.store, late.store);
  for (const { notes, store } of [a, b, late]) {
    assert.deepEqual(await notes.list(), [{ noteId: one, title: 'b', stars: 3 }]);
    assert.deepEqual(await store.sync.recovery.list(), []);
  }
  const fields = notesMetaData().fields.map((field) =>
    field.name === 'stars' ? { ...field, type: FieldType.string } : field,
  );
  // This device first met the row together with its misfit. When version 2 makes stars a string,
  // the value that waited in its log comes into force without anybody sending it again.
  const upgraded = await (await late.store.restart()).table(
    notesMetaData({ versionNumber: 2, fields }),
  );
  assert.equal((await upgraded.get(one))?.stars, 'many');
});

// The first change carries the real one's id but belongs to another record. If an id alone decided
// whether a change is known, the real change would be taken for a repeat and lost.
test('nobody can use up the id of a change to keep that change away', async () => {
  const { store, notes } = await openNotes();
  const real = noteChange();
  await store.receive([{ ...noteChange({ recordId: two }), changeId: real.changeId }]);
  await store.receive([real]);
  assert.equal(await notes.count(), 2);
});

// A change counts as early by the later of two times, its createdAt and the time in its id, so the
// loop puts each in turn 11 minutes ahead. After two minutes it is 9 minutes ahead, which is
// within the tolerance, and the same page is taken to its end.
test('a change from the future ends the page, and is met again when its time has come', async () => {
  const start = Date.now();
  const dates = [{ createdAt: start + 11 * MINUTE_MS }, { madeAt: start + 11 * MINUTE_MS }];
  for (const { createdAt = start, madeAt = start } of dates) {
    let now = start;
    const { store, notes } = await openNotes({ storeOptions: { now: () => now } });
    const sender = { deviceId: newid() };
    const early = noteChange({ recordId: two, createdAt }, madeAt);
    const page = [noteChange({}, start), early, noteChange({ recordId: newid() }, start)];
    // False tells the caller that the page was not finished. The third note is on time but stands
    // behind the early one, so it waits too: one note now, three after the second attempt.
    assert.equal(await store.receive(page, sender), false);
    assert.equal(await notes.count(), 1);
    // The log's clock must not follow the date of a change that was turned away, or this device's
    // own next changes would be stamped ahead as well.
    assert.ok(store.sync.store.log.table.clock.value < start + MINUTE_MS);
    now += 2 * MINUTE_MS;
    assert.equal(await store.receive(page, sender), true);
    assert.equal(await notes.count(), 3);
  }
});

// The relay has no definition for the table, so it can neither write the row nor serve the change,
// and late gets nothing at first. Pulling from the author brings the definition, which releases
// the held change, and the same pull by late then succeeds.
test('changes of an unknown table are held, and passed on once its definition has come', async () => {
  const [author, relay, late] = [await openNotes(), await SyncedStore.open(), await openNotes()];
  await relay.receive([noteChange()]);
  await late.store.pullFrom(relay);
  assert.deepEqual([relay.changes('held').length, await late.notes.count()], [1, 0]);
  await relay.pullFrom(author.store);
  await late.store.pullFrom(relay);
  assert.deepEqual([relay.changes('held').length, await late.notes.count()], [0, 1]);
});

test('tables that are first used together all reach a device without their package', async () => {
  const [author, other] = [await SyncedStore.open(), await SyncedStore.open()];
  // The three tables are requested before any of them is used, so their definitions are made side
  // by side. Each must reach the other device, or that table's rows would be held there.
  const tables = ['Notes', 'Drafts', 'Letters'].map((name) =>
    author.dataContext.tableContainer.getTable(notesMetaData({ name, tableId: idFromKey(name) })),
  );
  for (const table of tables) await table.save({ noteId: one, title: 'a' });
  await other.pullFrom(author);
  assert.deepEqual([other.changes('held'), await other.digest()], [[], await author.digest()]);
});

// The refused changes are dated later than the accepted one: title a at 0, never at 1000, forged
// at 2000 and the delete at 3000 ms. If dates were compared before the check had its say, the
// newest would replace title a and then be refused, leaving nothing.
test('a refused change alters nothing, supersedes nothing and is not served', async () => {
  const check: TableWriteCheck = async (_stored, row) => {
    if (row?.title === 'never') throw writeRefusedForGood(NOTES, 'never');
    if (row?.title !== 'a') throw writeNotAuthorized(NOTES, 'no');
  };
  const [{ store, notes }, other] = [await openNotes(checkingNotes(check)), await openNotes()];
  const titled = (title: string, laterMs: number) =>
    noteChange({ value: { noteId: one, title } }, Date.now() + laterMs);
  const deleted = noteChange({ op: 'delete', value: undefined }, Date.now() + 3000);
  await store.receive([deleted]);
  assert.deepEqual(await store.sync.recovery.list(), []);
  await store.receive([titled('forged', 2000), titled('never', 1000), titled('a', 0)]);
  await other.store.pullFrom(store);
  for (const table of [notes, other.notes]) {
    assert.deepEqual(await table.list(), [{ noteId: one, title: 'a' }]);
  }
  const [entry] = await store.sync.recovery.list();
  // Two of the refused changes stay held, as a later change of authority may still admit them, and
  // the recovery entry gives authorization as the reason. Compaction must not clear them away,
  // even when called with an infinite argument.
  assert.deepEqual([store.changes('held').length, entry?.parkedReason], [2, 'authorization']);
  await store.sync.compactDatabase(Number.POSITIVE_INFINITY);
  assert.equal(store.changes('held').length, 2);
});

// The page starts with two deletes, yet the check for them already knows the new row titled a. So
// the rows to be kept are judged before the deletes, whatever their order in the page.
test('a check hears only of rows of the page that it has accepted', async () => {
  const heard: Row[] = [];
  const check: TableWriteCheck = async (_stored, row, { retainedRows, deletedRecordIds }) => {
    if (row?.title === 'forged') throw writeNotAuthorized(NOTES, 'no');
    const titles = retainedRows?.map(({ title }) => title);
    if (!row) heard.push({ titles, deleted: [...(deletedRecordIds ?? [])] });
  };
  const { store, notes } = await openNotes(checkingNotes(check));
  await notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'here' })));
  const forgedId = newid();
  await store.receive([
    ...[one, two].map((recordId) =>
      noteChange({ recordId, op: 'delete', value: undefined }, Date.now() + 1000),
    ),
    noteChange({ recordId: forgedId, value: { noteId: forgedId, title: 'forged' } }),
    noteChange({ recordId: newid() }),
  ]);
  // The forged row is missing from both titles because it was refused. The second delete also
  // hears of the first, which had been accepted by then; the first hears of none, not even that
  // another is waiting in the page.
  assert.deepEqual(heard, [
    { titles: ['a'], deleted: [] },
    { titles: ['a'], deleted: [one] },
  ]);
});

// The check is asynchronous, so a local save can slip in between reading the record and writing
// the result. The outcome must combine both: title b from the received change and stars 5 from the
// save.
test('a save made while its record is being checked is not lost', async () => {
  let meanwhile: (() => Promise<unknown>) | undefined;
  const { store, notes } = await openNotes(
    checkingNotes(async () => {
      const save = meanwhile;
      // Cleared before the save starts, since that save can come through this same check and would
      // otherwise start another one without end.
      meanwhile = undefined;
      await save?.();
    }),
  );
  await notes.save({ noteId: one, title: 'a' });
  meanwhile = () => notes.save({ noteId: one, title: 'a', stars: 5 });
  await store.receive([noteChange({ path: '/title', value: 'b' }, Date.now() + 1000)]);
  assert.deepEqual(await notes.list(), [{ noteId: one, title: 'b', stars: 5 }]);
});

// The authority changes while the check is still running, so its refusal is out of date by the
// time it is thrown. The change has to be checked again rather than left held. The check uses
// store before the assignment below is done, which works only because it first runs after
// openNotes has answered.
test('a change refused just before the authority changes is tried again', async () => {
  let isAllowed = false;
  const { store, notes } = await openNotes(
    checkingNotes(async () => {
      if (isAllowed) return;
      isAllowed = true;
      store.sync.noteAuthorityChange();
      throw writeNotAuthorized(NOTES, 'not yet');
    }),
  );
  await store.sync.settle();
  await store.receive([noteChange()]);
  assert.equal(await notes.count(), 1);
});

// The error names the table and carries SQLITE_FULL, a code that stands for trouble with the
// storage and not with one row. Such a failure has to end the pull. If it were put down to the
// change, the page would count as read and the note would be missing for good.
test('a failure of the store fails the page, and the checkpoint stays behind it', async (t) => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.save({ noteId: one, title: 'a' });
  const { db } = b.store.sync.store;
  // Bound before the mock takes its place: calling db.execSync inside the mock would call the mock
  // again, and a detached method would lose its this.
  const execSync = db.execSync.bind(db);
  const failing = t.mock.method(db, 'execSync', (sql: string, params: unknown[]) => {
    if (sql.includes(NOTES)) throw Object.assign(new Error('disk full'), { code: 'SQLITE_FULL' });
    return execSync(sql, params);
  });
  await assert.rejects(b.store.pullFrom(a.store), /disk full/);
  assert.equal(await DeviceSyncInfos(b.store.dataContext).count(), 0);
  failing.mock.restore();
  await b.store.pullFrom(a.store);
  // The empty recovery list shows that the failed write was not recorded against the note.
  assert.deepEqual([await b.notes.count(), await b.store.sync.recovery.list()], [1, []]);
});

// Refusing room must stop the pull before a note is written and without moving the checkpoint, so
// that the same pull brings the note once there is room. The replaced method belongs to this
// test's own database and needs no restoring.
test('a catch-up leaves the room that the user needs, and goes on once there is more', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.save({ noteId: one, title: 'a' });
  const { db } = b.store.sync.store;
  db.assertRoom = () => Promise.reject(new Error('The disk is full'));
  await assert.rejects(b.store.pullFrom(a.store), /disk is full/);
  assert.equal(await b.notes.count(), 0);
  db.assertRoom = () => Promise.resolve();
  await b.store.pullFrom(a.store);
  assert.equal(await b.notes.count(), 1);
});

test('long values travel in pieces but are read once, and no answer outgrows its bound', async (t) => {
  const [a, b] = [await openNotes(), await openNotes()];
  const reads = t.mock.method(a.store.sync.store.db, 'allSync').mock;
  // The euro sign takes three bytes in UTF-8, so the first title is three times as large as an
  // answer may be and has to be cut by bytes, not by characters. The nine titles of 300,000 bytes
  // test how long values share answers.
  const titles = ['€'.repeat(MAX_ANSWER_BYTES), ...Array(9).fill('x'.repeat(300_000)), 'short'];
  const watch: Parameters<SyncedStore['pullFrom']>[1] = async (_name, _request, pass) => {
    const answer = await pass();
    assert.ok(Object(answer.bytes ?? answer.changes ?? []).length < MAX_ANSWER_BYTES * 1.01);
    return answer;
  };
  // The second time ids come first, since the page before was known.
  for (const round of [1, 2]) {
    await a.notes.bulkSave(titles.map((title) => ({ noteId: newid(), title })));
    await b.store.pullFrom(a.store, watch);
    assert.equal(await b.notes.count(), round * titles.length);
    // The mock keeps its calls over both rounds, so the expected total is 1 and then 2: one query
    // for the long values in each round, however many pieces they are sent in.
    const longReads = reads.calls.filter(({ arguments: [sql] }) => sql.includes('AS BLOB'));
    assert.equal(longReads.length, round);
    // Handing b this change directly means that its next pull meets something it already has. The
    // note is deleted again and the delete handed over likewise, which keeps the counts at 11 and
    // 22.
    await a.notes.save({ noteId: newid(), title: 'echo' });
    await b.store.receive(a.store.changes('active').slice(-1));
    await b.store.pullFrom(a.store);
    await a.notes.delete((await a.notes.findOne({ title: 'echo' }))!);
    await b.store.receive(a.store.changes('active').slice(-1));
  }
  await b.store.pullFrom(a.store);
  assert.deepEqual(await b.notes.list(), await a.notes.list());
});

// The user is saved after 500 notes, so reading the log in order would bring it last. It must be
// here when the first list request leaves, and hence has to arrive by an earlier request.
test('a new device has what it needs to open the apps before it reads the log', async () => {
  const [a, b] = [await openNotes(), await openNotes()];
  await a.notes.bulkSave(Array.from({ length: 500 }, () => ({ noteId: newid(), title: 'older' })));
  await Users(a.store.dataContext).save({ ...newIdentity('Ann').user });
  const userCounts: number[] = [];
  await b.store.pullFrom(a.store, async (name, _request, pass) => {
    if (name === 'sync.list') userCounts.push(await Users(b.store.dataContext).count());
    return pass();
  });
  assert.equal(userCounts[0], 1);
  assert.equal(await b.notes.count(), 500);
});

// On b the device's setting hides the user's, but b still passes the user's on: c reads 'of the
// user' and hears nothing of 'of b alone'.
test("a device's own settings never leave it, and no setting of the user replaces them", async () => {
  const own = { userId: newid(), groupId: null };
  const [a, b, c] = [
    await SyncedStore.open(own),
    await SyncedStore.open(own),
    await SyncedStore.open(own),
  ];
  const save = ({ dataContext }: SyncedStore, scope: 'device' | 'user', value: string) =>
    PersistentVars(dataContext).save({ persistentVarId: '', name: 'n', scope, value: { value } });
  const valueAt = ({ dataContext }: SyncedStore) =>
    PersistentVars(dataContext).getPersistentVarValue('n');
  await save(b, 'device', 'of b alone');
  await save(a, 'user', 'of the user');
  await b.pullFrom(a);
  await c.pullFrom(b);
  assert.deepEqual([await valueAt(b), await valueAt(c)], ['of b alone', 'of the user']);
  await b.sync.resetChangeTracking();
  await PersistentVars(b.dataContext).delete(deterministicPvarId('n'));
  const idsIn = (store: SyncedStore) => store.changes('active').map(({ changeId }) => changeId);
  // After its tracking is reset, b must list the same change ids as a, in the same order. An extra
  // id would mean that the device's setting, or its delete, had entered the log.
  assert.deepEqual(idsIn(b), idsIn(a));
  assert.equal(await valueAt(b), 'of the user');

  // Somebody chooses to keep it on this device, and then its app reads what all devices share.
  await save(b, 'device', 'of b again');
  const { userContext } = b.user;
  const variable = userVar<string>('n', { userContext });
  // The result 'of the user and b' shows that the update started from the shared value and not
  // from 'of b again'. From then on b reads the shared value too, while its own row stays stored
  // unchanged.
  await updateVariable(variable, (value) => `${value} and b`);
  await converge(a, b, c);
  for (const store of [a, b, c]) assert.equal(await valueAt(store), 'of the user and b');
  const kept = await PersistentVars(b.dataContext).findOne({ scope: 'device' });
  assert.deepEqual(kept?.value, { value: 'of b again' });
});

// The year ahead covers three ways of writing: a snapshot, a weak insert and, after the clock is
// right, an ordinary edit on top of them.
test('changes written under a wrong clock are written again before anybody gets them', async () => {
  let offsetMs = 0;
  const a = await openNotes({ storeOptions: { now: () => Date.now() + offsetMs } });
  const b = await openNotes();
  await a.notes.save({ noteId: one, title: 'right' });
  await converge(a.store, b.store);
  offsetMs = 365 * 24 * 60 * MINUTE_MS;
  await a.notes.save({ noteId: one, title: 'wrong' }, { saveAsSnapshot: true });
  await a.notes.save({ noteId: two, title: 'weak' }, { weakInsert: true });
  offsetMs = 0;
  await a.notes.save({ noteId: one, title: 'wrong', stars: 1 });
  // A change still dated a year ahead would be early for b and end the page, so the pull could not
  // answer true. The later edit by b then has to win on a as well, which it could not against such
  // a date.
  assert.equal(await b.store.pullFrom(a.store), true);
  assert.deepEqual(await b.notes.list(), await a.notes.list());
  await b.notes.save({ noteId: one, title: 'later', stars: 1 });
  await a.notes.save({ noteId: newid(), title: 'on time again' });
  await converge(a.store, b.store);
  assert.equal((await a.notes.get(one))?.title, 'later');
  assert.deepEqual(await a.store.digest(), await b.store.digest());
});

// passedMs is the true time that both devices share, and aheadMs the error of a alone. Each edit
// comes one true hour after the last, so the expected winner is simply the edit made last,
// whatever a's clock said.
test('edits under a wrong clock, and those after it was set right, count from when they were made', async () => {
  const day = 24 * 60 * MINUTE_MS;
  let [passedMs, aheadMs] = [0, 9 * day];
  const b = await openNotes({ storeOptions: { now: () => Date.now() + passedMs } });
  await b.notes.bulkSave([one, two].map((noteId) => ({ noteId, title: 'old' })));
  const a = await openNotes({ storeOptions: { now: () => Date.now() + passedMs + aheadMs } });
  await a.store.pullFrom(b.store);
  const titles = async () => [(await a.notes.get(one))?.title, (await a.notes.get(two))?.title];
  const editOn = ({ notes }: typeof a, noteId: string, title: string) => {
    passedMs += day / 24;
    return notes.save({ noteId, title });
  };

  await editOn(b, one, 'before');
  await editOn(a, one, 'ahead');
  await editOn(a, two, 'ahead');
  aheadMs = 0;
  await editOn(a, two, 'right again');
  await editOn(b, two, 'after');
  // Row one was edited by b in hour 1 and by a in hour 2, so 'ahead' stands. Row two was edited by
  // a in hours 3 and 4 and by b in hour 5, so 'after' stands, although a's hour 3 was stamped nine
  // days later.
  await converge(a.store, b.store);
  assert.deepEqual(await titles(), ['ahead', 'after']);

  aheadMs = day / 2; // for a moment, and nobody is met before that time has come
  await editOn(a, one, 'a moment ahead');
  aheadMs = 0;
  // The edit of hour 6 was stamped as hour 18. A day later that stamp no longer looks like the
  // future, so the error has to be noticed now, or it would beat b's edit of hour 7.
  await a.store.sync.correctClock(); // as each minute
  await editOn(b, one, 'later');
  passedMs += day;
  await converge(a.store, b.store);
  assert.deepEqual(await titles(), ['later', 'after']);

  aheadMs = 60 * day;
  await editOn(a, one, 'nobody can tell when');
  // This time the store is restarted between the edit and the correction. An edit whose true time
  // is in doubt must give way to b's.
  const restarted = await a.store.restart();
  aheadMs = 0;
  await editOn(b, one, 'weeks of work');
  await converge(restarted, b.store);
  assert.equal((await b.notes.get(one))?.title, 'weeks of work');
  assert.deepEqual(await restarted.digest(), await b.store.digest());
});

// In true time a person writes on a at hour 0 and on b at hour 1, and the program writes on a at
// hour 2. The person's later decision stands: the program's write is the newest, but must not
// carry a's older edit past it.
test('what the program writes under a wrong clock overrules nobody once that is set right', async () => {
  const hour = 60 * MINUTE_MS;
  let [passedMs, aheadMs] = [0, 0];
  const a = await openNotes({ storeOptions: { now: () => Date.now() + passedMs + aheadMs } });
  const b = await openNotes({ storeOptions: { now: () => Date.now() + passedMs } });
  await a.notes.save({ noteId: one, title: 'old' });
  await converge(a.store, b.store);
  aheadMs = 365 * 24 * hour;
  await a.notes.save({ noteId: one, title: 'ahead' });
  passedMs += hour;
  await b.notes.save({ noteId: one, title: 'decided since' });
  passedMs += hour;
  await a.notes.save({ noteId: one, title: 'by the program' }, UNASKED);
  aheadMs = 0;
  await converge(a.store, b.store);
  assert.equal((await a.notes.get(one))?.title, 'decided since');
  assert.deepEqual(await a.store.digest(), await b.store.digest());
});

// Both writes replace 'old' and so share a date, which leaves the order of writing to decide. The
// first was made at minute 0 but stamped as minute 60, the second at minute 15. Taken as stamped,
// the wrong one would win.
test('of two versions with one date the last stands, though the earlier was written by a clock ahead', async () => {
  const hour = 60 * MINUTE_MS;
  let [passedMs, aheadMs] = [0, 0];
  const a = await openNotes({ storeOptions: { now: () => Date.now() + passedMs + aheadMs } });
  const b = await openNotes({ storeOptions: { now: () => Date.now() + passedMs } });
  await a.notes.save({ noteId: one, title: 'old' });
  await converge(a.store, b.store);
  aheadMs = hour;
  // Dated just after the version that it replaces, as a new name in one's profile is.
  await a.notes.save({ noteId: one, title: 'ahead' }, UNASKED);
  passedMs += hour / 4;
  await b.notes.save({ noteId: one, title: 'last' }, UNASKED);
  passedMs += hour / 4;
  await a.store.sync.correctClock(); // as each minute
  aheadMs = 0;
  await converge(a.store, b.store);
  assert.equal((await a.notes.get(one))?.title, 'last');
  assert.deepEqual(await a.store.digest(), await b.store.digest());
});

// The two equal writes are from day 30 and day 50, and the clock is then put back from day 70 to
// day 40. The second now lies ten days ahead and the first does not. Being the same value, it must
// not keep c from getting the new title.
test('two devices that write the same under a wrong clock are read once that is set right', async () => {
  const day = 24 * 60 * MINUTE_MS;
  let passedMs = 0;
  const options = { storeOptions: { now: () => Date.now() + passedMs } };
  const [a, b, c] = [await openNotes(options), await openNotes(options), await openNotes(options)];
  await a.notes.save({ noteId: one, title: 'old' });
  await converge(a.store, b.store, c.store);
  passedMs += 30 * day;
  await a.notes.save({ noteId: one, title: 'new' }, UNASKED);
  passedMs += 20 * day;
  await b.notes.save({ noteId: one, title: 'new' }, UNASKED);
  passedMs += 20 * day;
  await converge(a.store, b.store);
  passedMs -= 30 * day;
  await converge(a.store, c.store);
  assert.equal((await c.notes.get(one))?.title, 'new');
  assert.deepEqual(await a.store.digest(), await c.store.digest());
});

test('an edit under a wrong clock counts over the one before, whose history went under that clock', async () => {
  const day = 24 * 60 * MINUTE_MS;
  let offsetMs = 0;
  // The remainder keeps b's clock right while a's runs off: offsets of 1, 31 and 61 days all give
  // b one day, and the final 2 days give both the same.
  const [a, b] = [
    await openNotes({ storeOptions: { now: () => Date.now() + offsetMs } }),
    await openNotes({ storeOptions: { now: () => Date.now() + (offsetMs % (30 * day)) } }),
  ];
  await a.notes.save({ noteId: one, title: 'new' });
  offsetMs = day;
  await a.notes.save({ noteId: one, title: 'first' });
  await converge(a.store, b.store);
  offsetMs += 30 * day;
  await a.notes.save({ noteId: one, title: 'second' });
  offsetMs += 30 * day;
  // On day 61 by a's clock, the history around 'first' and 'second' looks old enough to go. With
  // it goes the evidence of which came before, yet after the restart 'second' must still beat the
  // 'first' that b holds.
  await a.store.sync.deleteOldHistoryIfDue();
  const restarted = await a.store.restart();
  offsetMs = 2 * day;
  await converge(restarted, b.store);
  assert.equal((await b.notes.get(one))?.title, 'second');
});

// Both clocks are wrong alike, so 'first' is on both devices under a wrong date and 'second' on b
// alone. Each device corrects its own log before they meet, and the two must arrive at dates that
// keep 'second' after 'first'.
test('an edit on one of two devices that were ahead for weeks counts over the one before, which both had', async () => {
  const day = 24 * 60 * MINUTE_MS;
  let offsetMs = 365 * day;
  const options = { storeOptions: { now: () => Date.now() + offsetMs } };
  const [a, b] = [await openNotes(options), await openNotes(options)];
  await a.notes.save({ noteId: one, title: 'new' });
  await a.notes.save({ noteId: one, title: 'first' });
  await converge(a.store, b.store);
  await b.notes.save({ noteId: one, title: 'second' });
  offsetMs += 30 * day;
  await b.store.sync.deleteOldHistoryIfDue();
  offsetMs = 30 * day;
  for (const { store } of [a, b]) await store.sync.correctClock(); // as each minute
  await converge(a.store, b.store);
  assert.equal((await a.notes.get(one))?.title, 'second');
  assert.deepEqual(await a.store.digest(), await b.store.digest());
});

// The second device is opened when the clock is already a year ahead, so its log has no entry from
// the right time to measure against. It must still date 'first' before 'second', which a wrote an
// hour later.
test('a device that knows nothing from before a wrong clock dates by it what it has read, once that is right', async () => {
  const hour = 60 * MINUTE_MS;
  let offsetMs = 0;
  const options = { storeOptions: { now: () => Date.now() + offsetMs } };
  const a = await openNotes(options);
  await a.notes.save({ noteId: one, title: 'old' });
  offsetMs = 365 * 24 * hour;
  await a.notes.save({ noteId: one, title: 'first' });
  const b = await openNotes(options);
  await b.store.pullFrom(a.store);
  offsetMs += hour;
  await a.notes.save({ noteId: one, title: 'second' });
  offsetMs = 2 * hour;
  for (const { store } of [a, b]) await store.sync.correctClock(); // as each minute
  await converge(a.store, b.store);
  assert.equal((await b.notes.get(one))?.title, 'second');
});

test('an edit made once two clocks are right reaches also whoever had the last word before', async (t) => {
  const day = 24 * 60 * MINUTE_MS;
  // Held, since a process that is held up between its two clocks takes that for a change of the system time.
  const steadyClock = holdSteadyClock(t);
  const startedAt = Date.now();
  let offsetMs = 0;
  // System time is built from the steady clock, so the two move together and only offsetMs can
  // make them differ. The one second that passes between the two snapshots puts b's after a's.
  const options = { storeOptions: { now: () => startedAt + performance.now() + offsetMs } };
  const [a, b] = [await openNotes(options), await openNotes(options)];
  await a.notes.save({ noteId: one, title: 'old' });
  await converge(a.store, b.store);
  offsetMs = 30 * day;
  await a.notes.save({ noteId: one, title: 'ahead' }, { saveAsSnapshot: true });
  await b.store.pullFrom(a.store);
  steadyClock.pass(1000);
  await b.notes.save({ noteId: one, title: 'last ahead' }, { saveAsSnapshot: true });
  offsetMs = day;
  for (const { store } of [a, b]) await store.sync.correctClock(); // as each minute
  offsetMs = 2 * day;
  // To a the title is still 'ahead', as it has not seen b's snapshot, so this save changes stars
  // alone. The result must join that newer field to b's title, and not let either whole row hide
  // the other.
  await a.notes.save({ noteId: one, title: 'ahead', stars: 1 });
  await converge(b.store, a.store);
  assert.deepEqual(await b.notes.list(), [{ noteId: one, title: 'last ahead', stars: 1 }]);
  assert.deepEqual(await a.store.digest(), await b.store.digest());
});

// With both clocks set back two hours, the shared changes lie in the future for both devices.
// Writing them again on one side would only make the logs differ, so a's active changes must stay
// exactly equal. The edit that follows must still count as later than them, though the clock reads
// earlier.
test('two devices whose clocks are both behind leave the changes they share as they are', async () => {
  let offsetMs = 0;
  const options = { storeOptions: { now: () => Date.now() + offsetMs } };
  const [a, b] = [await openNotes(options), await openNotes(options)];
  await a.notes.save({ noteId: one, title: 'a' });
  await converge(a.store, b.store);
  const before = a.store.changes('active');
  offsetMs = -120 * MINUTE_MS;
  await converge(a.store, b.store);
  assert.deepEqual(a.store.changes('active'), before);
  // The same if both were ahead before: they go on from there.
  await a.notes.save({ noteId: one, title: 'edited' });
  await converge(a.store, b.store);
  assert.equal((await b.notes.get(one))?.title, 'edited');
});
