/*
 * Opens several stores side by side, each standing for a device, and follows records that one of
 * them cannot write until the recovery queue is empty or a person has chosen. Changes get in
 * either forged, through `receive`, which lets a test bring in rows that `save` is not asked to
 * make, or by one store pulling from another. Each test opens stores of its own, so nothing but
 * the fixed ids and the table definitions is shared. Time matters in two tests, which hand the
 * store a clock that they move themselves.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { FieldType, type TableWriteCheck } from '../../../sdk/orm/types';
import { deterministicPvarId, idFromKey, newid } from '../../../sdk/util/ids';
import { NOTES, notesMetaData } from '../../../test/support/notes-table';
import {
  converge,
  forgeChange,
  SyncedStore,
  type SyncedStoreOptions,
} from '../../../test/support/synced-stores';
import type { Resolution } from './resolve-conflict';

mock.method(console, 'log', () => {});

/**
 * The same key gives the same id each time, so expected rows can be written out in full.
 */
const [one, two] = [idFromKey('1'), idFromKey('2')];
/**
 * With this index two notes of one title cannot both be rows of a store, which is what the
 * collision tests build on.
 */
const uniqueTitles = notesMetaData({ indexes: [{ fields: ['title'], unique: true }] });

async function openNotes(metaData = notesMetaData(), options?: SyncedStoreOptions) {
  const store = await SyncedStore.open(options);
  return { store, notes: await store.table(metaData), recovery: store.sync.recovery };
}

test('a row that breaks the schema is parked and served on, and written once it can be', async () => {
  const [{ store, notes, recovery }, other] = [await openNotes(), await openNotes()];
  // The title is left out, which the schema requires, so the change can be logged but makes no
  // valid row.
  const broken = (recordId: string) =>
    forgeChange({ tableName: NOTES, recordId, value: { noteId: recordId, stars: 1 } });
  await store.receive([broken(one), broken(two)], { deviceId: idFromKey('sender') });
  await other.store.pullFrom(store);
  // The other store gets both changes although the first could write neither row: being parked
  // does not keep a change from being passed on.
  assert.equal(other.store.changes('active', NOTES).length, 2);
  const [entry] = await recovery.list();
  assert.deepEqual(
    [entry?.status, entry?.parkedReason, entry?.localRowExists, entry?.failures[0]?.sourceDeviceId],
    ['parked', 'schema', false, idFromKey('sender')],
  );
  // The error and the preview are matched as one text. The preview is indented JSON over several
  // lines, hence the `s` flag and the space before the 1.
  assert.match(`${entry?.latestError} ${entry?.queuedRecordPreview}`, /Required.*"stars": 1/s);
  // Without peers only the device's own history is tried again, and that still has no title.
  assert.equal((await recovery.retry([], entry)).success, false);
  // Nothing is stored under this id and no rival exists, so there is no row that `keepLocal` could
  // make the winner.
  assert.equal((await recovery.resolve(entry!, 'keepLocal')).success, false);

  const titled = { tableName: NOTES, recordId: one, path: '/title', value: 'mended' };
  // The missing title comes as a change of its own, dated a second ahead, and completes record
  // one. Record two stays parked.
  await store.receive([forgeChange(titled, Date.now() + 1000)]);
  assert.deepEqual(await notes.list(), [{ noteId: one, title: 'mended', stars: 1 }]);

  // Once the title is optional, what is logged for record two makes a valid row as it is. No new
  // change is needed, just a restart under the new definition.
  const fields = notesMetaData().fields.map((field) =>
    field.name === 'title' ? { ...field, optional: true } : field,
  );
  const upgraded = await store.restart();
  upgraded.dataContext.tableContainer.registerTableDefinition({
    metaData: notesMetaData({ fields, versionNumber: 2 }),
  });
  await upgraded.sync.settle();
  assert.deepEqual(await upgraded.sync.recovery.list(), []);
  assert.equal(await upgraded.dataContext.tableContainer.getTable(NOTES).count(), 2);
});

test('what may pass is asked for again after waits that double up to an hour', async () => {
  // The store reads this variable through a closure, so assigning to it moves the store's clock
  // without any real waiting.
  let now = Date.now();
  // Only the title 'b' fails, and with a plain error, which leaves the entry retrying where a
  // schema failure would park it.
  const check: TableWriteCheck = async (_stored, row) => {
    if (row?.title === 'b') throw new Error('The anchors do not answer');
  };
  const { store, notes, recovery } = await openNotes(undefined, {
    storeOptions: { now: () => now },
    rules: { writeCheckFor: ({ name }) => (name === 'Notes' ? check : undefined) },
  });
  const other = await openNotes();
  await notes.save({ noteId: one, title: 'a' });
  await other.store.pullFrom(store);
  const edit = { tableName: NOTES, recordId: one, path: '/title', value: 'b' };
  await store.receive([forgeChange(edit, now + 10)]);
  const waitsInMinutes: number[] = [];
  // This peer has just the older title 'a', so asking it does not help until it saves 'whole'
  // below.
  const peers = [other.store.asPeerOf(store)];
  // Receiving the edit was the first failure and began the first wait. From then on the sweep at
  // the end of a round makes the next attempt, with the clock at the end of the wait, and the
  // sweep that opens the following round must find nothing due. An attempt made too early would
  // show as a count that is one too high.
  for (let attempt = 1; attempt <= 8; attempt++) {
    await recovery.sweep(peers);
    const [entry] = await recovery.list();
    assert.deepEqual([entry?.status, entry?.attemptCount], ['retrying', attempt]);
    waitsInMinutes.push((entry!.nextAttemptAt! - now) / 60_000);
    now = entry!.nextAttemptAt!;
    if (attempt < 8) await recovery.sweep(peers);
  }
  // The seventh wait would be 64 minutes by doubling, and is cut to 60.
  assert.deepEqual(waitsInMinutes, [1, 2, 4, 8, 16, 32, 60, 60]);
  await other.notes.save({ noteId: one, title: 'whole' }, { writtenAt: Date.now() + 1000 });
  // The last round left the clock at the end of the eighth wait, so the entry is due. Its own
  // history still says 'b'; the peer's later title replaces that and passes the check.
  await recovery.sweep(peers);
  assert.deepEqual([(await notes.get(one))?.title, await recovery.list()], ['whole', []]);
});

test('what failed under a clock that was a year ahead is tried again once that is set right', async () => {
  const yearMs = 366 * 86_400_000;
  let now = Date.now() + yearMs;
  let areAnchorsUp = false;
  const check: TableWriteCheck = async () => {
    if (!areAnchorsUp) throw new Error('The anchors do not answer');
  };
  const { store, notes, recovery } = await openNotes(undefined, {
    storeOptions: { now: () => now },
    rules: { writeCheckFor: ({ name }) => (name === 'Notes' ? check : undefined) },
  });
  const note = { noteId: one, title: 'a' };
  // The check fails here, so the next attempt is set by a clock that is 366 days ahead.
  await store.receive([forgeChange({ tableName: NOTES, recordId: one, value: note })]);
  areAnchorsUp = true;
  await recovery.sweep([]);
  assert.equal(await notes.count(), 0); // its time has not come

  // The wait now seems to end about a year from now, far beyond any real one. The sweep takes that
  // as due, and with no peers it writes the note from the store's own history.
  now -= yearMs;
  await recovery.sweep([]);
  assert.deepEqual([await notes.list(), await recovery.list()], [[note], []]);
});

test('two settings of one name end as one on every device, with the newer value', async () => {
  const own = { userId: newid(), groupId: null };
  const [a, b, c] = [
    await SyncedStore.open(own),
    await SyncedStore.open(own),
    await SyncedStore.open(own),
  ];
  // Device a uses the id derived from the name and b a random one, so there are two records for
  // one name.
  const persistentVarId = deterministicPvarId('theme');
  // The value repeats `modifiedAt`, so a result shows at once whose setting has won.
  const row = (id: string, modifiedAt: number) =>
    ({
      persistentVarId: id,
      name: 'theme',
      scope: 'user',
      value: { value: modifiedAt },
      modifiedAt,
    }) as const;
  await PersistentVars(a.dataContext).dataSource.save(row(persistentVarId, 1));
  await PersistentVars(b.dataContext).dataSource.save(row(newid(), 2));
  await c.pullFrom(a);
  // Device c has seen a's setting but not b's, and its own is kept from both until the second
  // `converge`.
  await PersistentVars(c.dataContext).dataSource.save(row(persistentVarId, 3));
  await converge(a, b);
  for (const { dataContext, sync } of [a, b]) {
    const rows = await PersistentVars(dataContext).list({ name: 'theme' });
    // The value is b's, as 2 is newer than 1, but it stands under the derived id that a had used.
    assert.deepEqual([rows, await sync.recovery.list()], [[row(persistentVarId, 2)], []]);
  }
  assert.deepEqual(await a.digest(), await b.digest());

  // What the user has chosen on a third device meanwhile came last.
  await converge(a, b, c);
  for (const { dataContext, sync } of [a, b, c]) {
    const rows = await PersistentVars(dataContext).list({ name: 'theme' });
    assert.deepEqual([rows, await sync.recovery.list()], [[row(persistentVarId, 3)], []]);
  }
});

test('rows that swapped their unique values need nobody', async () => {
  const [a, b] = [await openNotes(uniqueTitles), await openNotes(uniqueTitles)];
  const retitle = async (...steps: [string, string][]) => {
    // Device b pulls once after all the steps, so it never sees the states in between.
    for (const [noteId, title] of steps) await a.notes.save({ noteId, title });
    await b.store.pullFrom(a.store);
  };
  await retitle([one, 'x'], [two, 'y']);
  // The detour by 'z' frees 'x' on device a, whose index would refuse two equal titles. Device b
  // still has 'x' on one and 'y' on two, so whichever row it writes first meets the other's old
  // title.
  await retitle([one, 'z'], [two, 'x'], [one, 'y']);
  assert.deepEqual([await b.notes.list(), await b.recovery.list()], [await a.notes.list(), []]);
});

test('a collision that no rule settles waits for a person, whose choice reaches every device', async () => {
  // For each choice made on a: the notes that a and then b end up with, and the entries left on b.
  // The entry on a is about note two, so keeping the local row and deleting the queued record both
  // leave note one. Ignoring settles nothing for b, which keeps note two and an entry of its own.
  const outcomes: [Resolution, here: string[], there: string[], entriesThere: number][] = [
    ['keepLocal', [one], [one], 0],
    ['deleteEverywhere', [one], [one], 0],
    ['ignoreLocal', [one], [two], 1],
  ];
  for (const [resolution, here, there, entriesThere] of outcomes) {
    const [a, b] = [await openNotes(uniqueTitles), await openNotes(uniqueTitles)];
    await a.notes.save({ noteId: one, title: 'same' });
    await b.notes.save({ noteId: two, title: 'same' });
    await converge(a.store, b.store);
    const [entry] = await a.recovery.list();
    assert.deepEqual(
      [
        entry?.parkedReason,
        entry?.attemptCount,
        entry?.conflictingRecordId,
        entry?.tombstoneRecordId,
      ],
      ['unique-conflict', 1, one, two],
    );
    // An entry with another id stands for one that was replaced after the person looked at it. It
    // must be refused and leave the real entry for the next call.
    const replaced = { ...entry!, syncRecoveryId: newid() };
    assert.equal((await a.recovery.resolve(replaced, resolution)).success, false);
    assert.equal((await a.recovery.resolve(entry!, resolution)).success, true);
    await a.store.sync.resetDeviceSyncInfo();
    await converge(a.store, b.store);
    const stateOf = async ({ notes, recovery }: typeof a) => [
      (await notes.list()).map(({ noteId }) => noteId),
      (await recovery.list()).length,
    ];
    assert.deepEqual(await stateOf(a), [here, 0], resolution);
    assert.deepEqual(await stateOf(b), [there, entriesThere], resolution);
  }
});

test('a whole row that an earlier version of the package writes takes nothing that a later one has added', async () => {
  const { indexes } = uniqueTitles;
  const fields = notesMetaData().fields.map((field) =>
    field.name === 'stars' ? { ...field, type: FieldType.string } : field,
  );
  const colour = { name: 'colour', type: FieldType.string, optional: true };
  const later = notesMetaData({ indexes, versionNumber: 2, fields: [...fields, colour] });
  const earlier = { ...uniqueTitles, versionNumber: 1 };
  // Devices a and c have the earlier definition, without `colour` and with another type for
  // `stars`; b has the later one.
  const [a, b, c] = [await openNotes(earlier), await openNotes(later), await openNotes(earlier)];
  const added = { stars: 'many', colour: 'red' };
  await b.notes.save({ noteId: one, title: 'first', ...added });
  await a.store.pullFrom(b.store);
  // The snapshot writes the whole row from a device that cannot show `stars` and `colour` as b
  // wrote them, yet b must not lose them.
  await a.notes.save({ noteId: one, title: 'same' }, { saveAsSnapshot: true });
  await b.store.pullFrom(a.store);
  assert.deepEqual(await b.notes.list(), [{ noteId: one, title: 'same', ...added }]);

  await c.notes.save({ noteId: two, title: 'same' });
  await a.store.pullFrom(c.store);
  const [entry] = await a.recovery.list();
  // Keeping note one writes it as a whole row again, so the values that device a cannot show are
  // put to the same test by this second route.
  assert.equal((await a.recovery.resolve(entry!, 'keepLocal')).success, true);
  await b.store.pullFrom(a.store);
  assert.deepEqual(await b.notes.list(), [{ noteId: one, title: 'same', ...added }]);
});

test('a delete reaches a checked record whose row could never be written', async () => {
  // This check accepts everything, but having one sends the delete through the path for checked
  // records.
  const checked = { rules: { writeCheckFor: () => async () => {} } };
  const [a, b] = [await openNotes(undefined, checked), await openNotes(undefined, checked)];
  await a.store.receive([forgeChange({ tableName: NOTES, recordId: one, value: { noteId: one } })]);
  await converge(a.store, b.store);
  const [entry] = await a.recovery.list();
  // No row is stored, so the delete is checked against the row that the waiting changes would
  // make.
  assert.equal((await a.recovery.resolve(entry!, 'deleteEverywhere')).success, true);
  await converge(a.store, b.store);
  assert.deepEqual([await b.recovery.list(), await b.store.digest()], [[], await a.store.digest()]);
});
