/*
 * SyncEngine is run here between whole devices in one process, or against handmade peers whose
 * `call` scripts what they answer. Connecting and saving set off notices and pulls in the
 * background, so the tests wait with eventually for an outcome, or force a round with syncNow.
 * Gates hold a call open to fix the order of events that would otherwise race. Where setInterval
 * is mocked, the periodic work runs only when a test ticks the clock, which separates what a
 * notice brings from what the poll brings.
 */
import assert from 'node:assert/strict';
import { mock, type TestContext, test } from 'node:test';
import { errorToCallFailure } from '../../sdk/device-links/call-failure';
import { AccessLevel, GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { nextTurn, sleep } from '../../sdk/util/timers';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { NOTES, notesMetaData } from '../../test/support/notes-table';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../test/support/people';
import {
  connectEngines,
  forgeChange,
  OPEN_SYNC_RULES,
  TEST_GROUP_ID,
} from '../../test/support/synced-stores';
import { openTestUser, type TestUserOptions } from '../../test/support/user-context';
import { changesToBytes } from './exchange/protocol';
import { SyncEngine } from './sync-engine';
import type { SyncEngineOptions } from './types';

mock.method(console, 'warn', () => {});

async function openDevice(
  t: TestContext,
  options: Partial<SyncEngineOptions> & TestUserOptions = {},
) {
  // The user and store options shape the data; whatever else is given goes to the engine and
  // overrides OPEN_SYNC_RULES, as it is spread last.
  const { userId, storeOptions, ...engineOptions } = options;
  const { userContext } = await openTestUser({ userId, storeOptions, storeId: newid() });
  // Without an id this gives the user's personal store, which the test of sharing by user and key
  // relies on.
  const notesOf = (storeId?: string) =>
    userContext.getDataContext(storeId).tableContainer.getTable(notesMetaData());
  const notes = notesOf(TEST_GROUP_ID);
  const engine = new SyncEngine(userContext, { ...OPEN_SYNC_RULES, ...engineOptions });
  t.after(() => engine.dispose());
  // Every device gets the same public key, so a test that needs a foreign one has to replace it.
  const identity = { deviceId: newid(), userId: userContext.userId, publicKey: 'key' };
  return { ...identity, userContext, engine, notes, notesOf };
}

const note = () => ({ noteId: newid(), title: 'a' });

test('a save reaches a device two links away by itself', async (t) => {
  const [a, b, c] = [await openDevice(t), await openDevice(t), await openDevice(t)];
  await a.notes.save(note());
  connectEngines(a, b);
  const [link] = connectEngines(c, b);
  await eventually(async () => assert.equal(await c.notes.count(), 1));
  // These saves come one at a time over links that are already up, so the total is 1 + 20 = 21,
  // and no syncNow helps them along.
  for (let count = 0; count < 20; count++) await a.notes.save(note());
  await eventually(async () => assert.equal(await c.notes.count(), 21));
  await eventually(() => assert.ok(link.statusOf(TEST_GROUP_ID).lastSyncedAt));
});

test('a notice brings a small change along, and is answered by none', async (t) => {
  const [a, b, c] = [await openDevice(t), await openDevice(t), await openDevice(t)];
  const callsToA: string[] = [];
  connectEngines(a, b, (name, _request, from) => {
    // Only what b asks of a is recorded; a's own notices to b would hide whether b answers them.
    if (from === b) callsToA.push(name);
  });
  connectEngines(b, c);
  const callsUntilAllHave = async () => {
    const count = await a.notes.count();
    await eventually(async () => assert.equal(await c.notes.count(), count));
    // Taking the names out empties the list, so each round sees only its own calls.
    return callsToA.splice(0);
  };
  // The pulls that follow a new definition are over at some time, and then nothing is asked.
  await eventually(async () => {
    // Each attempt saves another note, as only a fresh save can show whether b still calls a for
    // it.
    await a.notes.save(note());
    assert.deepEqual(await callsUntilAllHave(), []);
  });
  await a.notes.bulkSave(Array.from({ length: 3000 }, note));
  // So many notes may have to be fetched, so other calls to a are fine here. Only a notice back
  // about a's own changes is not.
  assert.ok(!(await callsUntilAllHave()).includes('sync.changed'));
});

test('a device tells while another has yet to read all that it has', async (t) => {
  const [a, b] = [await openDevice(t), await openDevice(t)];
  const [link] = connectEngines(a, b);
  const untilAllIsRead = (count: number) =>
    eventually(async () => {
      assert.equal(await b.notes.count(), count);
      assert.equal(link.isReading(TEST_GROUP_ID), false);
    });
  await a.notes.save(note());
  await untilAllIsRead(1);
  let wasTold = false;
  // The listener is added after the first note has been read, so that reading cannot set the flag.
  // Once true it stays true, as the reading may be over by the next status.
  a.engine.onStatusChanged(() => {
    wasTold ||= link.isReading(TEST_GROUP_ID);
  });
  await a.notes.bulkSave(Array.from({ length: 3000 }, note));
  await untilAllIsRead(3001);
  assert.ok(wasTold);
});

test('what a dead line has swallowed does not count as read, until it is', async (t) => {
  const [a, b] = [await openDevice(t), await openDevice(t)];
  let line: Promise<void> | undefined;
  let callCount = 0;
  const [link] = connectEngines(a, b, () => {
    callCount++;
    // The variable is looked up at every call: undefined lets a call through, and a promise holds
    // back those made after it was set.
    return line;
  });
  const untilReading = (isReading: boolean) =>
    eventually(() => assert.equal(link.isReading(TEST_GROUP_ID), isReading));
  await a.notes.save(note());
  await eventually(async () => assert.equal(await b.notes.count(), 1));
  // The first note must have been read to its end, or that would pass for the reading of the second.
  await eventually(async () => {
    // A call in these 200 ms means that the first reading is still going on, and the attempt
    // starts again.
    const countBefore = callCount;
    await sleep(200);
    assert.equal(callCount, countBefore);
  });
  await untilReading(false);
  const outage = gate();
  line = outage.opened;
  await a.notes.save(note());
  // The note's notice and whatever b asks for it are stuck on the line, so a must go on counting b
  // as reading.
  await untilReading(true);
  outage.open();
  await untilReading(false);
  assert.equal(await b.notes.count(), 2);
});

test('a device that is being read hears what others have changed only afterwards', async (t) => {
  const [a, b] = [await openDevice(t), await openDevice(t)];
  const reading = gate();
  const calls = new Set<string>();
  const connect = (name: string, whenRead?: Promise<void>) =>
    a.engine.connect({
      ...{ deviceId: newid(), userId: newid(), publicKey: '', turn: nextTurn, pause: nextTurn },
      async call(call) {
        calls.add(`${name}: ${call}`);
        // Only the busy device's list waits for the gate, so a stays in the middle of reading it
        // while the idle one is through at once.
        if (call === 'sync.list') await whenRead;
        return call === 'sync.stores' ? { stores: [TEST_GROUP_ID] } : { through: 0 };
      },
    });
  connect('busy', reading.opened);
  connect('idle');
  // Both must have been asked for their list before anything is saved, or the busy device might
  // not be in the middle of a reading yet.
  for (const name of ['busy', 'idle']) {
    await eventually(() => assert.ok(calls.has(`${name}: sync.list`)));
  }
  await a.notes.save(note());
  await eventually(() => assert.ok(calls.has('idle: sync.changed')));

  // The idle device has already been told of a's own note. Without clearing, the wait below would
  // pass before b's note had arrived.
  calls.clear();
  await b.notes.save(note());
  connectEngines(a, b);
  await eventually(() => assert.ok(calls.has('idle: sync.changed')));
  // The idle device's notice shows that a has passed b's note on, so the busy one's silence is
  // deliberate and not just slowness.
  assert.ok(!calls.has('busy: sync.changed'));
  reading.open();
  await eventually(() => assert.ok(calls.has('busy: sync.changed')));
});

test('a page that a notice brings counts only where the pull stands, and never for a stranger', async (t) => {
  let level: AccessLevel = AccessLevel.Writer;
  const a = await openDevice(t, { accessLevelOf: async () => level });
  const call = async (name: string) =>
    name === 'sync.stores' ? { stores: [TEST_GROUP_ID] } : { through: 0 };
  const link = a.engine.connect({
    ...{ deviceId: newid(), userId: newid(), publicKey: '' },
    call,
    turn: nextTurn,
    pause: nextTurn,
  });
  // The peer's lists end at 0, so the pull stands there. A page after 5 would skip whatever lies
  // between, and is left out; one after 0 fits, but counts only if the sender has a role. The case
  // that succeeds comes last because the count is of the whole table, so an earlier page that
  // slipped in would show.
  for (const [after, role, count] of [
    [5, AccessLevel.Writer, 0],
    [0, AccessLevel.None, 0],
    [0, AccessLevel.Writer, 1],
  ] as const) {
    // Each case first syncs as a Writer, so the role is lost only after the pull has reached its
    // place, as with a member removed while connected.
    level = AccessLevel.Writer;
    await a.engine.syncNow();
    level = role;
    const value = note();
    const changes = changesToBytes([
      forgeChange({ tableName: NOTES, recordId: value.noteId, value }),
    ]);
    const page = { changes, through: 9, isLast: true };
    await link.answer('sync.changed', { store: TEST_GROUP_ID, appliedAt: 9, after, page });
    await a.engine.syncNow();
    assert.equal(await a.notes.count(), count);
  }
});

test('what a device shares is what it has said last, though we are still answering what it said before', async (t) => {
  const a = await openDevice(t);
  const asked = gate();
  const answer = gate();
  const link = a.engine.connect({
    ...{ deviceId: newid(), userId: newid(), publicKey: '', turn: nextTurn, pause: nextTurn },
    async call(call) {
      if (call !== 'sync.stores') return { through: 0 };
      asked.open();
      await answer.opened;
      return { stores: [TEST_GROUP_ID] };
    },
  });
  await asked.opened;
  // The empty list is told first but not awaited. The peer's answer, which names the group, then
  // arrives while that is still being handled, and as the later word it has to win.
  const answering = link.answer('sync.stores', { stores: [] });
  answer.open();
  await answering;
  await eventually(() => assert.deepEqual(link.sharedStoreIds, [TEST_GROUP_ID]));
});

test('a device is asked again what it shares when its answer may be older than what it has told meanwhile', async (t) => {
  const a = await openDevice(t);
  const answers = [[], [TEST_GROUP_ID]];
  const link = a.engine.connect({
    ...{ deviceId: newid(), userId: newid(), publicKey: '', turn: nextTurn, pause: nextTurn },
    async call(call) {
      if (call !== 'sync.stores') return { through: 0 };
      // During the first question the peer tells of the group and then returns the older, empty
      // answer. The second question finds one answer left, tells nothing and returns the group.
      if (answers.length === 2) await link.answer('sync.stores', { stores: [TEST_GROUP_ID] });
      return { stores: answers.shift() };
    },
  });
  await eventually(() => assert.equal(answers.length, 1));
  // The group must be known by the end of this round, whether from what was told or from the
  // second answer, and the stale empty one must not stand.
  await a.engine.syncNow();
  assert.deepEqual(link.sharedStoreIds, [TEST_GROUP_ID]);
});

test('a device that is no partner hears nothing, and catches up at its poll', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const [a, b] = [await openDevice(t, { isPartner: () => false }), await openDevice(t)];
  const notices: string[] = [];
  const [, link] = connectEngines(a, b, (name, _request, from) => {
    if (from === a && name === 'sync.changed') notices.push(name);
  });
  // The first pull has to be over before the save, or it might bring the note without any poll.
  await eventually(() => assert.ok(link.statusOf(TEST_GROUP_ID).lastSyncedAt));
  await a.notes.save(note());
  t.mock.timers.tick(60_000);
  await eventually(async () => assert.equal(await b.notes.count(), 1));
  assert.deepEqual(notices, []);
});

test('while a partner is silent, all others are told in its place', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] }); // or the poll would bring it
  const [b, c] = [await openDevice(t), await openDevice(t)];
  // Only b is a partner of a, so as long as b answers, c has no claim to be told.
  const a = await openDevice(t, { isPartner: (_storeId, deviceId) => deviceId === b.deviceId });
  let line: Promise<void> | undefined;
  connectEngines(a, b, () => line);
  const [, link] = connectEngines(a, c);
  await eventually(() => assert.ok(link.statusOf(TEST_GROUP_ID).lastSyncedAt));
  // This gate is never opened, so each call on the link between a and b hangs from here on.
  line = gate().opened;
  // The second note shows that c is still told after the first, and not just once when b falls
  // silent.
  for (const count of [1, 2]) {
    await a.notes.save(note());
    await eventually(async () => assert.equal(await c.notes.count(), count));
  }
});

test('the personal store is shared only with devices of the same user and key', async (t) => {
  const userId = newid();
  const a = await openDevice(t, { userId, isOwnKey: (key) => key === 'key' });
  await a.notesOf().save(note());
  // The callers are a device with the same user and key, one of that user with another key, and
  // one of another user. Only the first may get the note.
  const callers = [
    [await openDevice(t, { userId }), 1],
    [{ ...(await openDevice(t, { userId })), publicKey: 'another' }, 0],
    [await openDevice(t), 0],
  ] as const;
  for (const [caller, count] of callers) {
    const [link] = connectEngines(a, caller);
    await caller.engine.syncNow();
    // The group is shared with all three, which proves that the link works. A count of 0 then
    // means a refusal and not a missing connection.
    await eventually(() => assert.ok(link.sharedStoreIds.includes(TEST_GROUP_ID)));
    await eventually(async () => assert.equal(await caller.notesOf().count(), count));
    // Not being offered the store is not enough: a caller who names it by its id must be refused
    // as well.
    const listing = link.answer('sync.list', { store: userId, after: 0, limit: 1, idsOnly: true });
    await (count ? listing : assert.rejects(listing, /not shared/));
  }
});

test('a stranger is sent nothing, learns no group and can make no store', async (t) => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await addMember(group, newIdentity(), GroupMemberRole.Reader); // from whom others may have its id
  const engine = new SyncEngine(ann.userContext, {
    ...OPEN_SYNC_RULES,
    accessLevelOf: async () => AccessLevel.None,
  });
  t.after(() => engine.dispose());
  const calls: string[] = [];
  const identity = {
    deviceId: newid(),
    userId: newid(),
    publicKey: '',
    turn: nextTurn,
    pause: nextTurn,
  };
  // Calls to the stranger are merely recorded, so anything the engine sends would show in the last
  // assertion.
  const link = engine.connect({ ...identity, call: async (name) => calls.push(name) });
  assert.deepEqual(await link.answer('sync.stores', { stores: [groupId] }), { stores: [] });
  await link.answer('sync.changed', { store: groupId, appliedAt: 1 });
  // A group that exists here and an id that does not get the same words, so the answer gives away
  // nothing about which groups are here.
  for (const store of [groupId, newid()]) {
    await assert.rejects(link.answer('sync.count', { store, before: 'z' }), {
      message: 'This store is not shared with you',
    });
  }
  // The message names the call but repeats nothing of what was sent.
  await assert.rejects(link.answer('sync.list', 'secret'), {
    message: 'Malformed sync.list request',
  });
  await group.tableContainer.getTable(notesMetaData()).save(note());
  await engine.syncNow();
  // The save and the sync gave the engine a reason to call, yet nothing was sent, and the ids that
  // the stranger named have made no new group.
  assert.deepEqual([calls, ann.userContext.groupIds()], [[], [groupId]]);
});

test('a member who is taken for a stranger shows their grant again, for as long as they are connected', async (t) => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  await joinGroup(await foundGroup(ann), ben, GroupMemberRole.Writer);
  const engine = new SyncEngine(ben.userContext, OPEN_SYNC_RULES);
  t.after(() => engine.dispose());
  let shownCount = 0;
  const call = async (name: string) => {
    if (name === 'sync.stores') return { stores: [] };
    if (name === 'sync.record') shownCount++;
    // The peer refuses even the grant, so Ben is never recognised and the engine keeps its reason
    // to show it again.
    throw new Error('This store is not shared with you');
  };
  const { userId, keys } = ann;
  const turns = { turn: nextTurn, pause: nextTurn };
  engine.connect({ deviceId: newid(), userId, publicKey: keys.publicKey, ...turns, call });
  await eventually(() => assert.equal(shownCount, 1));
  await engine.syncNow();
  // Exactly one more than before: each round shows the grant once and does not repeat it without
  // end.
  await eventually(() => assert.equal(shownCount, 2));
});

test('groups that come and go while devices are connected are followed', async (t) => {
  const [a, b] = [await openDevice(t), await openDevice(t)];
  const [link] = connectEngines(a, b);
  const groupId = newid();
  await a.notesOf(groupId).save(note());
  await eventually(async () => assert.equal(await b.notesOf(groupId).count(), 1));
  b.userContext.removeGroupDataContext(groupId);
  // Saving before a has heard that b dropped the group would not test that b takes it up again.
  await eventually(() => assert.deepEqual(link.sharedStoreIds, [TEST_GROUP_ID]));
  await a.notesOf(groupId).save(note());
  // Two notes, as b begins anew with an empty store and has to fetch the first one again along
  // with the second.
  await eventually(async () => assert.equal(await b.notesOf(groupId).count(), 2));
});

test('a pull that fails shows in the status, until one succeeds', async (t) => {
  const [a, b] = [await openDevice(t), await openDevice(t)];
  let failure: unknown = new Error('broken pipe');
  const [link] = connectEngines(a, b, (name) => {
    if (failure && name === 'sync.list') throw failure;
  });
  // A status is soon replaced by the next, so all errors are collected instead of only looking at
  // the latest.
  const errors = new Set<string | undefined>();
  a.engine.onStatusChanged(() => errors.add(link.statusOf(TEST_GROUP_ID).error));
  await eventually(() => assert.ok(errors.has('broken pipe')));
  // A failure that the other device reports gets a prefix in the status, unlike the broken line
  // above, whose message is shown as it is.
  failure = errorToCallFailure('The disk is full');
  await a.engine.syncNow();
  assert.ok(errors.has('Another device says: The disk is full'));
  failure = undefined;
  await a.engine.syncNow();
  assert.equal(link.statusOf(TEST_GROUP_ID).error, undefined);
});

/** A device whose log has no end, as one on a slow line seems for days. */
function connectEndless({ engine }: { engine: SyncEngine }) {
  return engine.connect({
    ...{ deviceId: newid(), userId: newid(), publicKey: '', turn: nextTurn, pause: nextTurn },
    async call(name, request) {
      // Yielding before each answer leaves the rest of the process room to run beside a pull that
      // never ends.
      await nextTurn();
      if (name === 'sync.stores') return { stores: [TEST_GROUP_ID] };
      // Each page is empty, moves one step on and is not marked as the last: asked after 0 it
      // answers 1, then 2, and so on, so the puller always has to ask again.
      return { changes: changesToBytes([]), through: Number(Object(request).after) + 1 };
    },
  });
}

test('the daily check and the upkeep wait for no device that has yet to send a long log', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let offsetMs = 0;
  const a = await openDevice(t, { storeOptions: { now: () => Date.now() + offsetMs } });
  const b = await openDevice(t);
  const { noteId } = await a.notes.save(note());
  // Three saves of one note leave three changes, of which the first two are superseded straight
  // away. Once the clock is 15 days on, both are old enough to go.
  for (const title of ['b', 'c']) await a.notes.save({ noteId, title }, { saveAsSnapshot: true });
  offsetMs = 15 * 24 * 3_600_000;
  const { db } = (await a.engine.store(TEST_GROUP_ID)).store;
  const sql = 'SELECT changeId FROM ChangeTrackingV2 WHERE recordId = ?';
  assert.equal(db.allSync(sql, [noteId]).length, 3);

  const endless = connectEndless(a);
  // The endless pull must be under way before b connects, or the upkeep could slip in ahead of it
  // and prove nothing.
  await eventually(() => assert.ok(endless.statusOf(TEST_GROUP_ID).isSyncing));
  const [link] = connectEngines(a, b);
  await eventually(() => assert.ok(link.statusOf(TEST_GROUP_ID).lastSyncedAt));
  // Mocking without a replacement keeps findGap working and only records its calls.
  const compare = t.mock.method(await a.engine.store(TEST_GROUP_ID), 'findGap');
  t.mock.timers.tick(60_000);
  await eventually(() => assert.equal(db.allSync(sql, [noteId]).length, 1));
  // The first comparison is with b, which has been read to its end, and not with the device that
  // is still sending.
  await eventually(() => assert.equal(compare.mock.calls[0]?.arguments[0]?.deviceId, b.deviceId));
});

test('a check that the user asks for ends, though a device has yet to send a long log', async (t) => {
  const a = await openDevice(t);
  const endless = connectEndless(a);
  await eventually(() => assert.ok(endless.statusOf(TEST_GROUP_ID).isSyncing));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let message: string | undefined;
  void a.engine.gaps.checkSyncGaps(TEST_GROUP_ID).then((result) => {
    message = result.message;
  });
  // Each pass lets pending promises run and then moves the mocked timers on by a second. The bound
  // of 1000 passes turns a check that never ends into a failed assertion instead of a hanging
  // test.
  for (let turn = 0; !message && turn < 1000; turn++) {
    await nextTurn();
    t.mock.timers.tick(1000);
  }
  // The endless device counts as a comparison that was due but could not be completed, so the user
  // learns that the result is partial.
  assert.equal(message, 'Completed 0 of 1 comparisons and found 0 missing changes');
});

test('the daily check reports what a checkpoint has passed by, and a repair fetches it', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const a = await openDevice(t, { storeOptions: { now: () => Date.now() - 2 * 3_600_000 } });
  const b = await openDevice(t, { storeOptions: { now: () => Date.now() } });
  await a.notes.save(note());
  const [{ store: storeOfA }, { store: storeOfB }] = await Promise.all([
    a.engine.store(TEST_GROUP_ID),
    b.engine.store(TEST_GROUP_ID),
  ]);
  // The checkpoint claims that b has read a's log to its end, so the pull starts behind the note
  // and never sees it. Only a comparison can find it.
  storeOfB.checkpoints.set(a.deviceId, storeOfA.log.latestAppliedAt());
  const [link] = connectEngines(b, a);
  await eventually(() => assert.ok(link.statusOf(TEST_GROUP_ID).lastSyncedAt));
  t.mock.timers.tick(60_000);
  const { gaps } = b.engine;
  await eventually(() => assert.equal(gaps.getSyncGaps()[0]?.missing[0]?.tableName, NOTES));
  const { repaired, remaining } = await gaps.repairSyncGaps(TEST_GROUP_ID, a.deviceId);
  // One change was fetched, none is still missing, and the note is really in the table.
  assert.deepEqual([repaired, remaining, await b.notes.count()], [1, 0, 1]);
  // A new check has to clear the gap reported before, as well as find nothing.
  const { compared, missingCount } = await gaps.checkSyncGaps();
  assert.deepEqual([compared, missingCount, gaps.getSyncGaps()], [1, 0, []]);
});

test('what was superseded two weeks ago goes by itself, also without another device', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let offsetMs = 0;
  const a = await openDevice(t, { storeOptions: { now: () => Date.now() + offsetMs } });
  const { noteId } = await a.notes.save(note());
  const edit = (title: string) => a.notes.save({ noteId, title }, { saveAsSnapshot: true });
  await edit('b');
  // The clock moves between the second and third save. The first version was thus superseded 15
  // days ago, but the second only now, when the third replaced it.
  offsetMs = 15 * 24 * 3_600_000;
  await edit('c');
  const { db } = (await a.engine.store(TEST_GROUP_ID)).store;
  const history = () =>
    db.allSync('SELECT changeId FROM ChangeTrackingV2 WHERE recordId = ? ORDER BY appliedAt', [
      noteId,
    ]);
  const [, second, third, ...rest] = history();
  // There must be no more than three changes, or the comparison after the tick would not show
  // which one went.
  assert.equal(rest.length, 0);
  t.mock.timers.tick(60_000);
  // Age alone does not decide: the second change is 15 days old too, but stays because it was
  // current until a moment ago.
  await eventually(() => assert.deepEqual(history(), [second, third]));
});
