/*
 * Checks that syncing stores stay readable, bounded and in step when the changes, definitions or
 * answers they get are malformed, oversized or not permitted. The helpers build change records.
 * receive hands these straight to a store, while pullFrom and sync.pull ask another store, or a
 * callback that answers in its place. Outcomes are read back through the tables, store.changes or
 * counters kept in stubs, and a store.table call or a definition change brings in the notes table
 * before its rows are read. Tests share no store, just the fixed ids and the silenced console.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { Tools } from '../../sdk/data/tools/tools';
import { writeNotAuthorized } from '../../sdk/data/write-check';
import { fieldsToSchema } from '../../sdk/orm/schema/field-schemas';
import {
  type Field,
  FieldType,
  type ITableMetaData,
  type TableWriteCheck,
} from '../../sdk/orm/types';
import { AccessLevel } from '../../sdk/system/levels';
import { idFromKey, newid } from '../../sdk/util/ids';
import { toJSON, toJSONString } from '../../sdk/util/serial-json';
import { nextTurn } from '../../sdk/util/timers';
import { NOTES, notesMetaData } from '../../test/support/notes-table';
import { votesDefinition } from '../../test/support/signed-table';
import {
  converge,
  forgeChange,
  SyncedStore,
  TEST_GROUP_ID,
} from '../../test/support/synced-stores';
import { makeChange } from '../store/change';
import { MAX_VALUE_BYTES } from '../store/change-limits';
import { answerSchemas, changesToBytes, MAX_ANSWER_BYTES } from './exchange/protocol';
import { RemoteStore } from './exchange/remote-store';
import { SyncLink } from './exchange/sync-link';
import type { SyncPeer } from './types';

// Not by the runner's mocks, which would keep the large values that are logged here.
for (const level of ['log', 'warn', 'error'] as const) console[level] = () => {};

/**
 * Fixed ids let expected results name a row directly; rows whose identity does not matter get
 * newid() instead.
 */
const [one, two] = [idFromKey('1'), idFromKey('2')];
/**
 * Optional, so a note without it is still a whole row. Being an object column, it can carry
 * whatever JSON a test wants to plant.
 */
const EXTRA = { name: 'extra', type: FieldType.object, optional: true };

/**
 * Wraps table metadata as a change to the TableDefinitions record of that table. The version
 * doubles as the creation time, so a definition with a higher version is also the later change.
 */
function definitionChange(metaData: ITableMetaData, more = {}) {
  const { tableId = '', versionNumber = 0 } = metaData;
  // The spread of more comes last, so a test can add members such as deleted, or override the ones
  // before it.
  const value = toJSON({ tableId, name: NOTES, metaData, versionNumber, ...more });
  return forgeChange({
    tableName: 'TableDefinitions',
    recordId: tableId,
    value,
    createdAt: versionNumber,
  });
}

/** A whole note, with more members given as JSON text. */
function noteChange(noteId: string, members = '', createdAt = Date.now()) {
  // Joined as text and not serialized, so that deep nesting and unusual escapes reach the store
  // exactly as a test wrote them. The comma is added just for non-empty members: noteChange(one)
  // ends in "title":"a"}.
  const value = `{"noteId":"${noteId}","title":"a"${members && `,${members}`}}`;
  const content = { tableName: NOTES, recordId: noteId, op: 'set', path: '/', createdAt } as const;
  return makeChange({ ...content, value }, createdAt, null);
}

/**
 * Looks the table up at each call, so a test that has just received a new definition or restarted
 * its store does not go on with an older table object.
 */
const notesOf = (store: SyncedStore) => store.dataContext.tableContainer.getTable(NOTES);

test('a value that its retyped column cannot hold counts as missing on every device, and can be mended', async () => {
  // Each entry gives the change to the title column, what a stored 'a' must then read as, and a
  // value that the new type accepts. For a number column, 'a' reads as 0 and 1 mends it.
  const retypings: [Partial<Field>, missing: unknown, mended: unknown][] = [
    [{ type: FieldType.object }, {}, { a: 1 }],
    [{ isArray: true }, [], ['a']],
    [{ type: FieldType.Date }, new Date(0), new Date(1)],
    [{ type: FieldType.number }, 0, 1],
  ];
  for (const [retyping, missing, title] of retypings) {
    // The first store goes through the retyping with rows in place; late gets the finished history
    // in one pull. Both must end with the same list.
    const [store, late] = [await SyncedStore.open(), await SyncedStore.open()];
    await store.receive([definitionChange(notesMetaData()), noteChange(one), noteChange(two)]);
    const fields = notesMetaData().fields.map((field) =>
      field.name === 'title' ? { ...field, ...retyping } : field,
    );
    // Dated a second ahead, so it is later than the note it deletes, which was stamped with the
    // current time.
    const removal = forgeChange(
      { tableName: NOTES, recordId: two, op: 'delete' },
      Date.now() + 1000,
    );
    // The deletion comes with the retyping, so it has to work on a row whose stored title no
    // longer fits its column.
    await store.receive([definitionChange(notesMetaData({ fields, versionNumber: 1 })), removal]);
    const notes = notesOf(store);
    await late.pullFrom(store);
    for (const device of [store, late]) {
      assert.deepEqual(await notesOf(device).list(), [{ noteId: one, title: missing }]);
    }
    // An ordinary save must be able to replace the unfit value, and the row then reads back
    // exactly as saved.
    await notes.save({ noteId: one, title });
    assert.deepEqual(await notes.get(one), { noteId: one, title });
  }
});

test('no row, however deep or odd, fails a pull, a read, or the adding of its column', async () => {
  // Gives 500, 1000 and so on up to 12,000 levels, so that code which recurses is tried at many
  // stack depths and not just at one extreme.
  const depths = Array.from({ length: 24 }, (_, index) => 500 * (index + 1));
  // After the deep objects come strings with a tag but a body that does not parse (the pattern /(/
  // has an unclosed group), an object that refers to itself, and one whose toString is a number,
  // so that converting it to a string throws.
  const oddValues = [
    ...depths.map((depth) => `${'{"a":'.repeat(depth)}1${'}'.repeat(depth)}`),
    '{"at":"__DATE never"}',
    '{"pattern":"__REGEXP /(/"}',
    '{"bytes":"__UINT8ARRAY !"}',
    '{"__this_ref":"__duplicate_ref_obj_1","self":"__duplicate_ref_obj_1"}',
    '{"toString":1,"valueOf":1,"toJSON":1}',
  ];
  const upgraded = definitionChange(notesMetaData({ versionNumber: 1 }, [EXTRA]));
  // In the first round the extra column exists before the odd rows arrive. In the second they
  // arrive under a definition without it, and the upgrade then has to add the column over rows
  // already received.
  for (const first of [upgraded, definitionChange(notesMetaData())]) {
    const [store, next] = [await SyncedStore.open(), await SyncedStore.open()];
    const odd = oddValues.map((value) => noteChange(newid(), `"extra":${value}`));
    await store.receive([first, ...odd]);
    // The userId is an object whose toString cannot be called, so any code that turns it into a
    // string without care would throw.
    const value = { deviceId: two, ownerSignature: 'x', userId: { toString: 1 } };
    const device = forgeChange({ tableName: 'Devices', recordId: two, value });
    // The ordinary note shares a batch with the upgrade and the odd device record, so a failure in
    // either would cost it too.
    await store.receive([upgraded, device, noteChange(one)]);
    await next.pullFrom(store);
    for (const device of [store, next]) {
      // Just the ordinary note is required. What becomes of the odd rows is left open, as long as
      // listing them together does not throw.
      assert.ok((await notesOf(device).list()).some(({ noteId }) => noteId === one));
    }
  }
});

test('a page may have the most changes, but no more values than those have', () => {
  // safeParse reports a refusal without throwing, so a refused page comes out as undefined.
  const read = (changes: Uint8Array) => answerSchemas.record.safeParse({ changes }).data?.changes;
  // The planted JSON is ["\\",0], a string that ends in an escaped backslash, followed by a comma.
  // Inside a change it is escaped once more, so finding where strings end takes correct handling
  // of backslashes.
  const most = Array(10_000).fill({ ...noteChange(one, '"extra":["\\\\",0]') });
  assert.deepEqual(read(changesToBytes(most)), most);
  const json = JSON.stringify(most); // all in one line
  // The same page with and without line breaks between its changes must read alike, so the bound
  // cannot depend on the layout of the text.
  for (const text of [json, json.replaceAll('},{', '},\n{')]) {
    assert.deepEqual(read(Buffer.from(text)), most);
  }
  // Both hold 300,000 zeros, once in a single list and once as 600 lists of 500. Their outer lists
  // have far fewer than 10,000 entries, so it is the values inside that get them refused.
  for (const bomb of [[Array(300_000).fill(0)], Array(600).fill(Array(500).fill(0))]) {
    assert.equal(read(changesToBytes(bomb)), undefined);
  }
});

test('a definition that repeats itself beyond measure is refused', async () => {
  let shared: unknown = [];
  // Each level holds the one below twice. Twenty levels take a handful of arrays in memory but
  // stand for 2^20, or 1,048,576, innermost lists once written out in full.
  for (let level = 0; level < 20; level++) shared = [shared, shared];
  const store = await SyncedStore.open();
  await store.receive([definitionChange(Object.assign(notesMetaData(), { shared }))]);
  // The count is of definitions, so the refused one has not even been stored.
  assert.equal(await TableDefinitions(store.dataContext).count(), 0);
});

test('a value of a few bytes that unfolds to a trillion is neither saved nor taken', async () => {
  const store = await SyncedStore.open();
  const notes = await store.table(notesMetaData({}, [EXTRA]));
  let extra: unknown = {};
  // Forty doublings make 2^40 innermost objects, about 1.1 trillion, so nothing may walk this
  // value without noticing the sharing.
  for (let level = 0; level < 40; level++) extra = { a: extra, b: extra };
  await assert.rejects(notes.save({ noteId: one, title: 'a', extra }), /too large/);
  const json = toJSONString(extra);
  // The text now spells the first underscore as a JSON escape. It parses to the same marker, so a
  // search of the raw text for the marker would miss it.
  const escaped = json.replaceAll('__duplicate', '\\u005f_duplicate');
  await store.receive([
    ...[json, escaped].map((text) => noteChange(newid(), `"extra":${text}`)),
    noteChange(two),
  ]);
  // The plain note came in the same batch, which shows that the two refused rows did not take it
  // down with them.
  assert.deepEqual(
    (await notes.list()).map(({ noteId }) => noteId),
    [two],
  );
  // The refused rows are not kept waiting for a later attempt either.
  assert.deepEqual(store.changes('held'), []);
});

test('a row that each start would read is not larger than people make them', async () => {
  const store = await SyncedStore.open();
  const tools = Tools(store.dataContext);
  const schema = { type: 'none', fields: [] } as const;
  const toolOf = (toolId: string, detailedDescription: string) => {
    const row = { toolId, name: 'a', usageDescription: '', code: '', detailedDescription };
    return {
      ...row,
      inputSchema: { ...schema, fields: [] },
      outputSchema: { ...schema, fields: [] },
    };
  };
  // Each é is one character but two bytes in UTF-8, so page comes to 400,000 bytes and book to
  // 1,200,000.
  const [page, book] = ['é'.repeat(200_000), 'é'.repeat(600_000)];
  // The local save and the received change are tried with the same book: the save fails loudly,
  // while the received row is merely left out.
  await assert.rejects(tools.save(toolOf(one, book)), /too large/);
  for (const value of [toolOf(one, page), toolOf(two, book)]) {
    await store.receive([forgeChange({ tableName: 'Tools', recordId: value.toolId, value })]);
  }
  assert.deepEqual(
    [await tools.count({ toolId: one }), await tools.count({ toolId: two })],
    [1, 0],
  );
});

test('a table that was deleted at the highest version syncs again once it is used', async () => {
  const [a, b] = [await SyncedStore.open(), await SyncedStore.open()];
  // Counting upwards from here is no longer exact: adding 1 and adding 2 both give
  // 9007199254740992. A scheme that relies on a next version number has no room left.
  const highest = notesMetaData({ versionNumber: Number.MAX_SAFE_INTEGER });
  await a.receive([definitionChange(highest, { deleted: new Date() })]);
  // Both stores learn of the deletion first, so b has to accept the table's return and not just
  // its first appearance.
  await converge(a, b);
  // Opening the table with its usual definition and saving a row is all the use it gets. The row
  // must then reach b.
  await (await a.table(notesMetaData())).save({ noteId: one, title: 'a' });
  await converge(a, b);
  assert.equal(await notesOf(b).count(), 1);
});

test('no more is taken from a device than an honest one can send', async () => {
  const store = await SyncedStore.open();
  const notes = await store.table(notesMetaData({}, [EXTRA]));
  // Zeros take about a megabyte as text, but there are 500,001 of them, so this tries the number
  // of values more than their bytes.
  const crowded = Array(500_001).fill(0);
  await assert.rejects(notes.save({ noteId: one, title: 'a', extra: { crowded } }), /too large/);
  const long = { ...noteChange(one), value: null, valueBytes: 10 };
  // Each change states half of MAX_ANSWER_BYTES, which is within bounds by itself. Three add up to
  // one and a half times the limit, so the sum must be what is refused.
  const many = Array.from({ length: 3 }, () => ({ ...long, valueBytes: MAX_ANSWER_BYTES / 2 }));
  await assert.rejects(store.receive(many), /too long/);
  // The first three break a bound each: number of values, depth of nesting, stated size. The last
  // must be taken, as its 700,000 brackets, escaped quotes and commas all lie inside one string
  // and make up a single value.
  for (const change of [
    noteChange(one, `"extra":{"crowded":[${crowded}]}`),
    noteChange(newid(), `"extra":{"deep":${'['.repeat(2000)}${']'.repeat(2000)}}`),
    { ...noteChange(newid()), value: null, valueBytes: MAX_VALUE_BYTES + 1 },
    noteChange(two, `"extra":{"text":"${'[\\",'.repeat(700_000)}"}`),
  ]) {
    // Received one by one, so that the fate of one change cannot decide that of the next.
    await store.receive([change]);
  }
  assert.deepEqual(
    (await notes.list()).map(({ noteId }) => noteId),
    [two],
  );
  const { userId } = store;
  // The very row that was refused above is now accepted, because the sender is given as the
  // store's own user.
  await store.receive([noteChange(one, `"extra":{"crowded":[${crowded}]}`)], { userId });
  assert.equal(await notes.count(), 2, "the user's own devices still pass on such rows");

  // The changes in the last three state a value of 10 bytes. The bytes that come with them exceed
  // a whole answer, are one too many, or are just 1, which is too few.
  const answers = [
    { changes: changesToBytes(['x'.repeat(8 * MAX_ANSWER_BYTES)]) },
    { changes: changesToBytes([long]), bytes: new Uint8Array(MAX_ANSWER_BYTES + 1) },
    { changes: changesToBytes([long]), bytes: new Uint8Array(long.valueBytes + 1) },
    { changes: changesToBytes([long]), bytes: new Uint8Array(1) },
  ];
  const other = await SyncedStore.open();
  for (const answer of answers) {
    // The callback gives the same answer to whatever is asked, so the error may name either the
    // list or the get step.
    const pull = store.pullFrom(other, async () => ({ ...answer, through: 1 }));
    await assert.rejects(pull, /Malformed sync\.(list|get) answer/);
  }
});

test('a planted definition leaves a local-only table alone while its package is not loaded', async () => {
  const drafts = notesMetaData({ localOnly: true });
  const draft = { noteId: one, title: 'mine alone', stars: 5 };
  const fields = drafts.fields.slice(0, 2);
  // Three plantings, each with and without an earlier synced life of the table, make six cases:
  // fewer columns, fewer columns but still local-only, and the full columns without the local-only
  // mark.
  const plantings = [{ fields }, { fields, localOnly: true }, {}].flatMap((planting) =>
    [false, true].map((wasPrepared) => ({ planting, wasPrepared })),
  );
  for (const { planting, wasPrepared } of plantings) {
    let store = await SyncedStore.open();
    // One change record, from before the table had rows, must not vouch for those.
    if (wasPrepared) await store.receive([definitionChange(notesMetaData()), noteChange(two)]);
    await (await store.table(drafts)).save({ ...draft });
    // After the restart nothing calls table(drafts), so the planted definition arrives while the
    // code's own definition has not been given.
    store = await store.restart();
    const planted = definitionChange(notesMetaData({ ...planting, versionNumber: 9 }));
    await store.receive([planted, noteChange(newid())]);
    // A later time than the draft's own save, so this change would win if the two were ever
    // compared by age.
    await store.receive([noteChange(one, '', Date.now() + 1000)]);
    // Makes the store use the table under the planted definition. A failure here is acceptable,
    // since the test is about the draft that remains.
    await notesOf(store)
      .count()
      .catch(() => {});
    store = await store.restart();
    // Declaring the table again must bring back the whole draft, including stars and the title
    // that the later note tried to replace.
    assert.deepEqual(await (await store.table(drafts)).get(one), draft);
  }
});

test('a planted definition keeps no row from a device whose package has yet to run', async () => {
  const store = await SyncedStore.open();
  await store.receive([definitionChange(notesMetaData({ localOnly: true }))]);
  // The note arrives while the only definition known here says local-only, so it cannot simply
  // count at once.
  await store.receive([noteChange(one)]);
  const metaData = notesMetaData();
  const declared = { metaData, schema: fieldsToSchema(metaData.fields), isRecorded: true };
  // Registers the real definition over the planted one, as a package would when it runs. After
  // settle, the earlier note must have come through without being sent again.
  store.dataContext.tableContainer.registerTableDefinitions([declared], { overwrite: true });
  await store.sync.settle();
  assert.equal((await notesOf(store).get(one))?.title, 'a');
});

test("a Reader's refused rows are not held, hold nothing up, and count once the role has risen", async () => {
  // The rules read this variable at every call, so assigning to it changes the role in the middle
  // of a test.
  let level: AccessLevel = AccessLevel.Reader;
  const checksByTurn = [0];
  const check: TableWriteCheck = async () => {
    checksByTurn[0]!++;
    if (level < AccessLevel.Writer) throw writeNotAuthorized('Users', 'forged');
  };
  const rules = { accessLevelOf: async () => level, writeCheckFor: () => check };
  const store = await SyncedStore.open({ rules });
  const forged = Array.from({ length: 200 }, () => {
    const value = { userId: newid(), name: 'Eve', publicKey: '', publicBoxKey: '', signature: 'x' };
    return forgeChange({ tableName: 'Users', recordId: value.userId, value });
  });
  const { recordId, value } = forged[0]!;
  // 200 older versions of one and the same user, each a second older than the one before. With the
  // 200 users and 200 devices, 600 changes arrive in one batch.
  const versions = forged.map((_, age) =>
    forgeChange(
      { tableName: 'Users', recordId, value: JSON.parse(value!) },
      Date.now() - 1000 * (age + 1),
    ),
  );
  const devices = forged.map(({ recordId: deviceId }) =>
    forgeChange({
      tableName: 'Devices',
      recordId: deviceId,
      value: { deviceId, ownerSignature: 'x' },
    }),
  );
  let timer: NodeJS.Immediate;
  // Puts a fresh counter in front at each turn of the event loop, so index 0 is the current turn
  // for check. The finally below has to clear the timer, or the loop would keep the process alive.
  (function countTurn() {
    checksByTurn.unshift(0);
    timer = setImmediate(countTurn);
  })();
  const sender = { deviceId: newid(), userId: newid() };
  await store
    .receive([...forged, ...versions, ...devices], sender)
    .finally(() => clearImmediate(timer));
  assert.deepEqual([store.changes('held'), await store.sync.recovery.list()], [[], []]);
  // No turn may contain more than 20 checks, so a large refused batch leaves room for other work
  // in between.
  assert.ok(Math.max(...checksByTurn) <= 20);
  level = AccessLevel.Writer;
  // The same records are sent again after the promotion. All 200 must count, so the earlier
  // refusal may not be remembered against them.
  await store.receive(forged, sender);
  assert.equal(store.changes('active', 'Users').length, forged.length);
});

test('whoever is no Writer any more when their answer comes has written nothing by it', async () => {
  const roads: ((store: SyncedStore, peer: SyncPeer) => Promise<unknown>)[] = [
    ({ sync }, peer) => sync.pull(peer),
    ({ sync }, peer) => sync.repairGap(peer),
  ];
  for (const read of roads) {
    let level: AccessLevel = AccessLevel.Writer;
    const rules = { accessLevelOf: async () => level };
    const [store, other] = [await SyncedStore.open({ rules }), await SyncedStore.open()];
    for (const device of [store, other]) await device.table(notesMetaData());
    await other.receive([noteChange(one, '', Date.now() - 86_400_000)]);
    // The real answer is obtained first and the role lowered before it is handed over, so a role
    // checked just before asking is out of date by then. A sync.count leaves the role alone, and
    // the exchange goes on to its next call.
    const peer = other.asPeerOf(store, async (name, _request, pass) => {
      const answer = await pass();
      if (name !== 'sync.count') level = AccessLevel.Reader;
      return answer;
    });
    await read(store, peer);
    assert.equal(await notesOf(store).count(), 0);
    level = AccessLevel.Writer;
    // An ordinary pull must still find the note, so the dropped answer may not have marked it as
    // already read.
    await store.pullFrom(other);
    assert.equal(await notesOf(store).count(), 1);
  }
});

test("the device records that a Reader's page names are not all in memory at once", async () => {
  let fetchedCount = 0;
  const fetchedCountsAtChecks: number[] = [];
  const check: TableWriteCheck = async () => {
    fetchedCountsAtChecks.push(fetchedCount);
    throw writeNotAuthorized('Devices', 'forged');
  };
  const rules = { accessLevelOf: async () => AccessLevel.Reader, writeCheckFor: () => check };
  const [store, other] = [await SyncedStore.open({ rules }), await SyncedStore.open()];
  const device = (deviceId: unknown, ownerSignature: string) =>
    forgeChange({
      tableName: 'Devices',
      recordId: String(deviceId),
      value: { deviceId, ownerSignature },
    });
  // The list names three devices by small records. Every other call returns one device record that
  // nearly fills an answer, with 200 bytes left for its other members.
  await store.pullFrom(other, async (name, { recordId }) => {
    if (name === 'sync.list') {
      const changes = changesToBytes([newid(), newid(), newid()].map((id) => device(id, 'x')));
      return { changes, through: 1, isLast: true };
    }
    fetchedCount++;
    return { changes: changesToBytes([device(recordId, 'x'.repeat(MAX_ANSWER_BYTES - 200))]) };
  });
  // One fetch precedes each check. Had all the records been fetched before judging began, this
  // would read 3, 3, 3.
  assert.deepEqual(fetchedCountsAtChecks, [1, 2, 3]);
});

test('a long value that cannot count from a Reader is not even fetched', async () => {
  const rules = { accessLevelOf: async () => AccessLevel.Reader };
  const [store, other] = [await SyncedStore.open({ rules }), await SyncedStore.open()];
  await store.table(notesMetaData());
  const asked: string[] = [];
  await store.pullFrom(other, async (name) => {
    asked.push(name);
    // The value is left out and its size stated as exactly MAX_VALUE_BYTES, not one more, so it is
    // the role and not the size that must stop the fetch.
    const { value: _, ...change } = noteChange(one);
    const changes = changesToBytes([{ ...change, valueBytes: MAX_VALUE_BYTES }]);
    return { changes, through: 1, isLast: true };
  });
  assert.deepEqual(asked, ['sync.list']);
});

test('a signed row, which a Reader may send, has few values on every device', async () => {
  const rules = {
    // The write check accepts everything, so nothing but the number of values can tell the two
    // votes apart.
    accessLevelOf: async () => AccessLevel.Reader,
    writeCheckFor: () => async () => {},
  };
  const store = await SyncedStore.open({ rules });
  const votes = await store.table(votesDefinition());
  const vote = (count: number) => {
    const voteId = newid();
    const tags = Array(count).fill(0);
    return { voteId, voter: two, poll: 'lunch', weight: 1, tags, signature: 'x', signedAt: 1 };
  };
  const [small, large] = [vote(10), vote(140_000)].map((value) =>
    forgeChange({ tableName: votes.tableName, recordId: value.voteId, value }, 1),
  );
  // The large vote goes first, to show that its refusal does not stop the small one behind it.
  await store.receive([large, small]);
  assert.deepEqual(
    store.changes('active', votes.tableName).map(({ recordId }) => recordId),
    [small!.recordId],
  );
});

test("a Reader's page is judged a little at a time, each time in that Reader's turn", async () => {
  let checkCount = 0;
  const check: TableWriteCheck = async () => {
    checkCount++;
    throw writeNotAuthorized('Devices', 'forged');
  };
  const rules = { accessLevelOf: async () => AccessLevel.Reader, writeCheckFor: () => check };
  const [store, other] = [await SyncedStore.open({ rules }), await SyncedStore.open()];
  const devices = Array.from({ length: 50 }, newid).map((deviceId) =>
    forgeChange({
      tableName: 'Devices',
      recordId: deviceId,
      value: { deviceId, ownerSignature: 'x' },
    }),
  );
  const checksByTurn: number[] = [];
  const peer = other.asPeerOf(store, async (name) => ({
    changes: changesToBytes(name === 'sync.list' ? devices : []),
    through: 1,
    isLast: true,
  }));
  // Notes the running total whenever the pull asks for a turn, so neighbouring entries differ by
  // the checks made between two turns.
  const turn = async () => void checksByTurn.push(checkCount);
  await store.sync.pull({ ...peer, turn });
  assert.equal(checkCount, devices.length);
  // Adds the final total, as the checks after the last turn would otherwise go unmeasured.
  checksByTurn.push(checkCount);
  // At most 9 checks may fall between two entries, so 50 devices need at least six stretches. The
  // first is measured from 0.
  for (const [at, count] of checksByTurn.entries()) {
    assert.ok(count - (checksByTurn[at - 1] ?? 0) < 10);
  }
});

test('a page that names many large records is applied in parts, each in the turn of its sender', async () => {
  const [store, other] = [await SyncedStore.open(), await SyncedStore.open()];
  await store.table(notesMetaData());
  const ids = Array.from({ length: 6 }, newid);
  // Two such texts come to 0.8 of MAX_ANSWER_BYTES and three to 1.2, which is why the records are
  // expected to go two at a time.
  const text = 'x'.repeat(MAX_ANSWER_BYTES / 2.5);
  for (const id of ids) await store.receive([noteChange(id, `"text":"${text}"`)]);
  // An edit of the title alone is tiny, so the whole page is small; the weight lies in the stored
  // records that it names.
  const edits = ids.map((recordId) => {
    const content = { tableName: NOTES, recordId, path: '/title', value: 'b' };
    return forgeChange(content, Date.now() + 1000);
  });
  const peer = other.asPeerOf(store, async () => {
    return { changes: changesToBytes(edits), through: 1, isLast: true };
  });
  const countsAtTurns: number[] = [];
  const turn = async () => void countsAtTurns.push(await notesOf(store).count({ title: 'b' }));
  await store.sync.pull({ ...peer, turn });
  // A turn is taken between parts: after two edits and after four. The last two follow the second
  // turn, and no other turn comes after them.
  assert.deepEqual(countsAtTurns, [2, 4]);
  assert.equal(await notesOf(store).count({ title: 'b' }), 6);
});

test('of the answer that brought a piece of a long value, only the piece is kept', async () => {
  const answer = new Uint8Array(2 * MAX_ANSWER_BYTES);
  const letters = [...Buffer.from('ab')];
  // Every call refills the whole buffer and returns a view of its first half. A caller that kept
  // the view would see its first piece turn from a to b with the second call, and would hold on to
  // twice the memory.
  const call = async () => ({ bytes: answer.fill(letters.shift()!).subarray(0, MAX_ANSWER_BYTES) });
  const remote = new RemoteStore(
    { deviceId: one, userId: two, publicKey: '', call, turn: nextTurn, pause: nextTurn },
    TEST_GROUP_ID,
  );
  // The stated size is two full answers, so completing it takes exactly two calls, one for each
  // letter.
  const [change] = await remote.complete([{ ...noteChange(one), valueBytes: answer.length }]);
  assert.deepEqual([change?.value?.at(0), change?.value?.at(-1)], ['a', 'b']);
});

test('two long values that are asked for by turns are read once each', async (t) => {
  const store = await SyncedStore.open();
  const notes = await store.table(notesMetaData());
  // The title alone fills an answer, so the record around it is longer and needs a second piece,
  // starting at MAX_ANSWER_BYTES.
  const title = 'x'.repeat(MAX_ANSWER_BYTES);
  await notes.bulkSave([one, two].map((noteId) => ({ noteId, title })));
  const ids = store.changes('active', NOTES).map(({ changeId }) => changeId);
  const peer = store.asPeerOf(await SyncedStore.open());
  // The spy still runs the real query and just records the calls.
  const reads = t.mock.method(store.sync.store.db, 'allSync').mock;
  // Asks for the start of both values and then the rest of both. Keeping just the latest value
  // read would take four reads; two means that each was still at hand for its second piece.
  for (const from of [0, MAX_ANSWER_BYTES]) {
    for (const id of ids) await peer.call('sync.get', { store: store.sync.storeId, id, from });
  }
  assert.equal(reads.calls.filter(({ arguments: [sql] }) => sql.includes('AS BLOB')).length, 2);
});

test('a device that keeps changing its offer is asked for its new profile once at a time', async () => {
  const store = await SyncedStore.open();
  mock.method(store.sync, 'mayRead', async () => false);
  // Never settles, so the first request stays under way for the rest of the test.
  const asking = mock.method(store.sync, 'fetchRekeyedProfile', () => new Promise(() => {}));
  const link = new SyncLink(store.asPeerOf(store), {
    storeIds: () => [TEST_GROUP_ID],
    store: async () => store.sync,
    onStatusChanged() {},
    onUnheard() {},
    onRead() {},
    onDisposed() {},
  });
  // Each offer differs from the one before, so comparing with the last offer would not prevent a
  // second request; the one under way has to.
  for (const other of [one, two, one]) {
    await link.answer('sync.stores', { stores: [TEST_GROUP_ID, other] });
    await nextTurn();
  }
  assert.equal(asking.mock.callCount(), 1);
});

test('forgetting the checkpoints waits for a vacuum, as every write does', async () => {
  const { sync } = await SyncedStore.open();
  const order: string[] = [];
  mock.method(sync.store.checkpoints, 'clear', () => order.push('cleared'));
  const vacuum = sync.store.db.vacuum?.().then(() => order.push('vacuumed'));
  // Gives the vacuum a turn to begin before the reset is asked for.
  await nextTurn();
  await Promise.all([vacuum, sync.resetDeviceSyncInfo()]);
  // Both steps must appear, so a database without a vacuum method would fail here too.
  assert.deepEqual(order, ['vacuumed', 'cleared']);
});
