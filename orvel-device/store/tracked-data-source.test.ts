/*
 * Runs writes through synchronised tables in real stores and checks two things: which change
 * records a write leaves, and which row stands after stores exchange them. Most tests open one or
 * two stores, save through the table or through a variable, call converge to let the stores
 * exchange changes, and then compare rows on both sides. Outcomes hang on dates, so tests shift a
 * store's clock through storeOptions.now or sleep a few milliseconds to fix which write is later.
 * Until converge is called, each store knows only its own writes, and that gap is what makes the
 * conflicts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DeviceRow, Devices } from '../../sdk/data/devices/devices';
import { GroupMembers } from '../../sdk/data/groups/members';
import { PeerTypes } from '../../sdk/data/peer-types';
import { groupVar, userVar } from '../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import {
  getUserTrustLevel,
  noteUserTrustLevel,
  setUserTrustLevel,
  UserTrustLevels,
} from '../../sdk/data/users/trust-levels';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { AS_FIRST_NOTE, UNASKED } from '../../sdk/orm/unasked';
import { TrustLevel } from '../../sdk/system/levels';
import { deterministicPvarId, idFromKey, newid } from '../../sdk/util/ids';
import { sleep } from '../../sdk/util/timers';
import { NOTES, type Note, notesMetaData } from '../../test/support/notes-table';
import { newIdentity, signedMembership } from '../../test/support/people';
import {
  converge,
  forgeChange,
  SyncedStore,
  type SyncedStoreOptions,
} from '../../test/support/synced-stores';

/**
 * One fixed key for the notes, so that writes in separately opened stores concern the same record
 * and can conflict.
 */
const noteId = idFromKey('note');

async function openNotes(options?: SyncedStoreOptions) {
  const store = await SyncedStore.open(options);
  const notes = await store.table<Note>(notesMetaData());
  // A function and not a list, since the tests read the active changes again after each write. A
  // change shows as its op, path and stored text, such as: set /title "c".
  const active = () =>
    store.changes('active', NOTES).map(({ op, path, value }) => `${op} ${path} ${value}`);
  return { store, notes, active };
}

// The same record goes through six writes. An unchanged save adds no change record but still
// reports an update, which is why the events list has four updates between the insert and the
// delete.
test('an insert is recorded whole, an update field by field, and a delete ends them all', async () => {
  const { store, notes, active } = await openNotes();
  const events: string[] = [];
  notes.dataChanged.subscribe(({ op, source }) => events.push(`${source} ${op}`));
  const whole = `set / {"noteId":"${noteId}","title":"a","stars":1}`;
  await notes.save({ noteId, title: 'a', stars: 1 });
  await notes.save({ noteId, title: 'a', stars: 1 });
  assert.deepEqual(active(), [whole]);
  // JSON has no infinity, so the field's change carries null. The first whole-row change stays
  // active, because the field changes only lie on top of it.
  await notes.update({ noteId, title: 'b', stars: Number.POSITIVE_INFINITY });
  await notes.update({ noteId, title: 'c', createdAt: new Date(0) });
  assert.deepEqual(active(), [
    whole,
    'set /title "c"',
    'set /stars null',
    'set /createdAt "__DATE 1970-01-01T00:00:00.000Z"',
  ]);
  // A snapshot records the whole row again although the record exists. It takes the place of the
  // earlier whole row and of the three field changes, so createdAt, which it leaves out, is gone
  // too.
  await notes.save({ noteId, title: 'a', stars: 1 }, { saveAsSnapshot: true });
  assert.deepEqual(active(), [whole]);
  await notes.delete(noteId);
  assert.deepEqual(active(), ['delete / null']);
  // This counts what each step replaced, for instance title "b" when "c" came, and not just what
  // the delete itself ended.
  assert.equal(store.changes('superseded', NOTES).length, 7);
  assert.deepEqual(
    events,
    ['insert', 'update', 'update', 'update', 'update', 'delete'].map((op) => `local ${op}`),
  );
});

test('two who save different fields at the same moment keep both, and what both cleared stays empty', async () => {
  const { notes } = await openNotes();
  const stored = await notes.save({ noteId, title: 'a', stars: 1 });
  // Each doc gets its own copy of the stored row, so that an edit in one cannot reach the other
  // through a shared object.
  const [mine, theirs] = [notes.initDoc({ ...stored }), notes.initDoc({ ...stored })];
  // The test doesn't load the docs again between rounds. A save that sent back an old copy of the
  // other's field would undo it: after round 3 the row must hold "mine 3" and 4 stars.
  for (let round = 1; round <= 5; round++) {
    mine.title = `mine ${round}`;
    theirs.stars = round + 1;
    await Promise.all([mine.save(), theirs.save()]);
    assert.deepEqual(await notes.get(noteId), {
      noteId,
      title: `mine ${round}`,
      stars: round + 1,
    });
  }
  for (const doc of [mine, theirs]) {
    await doc.load();
    Object.assign(doc, { stars: undefined });
  }
  // The second save clears a field that the first has already cleared in the store. Neither doc
  // may get the old number of stars back from it.
  await theirs.save();
  await mine.save();
  assert.deepEqual([mine.stars, theirs.stars], [undefined, undefined]);
});

// The desk accepts while the other device, not knowing of it, changes the stars as a person and
// the title as the program. Dates alone would let "expired" win, as it is the last write. The
// fields are judged apart, so the stars written by the same device still count.
test('what the program writes to a field yields to a person, whatever was written to others since', async () => {
  const [away, desk] = [await openNotes(), await openNotes()];
  await away.notes.save({ noteId, title: 'new', stars: 1 });
  await converge(away.store, desk.store);
  await desk.notes.save({ noteId, title: 'accepted', stars: 1 });
  // Makes sure that both following writes bear a later date than the desk's, or the desk would win
  // by date and the test would prove nothing.
  await sleep(5);
  await away.notes.save({ noteId, title: 'new', stars: 2 });
  await away.notes.save({ noteId, title: 'expired', stars: 2 }, UNASKED);
  await converge(away.store, desk.store);
  for (const { notes } of [away, desk]) {
    // The empty default lets a missing row fail in the comparison below, with both values shown,
    // and not in the destructuring.
    const [{ title, stars } = {} as Note] = await notes.list();
    assert.deepEqual([title, stars], ['accepted', 2]);
  }
});

test('two people who edit one variable apart keep both edits', async () => {
  const stores = [await SyncedStore.open(), await SyncedStore.open()] as const;
  const [mine, theirs] = stores.map(({ dataContext }) => PersistentVars(dataContext));
  const persistentVarId = newid();
  const row = { persistentVarId, name: 'fuel', scope: 'group', value: { value: 'coal' } } as const;
  // Both devices must hold the same row before the edits, so that each edit becomes a change of
  // one field.
  await mine!.save(row);
  await converge(...stores);
  const [renamed, changed] = [mine!.getDoc(persistentVarId), theirs!.getDoc(persistentVarId)];
  await Promise.all([renamed.load(), changed.load()]);
  renamed.name = 'drive';
  changed.value = { value: 'steam' };
  await renamed.save();
  await changed.save();
  await converge(...stores);
  for (const table of [mine, theirs]) {
    const { name, value } = (await table!.get(persistentVarId)) ?? assert.fail();
    assert.deepEqual([name, value.value], ['drive', 'steam']);
  }

  // A value that was typed in the clear must not end up under the mark of a secret.
  rpcServerCalls.encryptData = async () => 'encrypted';
  await Promise.all([renamed.load(), changed.load()]);
  // Here merging field by field would be wrong: the mark from one device and the clear text "oil"
  // from the other would make a secret whose value isn't encrypted. The expected row therefore
  // takes both from the later write, with no mark.
  renamed.isSecret = true;
  changed.value = { value: 'oil' };
  await renamed.save();
  // The clear value has to be the later of the two, since the assertions expect it to stand.
  await sleep(2);
  await changed.save();
  await converge(...stores);
  for (const table of [mine, theirs]) {
    const { isSecret, value } = (await table!.get(persistentVarId)) ?? assert.fail();
    assert.deepEqual([Boolean(isSecret), value.value], [false, 'oil']);
  }
});

// A plain lookup such as row.constructor finds an inherited function even where the row has no
// such field. Code that reads rows must ask for own members, or these fields would seem filled
// when they are empty.
test('a field may be named like what every object inherits, and reaches other devices', async () => {
  const text = { type: 'string', optional: true } as const;
  const metaData = notesMetaData({}, [
    { ...text, name: 'constructor' },
    { ...text, name: 'toString', defaultValue: 'plain' },
    { ...text, name: 'valueOf', isArray: true },
  ]);
  const [here, there] = [await SyncedStore.open(), await SyncedStore.open()];
  const [notes, others] = [await here.table(metaData), await there.table(metaData)];
  // Only toString is filled, by its default. The other two must be absent from the row and not
  // show up as inherited functions.
  const expected = { noteId, title: 'a', toString: 'plain' };
  await notes.save({ noteId, title: 'a' });
  await converge(here, there);
  for (const table of [notes, others]) assert.deepEqual(await table.list(), [expected]);
  const changed = { ...expected, constructor: 'Brabham', valueOf: ['a'] };
  await notes.save({ ...changed });
  await converge(here, there);
  for (const table of [notes, others]) assert.deepEqual(await table.list(), [changed]);
  // A save states the whole row, so the fields it omits are cleared on the other device as well:
  // constructor and valueOf disappear, and toString falls back to its default.
  await others.save({ noteId, title: 'b' });
  await converge(here, there);
  assert.deepEqual(await notes.list(), [{ ...expected, title: 'b' }]);
});

test('a text that looks like a tag of the stored form arrives as it was typed', async () => {
  const metaData = notesMetaData({}, [{ name: 'data', type: 'object', optional: true }]);
  const [here, there] = [await SyncedStore.open(), await SyncedStore.open()];
  const [notes, others] = [await here.table(metaData), await there.table(metaData)];
  // Dates are stored as text with a tag in front, so typed text that begins like a tag has to be
  // told apart from a real one. Each text is tried both as a plain field and nested inside an
  // object.
  for (const title of ['__NAN', '__UNDEFINED', '__ERROR handling__ matters', '__TEXT __DATE x']) {
    await notes.save({ noteId, title, data: { lines: [title] } });
    await converge(here, there);
    for (const table of [notes, others]) {
      assert.deepEqual(await table.list(), [{ noteId, title, data: { lines: [title] } }]);
    }
  }
});

test('writes that do not happen leave no change', async () => {
  const { notes, active } = await openNotes();
  await notes.save({ noteId, title: 'a' });
  const before = active();
  // With insertOnly, a record that exists is left as it is, and the caller gets the stored row
  // back, not the one it passed.
  assert.equal((await notes.save({ noteId, title: 'b' }, { insertOnly: true })).title, 'a');
  await notes.update({ noteId: newid(), title: 'of no row' });
  await notes.delete({ noteId: newid(), title: 'of no row' });
  await assert.rejects(notes.insert({ noteId, title: 'b' }), /UNIQUE constraint failed/);
  const bulk = [
    { noteId, title: 'b' },
    { noteId: 'no id', title: 'c' },
  ];
  // The first row is valid and comes before the bad one. It must not be kept, because a bulk is a
  // single transaction.
  await assert.rejects(notes.bulkSave(bulk), /Validation on insert failed/);
  // Outside the years 0 to 9999 an ISO date has a sign and six digits for the year. These values
  // are refused before anything is stored, so neither the row nor its changes move.
  const unfit: Partial<Note>[] = [
    { stars: Number.NEGATIVE_INFINITY },
    { createdAt: new Date('+010000-01-01') },
    { createdAt: new Date('-000001-01-01') },
  ];
  for (const values of unfit) {
    await assert.rejects(notes.save({ noteId, title: 'b', ...values }), /can't be|must be/);
  }
  assert.deepEqual([active(), await notes.list()], [before, [{ noteId, title: 'a' }]]);
});

// A plain save after a delete throws, so that a stale copy doesn't bring a record back by
// accident. The caller has to ask for it with restoreIfDeleted.
test('a deleted record comes back only when the save says so', async () => {
  const { notes } = await openNotes();
  await notes.save({ noteId, title: 'a' });
  await notes.delete(noteId);
  await assert.rejects(notes.save({ noteId, title: 'b' }), /was deleted/);
  await notes.save({ noteId, title: 'c' }, { restoreIfDeleted: true });
  assert.equal((await notes.get(noteId))?.title, 'c');
});

test('a bulk takes one tick, and each write lies above all that its record has', async () => {
  const now = Date.now();
  // The clock stands still, so the dates below can be compared exactly.
  const { store, notes } = await openNotes({ storeOptions: { now: () => now } });
  // Dates the record a minute ahead of the clock. A later edit that took the clock's time would
  // lie below it and be lost.
  await notes.save({ noteId, title: 'ahead' }, { writtenAt: now + 60_000 });
  const others = Array.from({ length: 50 }, () => ({ noteId: newid(), title: 'bulk' }));
  // The same id comes first and last. The rows are gathered by id before writing, so "last"
  // replaces "first" and the record is written once.
  await notes.bulkSave([{ noteId, title: 'first' }, ...others, { noteId, title: 'last' }]);
  const [ahead, edit, ...rest] = store.changes('active', NOTES);
  // The edit's date is one above the newest that its record has: now + 60,000 gives now + 60,001.
  // The 50 other rows have nothing to exceed and share the plain tick, now.
  assert.deepEqual(
    [ahead?.createdAt, edit?.createdAt, edit?.value],
    [now + 60_000, now + 60_001, '"last"'],
  );
  assert.deepEqual(new Set(rest.map(({ createdAt }) => createdAt)), new Set([now]));
  // Had "first" been written too, its change would appear here as superseded.
  assert.deepEqual(store.changes('superseded'), []);
});

test('a weak first write yields to any real one, and to an older weak one', async () => {
  const at = (offsetMs: number) =>
    openNotes({ storeOptions: { now: () => Date.now() + offsetMs } });
  // The real write has the earliest date of the three, two minutes back. It wins over the weak
  // ones, although a later date would normally count.
  const [older, newer, real] = [await at(-60_000), await at(0), await at(-120_000)];
  await older.notes.save({ noteId, title: 'older' }, { weakInsert: true });
  await newer.notes.save({ noteId, title: 'newer' }, { weakInsert: true });
  await converge(older.store, newer.store);
  assert.equal((await newer.notes.get(noteId))?.title, 'older');
  await real.notes.save({ noteId, title: 'real' });
  await converge(newer.store, real.store);
  assert.equal((await newer.notes.get(noteId))?.title, 'real');
  // The record exists by now, so weakInsert doesn't weaken this write. It is an ordinary edit and
  // wins by its later date.
  await newer.notes.save({ noteId, title: 'edited' }, { weakInsert: true });
  await converge(newer.store, real.store);
  assert.equal((await real.notes.get(noteId))?.title, 'edited');
});

/** As a variable stores its value. */
function choose({ dataContext }: SyncedStore, name: string, value: string) {
  const row = { persistentVarId: '', name, scope: 'group', value: { value } } as const;
  // weakInsert makes the first value of a setting yield to one that another device chose before,
  // which is how a default differs from a change of mind.
  return PersistentVars(dataContext).save(row, { weakInsert: true });
}

test('what a new device chooses yields to an earlier choice that it had not read, until it has been alone for a week', async () => {
  const dayMs = 24 * 60 * 60 * 1000;
  // After 1 day alone the new device's choice still gives way, and after 8 days it stands. The
  // limit of a week lies between the two.
  for (const [daysAlone, expected] of [
    [1, 'earlier'],
    [8, 'latest'],
  ] as const) {
    // Both stores' clocks read this variable at each call, so raising it moves time on for both
    // without waiting.
    let aheadMs = 0;
    const options = { storeOptions: { now: () => Date.now() + aheadMs } };
    const [a, b] = [await SyncedStore.open(options), await SyncedStore.open(options)];
    await choose(a, 'theme', 'earlier');
    aheadMs += 1000;
    // The second save edits the device's own record. Such an edit doesn't make the choice strong,
    // or "earlier" could not win after one day.
    for (const value of ['late', 'later']) await choose(b, 'theme', value);
    aheadMs += daysAlone * dayMs;
    await choose(b, 'theme', 'latest');
    // Before the exchange the device shows its own latest choice. It can only yield once it has
    // read the other's.
    assert.equal(await PersistentVars(b.dataContext).getPersistentVarValue('theme'), 'latest');
    await converge(a, b);
    assert.equal(await PersistentVars(b.dataContext).getPersistentVarValue('theme'), expected);
  }
});

test('the later first value of a setting wins once both devices have read from another', async () => {
  const later = { storeOptions: { now: () => Date.now() + 1000 } };
  const [a, b] = [await SyncedStore.open(), await SyncedStore.open(later)];
  // The first call also links the two devices, through its converge. The order of the two calls
  // below therefore matters: the same steps give "earlier" while apart and "later" once linked.
  const chooseOnBoth = async (name: string) => {
    await choose(a, name, 'earlier');
    await choose(b, name, 'later');
    await converge(a, b);
    return PersistentVars(a.dataContext).getPersistentVarValue(name);
  };
  assert.equal(await chooseOnBoth('while apart'), 'earlier');
  assert.equal(await chooseOnBoth('when linked'), 'later');
});

test('a setting is not lost to a delete that came before the setting was known here', async () => {
  const store = await SyncedStore.open();
  const recordId = deterministicPvarId('theme');
  // The delete is all that this store has of the record. Unlike a record deleted after it was seen
  // here, it must not make the following save fail or hide its value.
  await store.receive([forgeChange({ tableName: 'PersistentVars', recordId, op: 'delete' })]);
  const variables = PersistentVars(store.dataContext);
  const row = { persistentVarId: '', name: 'theme', scope: 'group', value: { value: 1 } } as const;
  await variables.save(row, { weakInsert: true });
  await store.sync.settle();
  assert.equal(await variables.getPersistentVarValue('theme'), 1);
});

test('signed rows and definitions are dated by what they say, so an older one cannot win', async () => {
  const { store } = await openNotes();
  const [signer, groupId] = [newIdentity(), store.dataContext.dataContextId];
  const members = GroupMembers(store.dataContext).dataSource;
  const signedAt = (time: number) =>
    signedMembership(groupId, signer, signer, 20, { signedAt: time });
  // The change is dated by signedAt, 2000, and not by the clock. A repeat adds nothing, and a row
  // signed at 1000 is answered with the one that stands.
  await members.save(signedAt(2000));
  await members.save(signedAt(2000));
  assert.equal((await members.save(signedAt(1000))).signedAt, 2000);
  const definitions = TableDefinitions(store.dataContext);
  const [definition] = await definitions.list();
  // A definition is dated by its version number. At the same version 3 the deleted one takes over
  // from the one that isn't deleted, while version 2 changes nothing.
  await definitions.save({ ...definition!, versionNumber: 3 });
  await definitions.save({ ...definition!, versionNumber: 3, deleted: new Date(0) });
  await definitions.save({ ...definition!, versionNumber: 2 });
  assert.deepEqual(
    store
      .changes('active')
      .map(({ path, createdAt, value }) => [path, createdAt, /deleted/.test(value!)]),
    [
      ['/', 2000, false],
      ['/', 3, true],
    ],
  );
  assert.deepEqual(store.changes('superseded', 'GroupMembers'), []);
});

test('whom the user has blocked stays so once another device takes them for somebody new, also after a deletion', async () => {
  const open = () => SyncedStore.open({ userId: idFromKey('me'), groupId: null });
  const devices = [await open(), await open()] as const;
  const [laptop, phone] = devices;
  const bob = newid();
  // The second round starts from a deletion that both devices know, so the block is then a new
  // write over a deleted record.
  for (const wasDeleted of [false, true]) {
    if (wasDeleted) await UserTrustLevels(laptop.dataContext).delete(bob);
    await converge(laptop, phone);
    await setUserTrustLevel(bob, TrustLevel.Untrusted, laptop.dataContext);
    // The phone hasn't heard of the block and notes the user as new, after the block was set. The
    // later date must not lift what the user decided.
    await noteUserTrustLevel(bob, TrustLevel.NewUser, phone.dataContext);
    await converge(laptop, phone);
    for (const { dataContext } of devices) {
      assert.equal(await getUserTrustLevel(dataContext, bob), TrustLevel.Untrusted);
    }
  }
});

test('of two devices that have seen a third one, the later counts, however often the other has', async () => {
  const open = () => SyncedStore.open({ userId: idFromKey('me'), groupId: null });
  const [often, later] = [await open(), await open()];
  const ids = { deviceId: newid(), userId: newid(), trustLevel: TrustLevel.Known };
  const seenAt = (time: number) => ({
    ...ids,
    firstSeen: new Date(0),
    lastSeen: new Date(time),
  });
  await Devices(often.dataContext).save(seenAt(1), AS_FIRST_NOTE);
  await converge(often, later);
  // One device writes three times and the other once. The sighting at 5000 must stand over 4000,
  // so neither the number of writes nor their order of arrival may decide.
  for (const time of [2000, 3000, 4000]) {
    await Devices(often.dataContext).save(seenAt(time), AS_FIRST_NOTE);
  }
  await Devices(later.dataContext).save(seenAt(5000), AS_FIRST_NOTE);
  await converge(often, later);
  for (const { dataContext } of [often, later]) {
    assert.deepEqual(await Devices(dataContext).list(), [seenAt(5000)]);
  }
});

test("a device's newest reachability outlives writers who do not know of it", async () => {
  const at = (offsetMs: number) =>
    SyncedStore.open({
      userId: idFromKey('me'),
      groupId: null,
      storeOptions: { now: () => Date.now() + offsetMs },
    });
  const [owner, other] = [await at(0), await at(-60_000)];
  const ids = { deviceId: owner.deviceId, userId: owner.userId, trustLevel: TrustLevel.Self };
  const seen: DeviceRow = { ...ids, firstSeen: new Date(0), lastSeen: new Date(0) };
  const start = Date.now();
  // A greater age means older data: reachable(1000) is newer than reachable(2000), whichever
  // device writes it.
  const reachable = (ageMs: number) => ({
    ...seen,
    reachability: { addresses: [], protocols: [], updatedAt: start - ageMs, signature: 's' },
  });
  await Devices(other.dataContext).save({ ...seen }, { weakInsert: true });
  await Devices(owner.dataContext).save(reachable(1000), { weakInsert: true });
  await Devices(other.dataContext).save(reachable(2000));
  await converge(owner, other);
  // A whole row that lacks reachability would normally clear it. Here the new name is taken over
  // and the newest reachability stays, as the final comparison shows.
  await Devices(other.dataContext).save({ ...seen, name: 'Laptop' }, { saveAsSnapshot: true });
  await converge(owner, other);
  for (const { dataContext } of [owner, other]) {
    assert.deepEqual(await Devices(dataContext).list(), [{ ...reachable(1000), name: 'Laptop' }]);
  }
});

test('a legacy setting moves to its id in one transaction, or not at all', async (t) => {
  const store = await SyncedStore.open({ groupId: null });
  const variables = PersistentVars(store.dataContext);
  const row = {
    persistentVarId: newid(),
    name: 'key',
    scope: 'user',
    value: { value: 1 },
  } as const;
  const legacy = await variables.save(row);
  const { db } = store.sync.store;
  // Bound to the database, because the mock below calls it as a bare function and it would
  // otherwise lose its object.
  const execSync = db.execSync.bind(db);
  // Only the INSERT into the variables table fails, and other statements go through. If the move
  // were two transactions, the failure could leave a deleted row without its successor.
  const failing = t.mock.method(db, 'execSync', (sql: string, params: unknown[]) => {
    if (sql.startsWith('INSERT INTO "PersistentVars"')) throw new Error('disk full');
    return execSync(sql, params);
  });
  await assert.rejects(variables.migrateLegacyId(legacy), /disk full/);
  // After the failure the old row is still listed and none of its changes is superseded, so a
  // second attempt starts from the same state.
  assert.deepEqual(
    [await variables.list({ name: 'key' }), store.changes('superseded')],
    [[legacy], []],
  );
  failing.mock.restore();
  await variables.migrateLegacyId(legacy);
  assert.deepEqual(
    store.changes('active').map(({ op, recordId }) => [op, recordId]),
    [
      ['delete', row.persistentVarId],
      ['set', deterministicPvarId('key')],
    ],
  );
});

test('a device that is late to give a setting its new id or scope sets it back nowhere', async (t) => {
  t.mock.method(console, 'warn', () => {});
  t.mock.method(rpcServerCalls, 'encryptData', async (text: string) => text);
  const userId = newid();
  const open = () => SyncedStore.open({ groupId: null, userId });
  const [early, late] = [await open(), await open()];
  const about = { persistentVarId: newid(), value: { value: 'old' } };
  const ofUser = { ...about, scope: 'user' } as const;
  await PersistentVars(early.dataContext).save({ ...ofUser, name: 'legacy' });
  const secret = { ...ofUser, persistentVarId: newid(), name: 'secret', isSecret: true };
  await PersistentVars(early.dataContext).save(secret);
  await converge(early, late);
  for (const { dataContext } of [early, late]) {
    const ofDevice = { ...about, persistentVarId: '', name: 'local', scope: 'device' } as const;
    await PersistentVars(dataContext).save(ofDevice);
  }

  const names = ['legacy', 'secret', 'local'];
  const load = ({ user: { userContext } }: SyncedStore, name: string) =>
    userVar(name, { userContext, defaultValue: 'default' }).loadingPromise;
  for (const name of names) await updateVariable(await load(early, name), () => 'new');
  await sleep(2); // so that it is later
  // The late device still holds the old secret, and its write under a new key comes after the
  // early device's "new". Encrypting a value again is no edit, so the later date must not count.
  const stored = (await PersistentVars(late.dataContext).get(secret.persistentVarId))!;
  await PersistentVars(late.dataContext).replaceEncryptedValue(stored, 'old, under a new key');
  // Loading is enough for the test: it calls no further write for these settings on the late
  // device, yet whatever loading brings up to date must not carry the old values across.
  for (const name of names) await load(late, name);
  await converge(early, late);
  for (const { dataContext } of [early, late]) {
    const values = names.map((name) => PersistentVars(dataContext).getPersistentVarValue(name));
    assert.deepEqual(await Promise.all(values), ['new', 'new', 'new']);
  }
});

test('a variable that two devices set has the last value on both, until one deletes it', async () => {
  const userId = newid();
  const open = () => SyncedStore.open({ groupId: null, userId });
  const devices = [await open(), await open()] as const;
  // Builds the variable anew at each call and waits until it has loaded, so the checks see what
  // the store holds after the exchange.
  const of = ({ dataContext, user: { userContext } }: SyncedStore) =>
    groupVar<string>('title', { dataContext, userContext }).loadingPromise;
  // The index alternates the devices: 0, 1, 0. Each value is thus set on a device that got the one
  // before it from the other, and the delete then comes from the device that didn't write last.
  for (const [at, value] of ['first', 'second', 'last'].entries()) {
    await updateVariable(await of(devices[at % 2]!), () => value);
    await converge(...devices);
    for (const device of devices) assert.equal((await of(device))(), value);
  }
  await (await of(devices[1])).delete();
  await converge(...devices);
  for (const { dataContext } of devices) {
    assert.equal(await PersistentVars(dataContext).count({ name: 'title' }), 0);
  }
});

test("a Reader's own write is refused, since it would reach nobody", async () => {
  // The role is asked for through this flag, so the setting can be written as a Writer before the
  // user becomes a Reader.
  let isWriter = true;
  const localUser = { userId: 'ann', isWriter: async () => isWriter };
  const { store, notes } = await openNotes({ storeOptions: { localUser } });
  const { dataContext } = store;
  const setting = { persistentVarId: newid(), name: 'title', value: { value: 'a' } };
  await PersistentVars(dataContext).save({ ...setting, scope: 'group' });
  isWriter = false;
  const title = groupVar<string>('title', { dataContext });
  await title.ensureLoaded(); // whose id it cannot bring up to date
  assert.equal(title(), 'a');
  const valueType = {
    peerTypeId: newid(),
    name: 'a',
    schema: { type: 'none' as const, fields: [] },
  };
  // Each key is the table name that the error message must contain, so one loop can check the
  // three tables.
  const writes = {
    PersistentVars: () => updateVariable(title, () => 'b'),
    PeerTypes: () => PeerTypes(dataContext).save(valueType),
    [NOTES]: () => notes.save({ noteId, title: 'a' }),
  };
  for (const [tableName, write] of Object.entries<() => Promise<unknown>>(writes)) {
    const message = `Write not authorized: ${tableName}: ann isn't a Writer in the group`;
    await assert.rejects(write(), { message });
  }
  // A refused write must not leave a definition of its table behind either: the count is still
  // one.
  assert.equal(await TableDefinitions(dataContext).count(), 1);
  // The rule concerns the group alone. In the user's own data the same person may write, and this
  // save would throw otherwise.
  const personal = store.user.userContext.userDataContext.tableContainer;
  await personal.getTable<Note>(notesMetaData()).save({ noteId, title: 'a' });
});

test('a store whose file was deleted is tracked again when its group comes back', async () => {
  const { store, notes } = await openNotes();
  await notes.save({ noteId, title: 'a' });
  const groupId = store.dataContext.dataContextId;
  const { userContext, databaseOf } = store.user;
  // The store is closed before its file goes, and the context is removed so that the group's next
  // use opens a new one. The note saved after that must have its change recorded like in any other
  // store.
  await store.sync.dispose();
  userContext.removeGroupDataContext(groupId);
  databaseOf(groupId).delete();
  const { tableContainer } = userContext.getDataContext(groupId);
  await tableContainer.getTable<Note>(notesMetaData()).save({ noteId, title: 'b' });
  assert.match(store.changes('active', NOTES)[0]?.value ?? '', /"b"/);
});
