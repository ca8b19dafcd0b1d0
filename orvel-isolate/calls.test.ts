/*
 * Drives a package that runs in an isolated worker through the calls it can receive and make:
 * tools, tables, events, observables, variables, other packages and other devices. One isolate
 * over a singleton user context is opened at the top, and the `notes` package is loaded into it
 * once, so rows and values left by one test are there for the next and the order of tests matters.
 * Calls go in from outside through `run` and `call`, while `ctx` has a tool of the package use its
 * own context for the test. What `follow` subscribes to gathers in `heard`, which is polled with
 * `eventually` because delivery is asynchronous.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import '../sdk';
import { registerContractResolver } from '../sdk/contracts/provider/resolvers';
import { setRemoteContractTransportFactory } from '../sdk/contracts/router/remote-endpoint';
import type { ContractCall, ToolRunContext } from '../sdk/contracts/types';
import { Tools } from '../sdk/data/tools/tools';
import { isolatedContractToDefinition } from '../sdk/package-runtime';
import { MAX_ISOLATED_DEPTH } from '../sdk/package-runtime/gateways/copy-isolated-value';
import { httpContractId } from '../sdk/system/ids';
import { toolCatalogIds } from '../sdk/system/tool-catalog-ids';
import { newid } from '../sdk/util/ids';
import { fieldOf } from '../test/support/contracts';
import { eventually } from '../test/support/eventually';
import { contextTool, guestPackage, type Untyped } from '../test/support/guest-packages';
import { openIsolate } from '../test/support/isolate';
import { foundGroup, openPerson } from '../test/support/people';
import { testUserContext } from '../test/support/user-context';

const userContext = await testUserContext({ isSingleton: true });
const { userId, userDataContext: dataContext } = userContext;
// Gives this context a device id that a later test reads back, to compare it with the one `greet`
// was told.
userContext.deviceId(newid());
const isolate = await openIsolate(dataContext);
// Disposal waits for the end of the whole file, because the tests share this runtime and its
// workers.
after(() => isolate.runtime.dispose());

/**
 * Both cases of the optional `due` are relied on below: a row saved with a Date must come back
 * with a Date, and one saved without it must come back without the key. Later packages extend this
 * definition by spreading it, so a change here reaches them too.
 */
const notesTable = {
  name: 'notes',
  primaryKeyName: 'id',
  fields: [
    fieldOf('id', { type: 'id' }),
    fieldOf('text'),
    fieldOf('due', { type: 'Date', optional: true }),
  ],
};
/**
 * Spread first in each observable, so that an entry can override it, as `size` does to become
 * read-only.
 */
const described = { description: '', writable: true } as const;
/**
 * Several members exist to be refused: `drafts` is a table of the manifest but not of the
 * contract, `tidy` is a private tool, and `size` cannot be written. Renaming or exposing one of
 * them changes what the failure test below proves.
 */
const notes = guestPackage({
  tools: {
    ctx: contextTool,
    // Returns its input untouched, so a comparison shows what the trip into the worker and back
    // does to a value.
    echo: (input) => input,
    greet: ({ name }, { callerUserId, deviceId }) => ({ name, callerUserId, deviceId }),
    fail: () => Promise.reject(new RangeError('no such note')),
    // A tiny request with a huge answer, which meets the size limit on the way out, where a long
    // text given to `echo` meets it on the way in.
    repeat: ({ count }) => 'x'.repeat(count),
    // Its setting below clears the suggested access level, and a caller with another user id is
    // then refused because the tool requires Self.
    guarded: () => 'let in',
    tidy: () => 'tidied',
  },
  toolSettings: {
    greet: { inputFields: [fieldOf('name')] },
    guarded: { suggestedAccessLevel: undefined },
    tidy: { private: true },
  },
  main: (guest, { contractId, version }) => {
    guest.onWorkerStart(async (ctx) => {
      // Makes the first value late by 50 ms. The first test reads the title once, without polling,
      // as soon as `load` has resolved, so it passes only if loading waits for the promise of this
      // start handler.
      await new Promise((resolve) => setTimeout(resolve, 50));
      await ctx.publishOwnedObservable(contractId, version, 'title', 'first');
    });
    // The handler's key contains a JSON array as text. For a contract id `c` in version 1 the full
    // name is `contract:["c@1","observable:title"]`, and the spelling has to match exactly for a
    // write to arrive here.
    const writer = JSON.stringify([`${contractId}@${version}`, 'observable:title']);
    // The added exclamation mark shows who decided the value: a consumer that sets 'second' is
    // answered 'second!', and followers get 'second!' too, because the handler publishes before it
    // returns.
    guest.registerHandler(`contract:${writer}`, async (value, ctx) => {
      await ctx.publishOwnedObservable(contractId, version, 'title', `${value}!`);
      return `${value}!`;
    });
  },
  contract: {
    tables: [{ name: 'notes' }],
    events: [{ name: 'saved', description: '', payloadFields: [fieldOf('text')] }],
    observables: [
      { ...described, name: 'title', valueType: 'string' },
      { ...described, name: 'size', valueType: 'number', writable: false },
      {
        ...described,
        name: 'limit',
        valueType: 'number',
        persistentVar: { scope: 'user', name: 'limit', defaultValue: 10 },
      },
    ],
  },
  manifest: { tables: [notesTable, { ...notesTable, name: 'drafts' }] },
});
/**
 * The leading arguments of calls that name a contract. `as const` keeps it a pair, so spreading it
 * counts as exactly two arguments.
 */
const notesV1 = [notes.contractId, 1] as const;
const provider = await isolate.load(notes);

test('an observable has its first value as soon as the package is installed', async () => {
  assert.equal(await provider.call('observable title get'), 'first');
});

test('a tool gets its input whole, and is told who calls on which device', async () => {
  // Values that plain JSON would alter: a Date would become a string, and a byte array an object
  // with numbered keys. The strict comparison would notice either.
  const value = { at: new Date(5), bytes: new Uint8Array([1, 2]), list: [null, { deep: true }] };
  // A strict comparison tells a missing key from one that holds undefined, so `absent` has to be
  // gone from the answer.
  assert.deepEqual(await provider.run('echo', { ...value, absent: undefined }), value);
  // A tool called without input echoes null, not undefined.
  assert.equal(await provider.run('echo'), null);
  assert.deepEqual(await provider.run('greet', { name: 'Ada' }), {
    name: 'Ada',
    callerUserId: userId,
    deviceId: userContext.deviceId(),
  });
  // 8 * 1024 * 1024 is 8,388,608 bytes, half the number of characters at which the next test sees
  // a text refused.
  const file = new Uint8Array(8 * 1024 * 1024).fill(7);
  assert.deepEqual(await provider.run('echo', file), file);
});

test('a call that goes wrong fails alone', async () => {
  // Noted before the failures and compared after them: the same process id at the end means that
  // none of them cost the worker its process.
  const { processId } = isolate.healthOf(notes);
  // Differs from the user's own connection in nothing but a fresh caller id, so a refusal can only
  // be due to who calls.
  const stranger = isolate.connect(notes, { ...isolate.asUser, callerUserId: newid() });
  // Holds functions, so that each call starts in its turn; ready-made promises would run together,
  // and those that reject early would count as unhandled. The name 'constructor' is inherited by
  // ordinary objects, so a careless lookup by name would find something. 2 ** 24 is 16,777,216,
  // the very limit in the message, so a text of just that length is already refused.
  const failures: [() => Promise<unknown>, RegExp][] = [
    [() => provider.run('fail'), /RangeError: no such note$/],
    [() => provider.run('greet', {}), /Tool argument validation failed for greet: name: Required/],
    [() => provider.run('constructor'), /does not provide tool 'constructor'/],
    [() => provider.run('tidy'), /does not declare tool 'tidy'/],
    [() => stranger.run('guarded'), /Permission denied: Tool requires Self/],
    [() => provider.run('echo', new Map()), /Wire value rejects non-plain objects/],
    [() => provider.run('echo', 'x'.repeat(2 ** 24)), /exceeds max chars of 16777216/],
    [() => provider.run('repeat', { count: 2 ** 24 }), /exceeds max chars of 16777216/],
    [() => provider.call('table drafts list'), /does not provide table 'drafts'/],
    [() => provider.call('table notes signAndSave'), /has no method 'signAndSave'/],
    [() => provider.call('observable size set', 1), /Observable 'size' is read-only/],
    [() => provider.call('observable limit set', 'ten'), /Invalid value for observable 'limit'/],
    [() => provider.ctx('callOwnedTable', 'notes', 'constructor'), /Unsupported package table/],
    [() => provider.ctx('listOwnedTableRecords', 'Users'), /Undeclared isolated table Users/],
    [() => provider.ctx('getOwnedPersistentVar', 'world', 'a'), /Malformed package.pvar call/],
    [() => provider.ctx('emitContractEvent', ...notesV1, 'lost'), /does not provide event 'lost'/],
    [() => provider.ctx('emitContractEvent', ...notesV1, 'saved', {}), /Invalid payload.*Required/],
    [
      () => provider.ctx('publishOwnedObservable', newid(), 1, 'title'),
      /does not provide observable/,
    ],
  ];
  for (const [call, expected] of failures) await assert.rejects(call, expected);
  // The counterpart of the stranger's refusal: the same tool lets the user in, after all the
  // failures.
  assert.equal(await provider.run('guarded'), 'let in');
  // From inside its own package the private tool can be called, though the same name was refused
  // from outside.
  assert.equal(await provider.ctx('callConsumedTool', ...notesV1, 'tidy'), 'tidied');
  // The strict comparison allows no further key either, so the failed calls must not have left a
  // `lastWorkerError` behind.
  assert.deepEqual(isolate.healthOf(notes), { status: 'running', processId });
});

test('a tool runs on though a member has spoilt its catalog row', async () => {
  const spoilt = guestPackage();
  const caller = await isolate.load(spoilt);
  // Shows that the tool works before its row is touched, so a failure further down can be put down
  // to the row.
  await caller.run('echo');
  const [toolId] = toolCatalogIds({ ...spoilt, toolName: 'echo' });
  const row = await Tools(dataContext).get(toolId!);
  // Writes straight to the catalog, as any holder of the data context can. The next run has to
  // succeed in spite of the quarantine, and the row has to read 'resolved' again afterwards.
  await Tools(dataContext).save({ ...row!, catalogState: 'quarantined', catalogReason: 'spoilt' });
  await caller.run('echo');
  assert.equal((await Tools(dataContext).get(toolId!))?.catalogState, 'resolved');
});

test('the package and its consumers share the rows of a contract table', async () => {
  const consumer = isolate.connect(notes);
  // Awaited before the first save, because `heard` is expected to begin with the insert of `own`.
  await consumer.follow('table notes');
  const own = { id: newid(), text: 'own', due: new Date(1000) };
  const other = { id: newid(), text: 'other' };
  await provider.ctx('saveOwnedTableRecord', 'notes', own);
  await consumer.call('table notes save', other);
  // Written by the package and read by the consumer; the count below goes the other way, with the
  // package finding the consumer's row by a filter.
  assert.deepEqual(await consumer.call('table notes get', own.id), own);
  assert.equal(await provider.ctx('callOwnedTable', 'notes', 'count', [{ text: 'other' }]), 1);
  await provider.ctx('deleteOwnedTableRecord', 'notes', own.id);
  assert.equal(await provider.ctx('getOwnedTableRecord', 'notes', own.id), null);
  // Exactly one row may be left, so this test needs a `notes` table into which no earlier test has
  // saved.
  assert.deepEqual(await provider.ctx('listOwnedTableRecords', 'notes'), [other]);
  // The consumer hears its own save as well as the package's. The delete still carries the row as
  // it was, since its text is read here after the row has gone.
  await eventually(() =>
    assert.deepEqual(
      consumer.heard.map(({ op, dataObject }) => `${op} ${dataObject.text}`),
      ['insert own', 'insert other', 'delete own'],
    ),
  );
});

test('a package reads and saves deep documents, and one too deep keeps no row from it, nor is lost', async () => {
  // Wraps the leaf in lists and objects by turns: `nested(3)` goes from ['leaf'] to { value:
  // ['leaf'] } to [{ value: ['leaf'] }]. The loop avoids recursion, so a depth of 10,000 can be
  // built without filling the stack.
  const nested = (depth: number) => {
    let value: unknown = 'leaf';
    for (let level = 0; level < depth; level++) value = level % 2 ? { value } : [value];
    return value;
  };
  const outline = fieldOf('outline', { type: 'any', optional: true });
  const outlines = guestPackage({
    tools: {
      ctx: contextTool,
      // Saves the row just as the package was given it. For the row that is too deep this means a
      // save without `outline`, which must not wipe the stored one.
      saveAgain: async (id, ctx) =>
        ctx.saveOwnedTableRecord('notes', await ctx.getOwnedTableRecord('notes', id)),
    },
    contract: { tables: [{ name: 'notes' }] },
    manifest: { tables: [{ ...notesTable, fields: [...notesTable.fields, outline] }] },
  });
  const app = await isolate.load(outlines);
  await app.follow('table notes');
  // The host's own handle on the package's table, stored under the table name joined to the
  // package id. Saving here goes round the package's context and its depth limit.
  const table = dataContext.tableContainer.getTableByName(`notes_${outlines.packageId}`);
  // One depth well within the bound, one exactly at it, which must still arrive whole, and one
  // beyond it.
  const rows = [40, MAX_ISOLATED_DEPTH, 1000].map((depth) => ({
    id: newid(),
    text: `${depth}`,
    outline: nested(depth),
  }));
  for (const row of rows) await table.save(row);
  const [deep, deepest, tooDeep] = rows as [Untyped, Untyped, Untyped];
  // What the package should see: the row that is too deep stays in the list with its other fields
  // and merely lacks the `outline` key.
  const readable = [deep, deepest, { id: tooDeep.id, text: tooDeep.text }];
  // Keyed by text because the list promises no order. The followed changes below are compared in
  // the order in which the rows were saved.
  const byText = (list: Untyped) => Object.fromEntries(list.map((row: Untyped) => [row.text, row]));
  assert.deepEqual(byText(await app.ctx('listOwnedTableRecords', 'notes')), byText(readable));
  await eventually(() =>
    assert.deepEqual(
      app.heard.map(({ dataObject }) => dataObject),
      readable,
    ),
  );
  // Read back through the host's handle, since only there can the outline that the package never
  // saw be compared with the original.
  for (const { id, outline } of [deep, tooDeep]) {
    await app.run('saveAgain', id);
    assert.deepEqual((await table.get(id))?.outline, outline);
  }
  // At 10,000 levels even the host's own save is refused, with no particular message expected. The
  // same save from the package has to name the depth as its reason.
  await assert.rejects(table.save({ ...deep, outline: nested(10_000) }));
  await assert.rejects(
    app.ctx('saveOwnedTableRecord', 'notes', { ...deep, outline: nested(10_000) }),
    /max depth/,
  );
});

test('a text too long for a message keeps no row from a package, and is not lost when that saves', async () => {
  const photo = fieldOf('photo', { type: 'string', optional: true });
  const album = guestPackage({
    tools: { ctx: contextTool },
    contract: { tables: [{ name: 'notes' }] },
    manifest: { tables: [{ ...notesTable, fields: [...notesTable.fields, photo] }] },
  });
  const app = await isolate.load(album);
  await app.follow('table notes');
  const table = dataContext.tableContainer.getTableByName(`notes_${album.packageId}`);
  // 222,784 characters more than the 16,777,216 that fit in a message, so the field cannot reach
  // the package.
  const sea = { id: newid(), text: 'sea', photo: 'x'.repeat(17_000_000) };
  // Hands over a copy, so `sea` itself stays as written here whatever the save does to its
  // argument.
  await table.save({ ...sea });
  const readable = { id: sea.id, text: 'sea' };
  assert.deepEqual(await app.ctx('listOwnedTableRecords', 'notes'), [readable]);
  await eventually(() => assert.deepEqual(app.heard[0]?.dataObject, readable));
  // The package edits the text without sending `photo`, which it never received. The new text has
  // to be stored while the photo stays.
  await app.ctx('saveOwnedTableRecord', 'notes', { ...readable, text: 'The sea' });
  const stored = await table.get(sea.id);
  // Compares the length alone, which keeps 17 million characters out of a failure's report.
  assert.deepEqual([stored?.text, String(stored?.photo).length], ['The sea', 17_000_000]);
});

test('observables are read, written and followed, in the worker or in a variable', async () => {
  const consumer = isolate.connect(notes);
  // `title` lives in the worker and is written through its handler; `limit` is backed by a user
  // variable. Both subscriptions feed the same `heard` list.
  await consumer.follow('observable title');
  await consumer.follow('observable limit');
  // Nobody has set the variable yet, so this is its declared default.
  assert.equal(await consumer.call('observable limit get'), 10);
  assert.equal(await consumer.call('observable title set', 'second'), 'second!');
  assert.equal(await consumer.call('observable title get'), 'second!');
  // No handler stands in the way here, so the answer is the value as given, and the package then
  // reads the same 20 from its variable.
  assert.equal(await consumer.call('observable limit set', 20), 20);
  assert.equal(await provider.ctx('getOwnedPersistentVar', 'user', 'limit'), 20);
  // Null clears the variable, and followers hear the default of 10 again.
  await provider.ctx('setOwnedPersistentVar', 'user', 'limit', null);
  // The list starts with the first write: following alone delivers neither the current title nor
  // the current limit.
  await eventually(() => assert.deepEqual(consumer.heard, ['second!', 20, 10]));
});

test('a watcher gets table changes one at a time and in order, and hears of its variables', async () => {
  const watcher = await isolate.load(
    guestPackage({
      tools: { ctx: contextTool, seen: () => (globalThis as Untyped).seen },
      manifest: { tables: [notesTable] },
      main: (guest: Untyped) => {
        guest.seen = [];
        guest.onWorkerStart(async (ctx: Untyped) => {
          // The callback uses no argument; it reads the variable afresh when it is told of a
          // change.
          await ctx.watchOwnedPersistentVar('device', 'mood', async () => {
            guest.seen.push(await ctx.getOwnedPersistentVar('device', 'mood'));
          });
          const unwatch = await ctx.watchOwnedTable('notes', async ({ dataObject }: Untyped) => {
            // 'slow' takes 100 ms and the others hardly any, so if deliveries overlapped, 'bad'
            // would be seen before it.
            await new Promise((resolve) =>
              setTimeout(resolve, dataObject.text === 'slow' ? 100 : 0),
            );
            // Unwatches from within its own delivery and waits for that, which would hang if
            // unwatching waited for running handlers. 'last' is still noted afterwards, but
            // 'unheard', saved next, must not arrive.
            if (dataObject.text === 'last') await unwatch();
            guest.seen.push(dataObject.text);
            // Thrown after the text was noted, so 'bad' shows up in `seen`, the error shows up in
            // the output, and 'last' has to be delivered all the same.
            if (dataObject.text === 'bad') throw new Error('spoilt note');
          });
        });
      },
    }),
  );
  const save = (text: string) =>
    watcher.ctx('saveOwnedTableRecord', 'notes', { id: newid(), text });
  for (const text of ['slow', 'bad', 'last', 'unheard']) await save(text);
  await eventually(async () =>
    assert.deepEqual(await watcher.run('seen'), ['slow', 'bad', 'last']),
  );
  await watcher.ctx('setOwnedPersistentVar', 'device', 'mood', 'calm');
  // Skips the three texts. That exactly one entry remains also rules out a late 'unheard'.
  await eventually(async () => assert.deepEqual((await watcher.run('seen')).slice(3), ['calm']));
  assert.ok(isolate.output.some((line) => /Delivery to table:.*spoilt note/.test(line)));
});

test('a watcher that is behind hears of each change as it was', async () => {
  const app = guestPackage({
    tools: {
      ctx: contextTool,
      seen: () => (globalThis as Untyped).seen,
      goOn: () => (globalThis as Untyped).goOn(),
    },
    manifest: { tables: [notesTable] },
    main: (guest: Untyped) => {
      guest.seen = [];
      // Puts the promise's resolver on the global object, where the `goOn` tool finds it. Until
      // that tool runs, the first delivery waits and the later changes queue up behind it.
      const isReady = new Promise((resolve) => Object.assign(guest, { goOn: resolve }));
      guest.onWorkerStart((ctx: Untyped) =>
        ctx.watchOwnedTable('notes', async ({ op, dataObject }: Untyped) => {
          await isReady;
          guest.seen.push(`${op} ${dataObject.text}`);
        }),
      );
    },
  });
  const watcher = await isolate.load(app);
  // Nothing has been handled yet, so the six changes below all happen while the watcher is held
  // back.
  assert.deepEqual(await watcher.run('seen'), []);
  const table = dataContext.tableContainer.getTableByName(`notes_${app.packageId}`);
  const [first, second, brief] = [newid(), newid(), newid()];
  await table.save({ id: first, text: 'first' });
  await table.save({ id: second, text: 'second' });
  await table.save({ id: brief, text: 'brief' });
  // Changes a row whose insert is still waiting. The watcher must hear 'insert second' with the
  // old text first, so a change has to carry the row as it was then, not as it is when delivered.
  await table.save({ id: second, text: 'second, edited' });
  // Gone before its insert was handled; both changes must be heard, not cancelled against each
  // other.
  await table.delete(brief);
  await table.delete(first);
  await watcher.run('goOn');
  await eventually(async () =>
    assert.deepEqual(await watcher.run('seen'), [
      'insert first',
      'insert second',
      'insert brief',
      'update second, edited',
      'delete brief',
      'delete first',
    ]),
  );
});

test('a package calls the tools, tables and observables of another, and hears its events', async () => {
  const consumer = await isolate.load(
    guestPackage({
      tools: {
        ctx: contextTool,
        heard: () => (globalThis as Untyped).heard,
        // Subscribes when called, not at the start of the worker, so the test can emit one event
        // before anyone listens.
        listen: async ({ contractId }, ctx) => {
          const heard: unknown[] = [];
          Object.assign(globalThis, { heard });
          // Calls through the context of the delivery, because the one of `listen` is closed once
          // that tool has returned. What gets noted is the provider's echo, so each entry stands
          // for a full round trip.
          await ctx.subscribeConsumedEvent(contractId, 1, 'saved', async (payload, delivery) =>
            heard.push(await delivery.callConsumedTool(contractId, 1, 'echo', payload)),
          );
          await ctx.subscribeConsumedTableEvent(
            contractId,
            1,
            'notes',
            'dataChanged',
            (change: Untyped) => heard.push(change.op),
          );
        },
      },
      manifest: { consumes: [{ contractId: notes.contractId, version: 1 }] },
    }),
  );
  assert.deepEqual(consumer.result.consumes, [
    { contractId: notes.contractId, version: 1, satisfied: true },
  ]);
  // Emitted before the subscription and expected to stay unheard; only the second event may
  // appear.
  await provider.ctx('emitContractEvent', ...notesV1, 'saved', { text: 'not replayed' });
  await consumer.run('listen', { contractId: notes.contractId });
  await provider.ctx('emitContractEvent', ...notesV1, 'saved', { text: 'heard' });
  await eventually(async () => assert.deepEqual(await consumer.run('heard'), [{ text: 'heard' }]));

  const row = { id: newid(), text: 'from outside' };
  await consumer.ctx('saveConsumedTableRecord', ...notesV1, 'notes', row);
  assert.deepEqual(await consumer.ctx('getConsumedTableRecord', ...notesV1, 'notes', row.id), row);
  // Entry 0 is the echoed event, so the table change comes second.
  await eventually(async () => assert.equal((await consumer.run('heard'))[1], 'insert'));
  assert.equal(await consumer.ctx('setConsumedObservable', ...notesV1, 'title', 'third'), 'third!');
  assert.equal(await consumer.ctx('getConsumedObservable', ...notesV1, 'title'), 'third!');
  // Consuming the contract does not open its private tools. The exact message is compared, with
  // the 'Error: ' put before it.
  await assert.rejects(consumer.ctx('callConsumedTool', ...notesV1, 'tidy'), {
    message: `Error: Contract ${notes.contractId} does not declare tool 'tidy'`,
  });
});

test('a consumed call acts with the authority of its invocation, and only while that is open', async () => {
  const relayed = guestPackage({
    tools: {
      ctx: contextTool,
      preserving: contextTool,
      // Keeps a context beyond its call. `void` makes the tool return undefined, since the global
      // object that `assign` returns is no plain value to send back.
      keep: (_, ctx) => void Object.assign(globalThis, { kept: ctx }),
      // Picks the context by name, so one tool can try both the kept one and the one from the
      // start of the worker.
      borrow: ({ from, args }) => (globalThis as Untyped)[from].callConsumedTool(...args),
    },
    toolSettings: { preserving: { authorityPropagation: 'preserve' } },
    main: (guest) => guest.onWorkerStart((atStart) => Object.assign(guest, { atStart })),
    manifest: { consumes: [{ contractId: notes.contractId, version: 1 }] },
  });
  const relay = await isolate.load(relayed);
  const args = [...notesV1, 'guarded'];
  const stranger = isolate.connect(relayed, { ...isolate.asUser, callerUserId: newid() });
  // The same tool of the same package makes both calls; only the user behind them differs, and
  // that decides about `guarded`.
  const outcomes = await Promise.allSettled(
    [relay, stranger].map((caller) => caller.ctx('callConsumedTool', ...args)),
  );
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ['fulfilled', 'rejected'],
  );

  // The user's level is 100 but the delegate's only 40, and the lower one has to hold when
  // `preserving` passes the authority on. Strict scope additionally bars calls to another device.
  const authority = { userAccessLevel: 100, delegateAccessLevel: 40, strictActionScope: true };
  const delegate = isolate.connect(relayed, { ...isolate.asUser, authority });
  await assert.rejects(
    delegate.run('preserving', { use: 'callConsumedTool', args }),
    /above the delegated ceiling Writer/,
  );
  await assert.rejects(
    delegate.ctx('callRemoteTool', ...notesV1, newid(), 'echo'),
    /Strict delegated calls cannot target another device/,
  );
  await relay.run('keep');
  // `borrow` is itself a running call, yet both contexts are refused: what counts is the
  // invocation a context belongs to, not whether some call is open.
  for (const from of ['kept', 'atStart']) {
    await assert.rejects(relay.run('borrow', { from, args }), /a call that is still running/);
  }
  // The manifest lists only the notes contract, so a system contract is refused as well.
  await assert.rejects(relay.ctx('callConsumedTool', httpContractId, 1, 'request'), /not consume/);
});

test('a package writes the signed rows of its user for nobody else who runs its tools', async (t) => {
  const ann = await openPerson();
  const annsIsolate = await openIsolate(await foundGroup(ann));
  t.after(() => annsIsolate.runtime.dispose());
  // Rows are signed by `voter`. The votes below always name Ann there, whoever makes the call.
  const votesTable = {
    name: 'votes',
    primaryKeyName: 'id',
    signedBy: 'voter',
    signedKey: [],
    fields: [fieldOf('id', { type: 'id' }), fieldOf('voter', { type: 'id' }), fieldOf('choice')],
  };
  const polls = guestPackage({
    tools: {
      ctx: contextTool,
      // Starts the save 50 ms later through the context from the start of the worker. Nobody
      // awaits it then, so the refusal is kept on the global object for the `refusal` tool to
      // report.
      voteLater: (vote) => {
        const { atStart } = globalThis as Untyped;
        const save = () => atStart.callOwnedTable('votes', 'save', [vote]);
        const note = (error: unknown) => Object.assign(globalThis, { refusal: String(error) });
        setTimeout(() => save().catch(note), 50);
      },
      refusal: () => (globalThis as Untyped).refusal,
    },
    contract: { tables: [{ name: 'votes' }] },
    main: (guest) => guest.onWorkerStart((atStart) => Object.assign(guest, { atStart })),
    manifest: { tables: [votesTable] },
  });
  const user = await annsIsolate.load(polls);
  const stranger = annsIsolate.connect(polls, { ...annsIsolate.asUser, callerUserId: newid() });
  const voteOf = (choice: string) => ({ voter: ann.userId, choice });
  // Three ways to the same table: two operations on it as the owner, and one through the package's
  // own contract.
  const roads = [
    ['callOwnedTable', 'votes', 'save'],
    ['callOwnedTable', 'votes', 'insert'],
    ['callConsumedTable', polls.contractId, 1, 'votes', 'save'],
  ] as const;
  for (const [use, ...address] of roads) {
    await user.ctx(use, ...address, [voteOf('Yes')]);
    await assert.rejects(stranger.ctx(use, ...address, [voteOf('No')]), /Permission denied/);
  }
  await stranger.run('voteLater', voteOf('No')); // after the call has ended, and past its context
  await eventually(async () => assert.match(await user.run('refusal'), /Permission denied/));
  // Reading stays open to the stranger. Ann's three accepted saves carry no id and must still
  // amount to one row.
  const votes = await stranger.ctx('listOwnedTableRecords', 'votes');
  assert.deepEqual(
    votes.map(({ choice }: Untyped) => choice),
    ['Yes'],
  );
});

test('the manifest decides which provider a package may call', async () => {
  const first = guestPackage({ tools: { who: () => 'first' } });
  // Reused by the second package, which gives one contract two providers.
  const contract = { contractId: first.contractId };
  const second = guestPackage({ tools: { who: () => 'second' }, contract });
  await isolate.load(first);
  await isolate.load(second);
  const consumerOf = (providerPackageIds?: string[]) =>
    isolate.load(
      guestPackage({
        tools: { ctx: contextTool },
        manifest: { consumes: [{ ...contract, version: 1, providerPackageIds }] },
      }),
    );
  const [free, bound] = await Promise.all([consumerOf(), consumerOf([second.packageId])]);
  const ask = (consumer: typeof free, providerPackageId = '') =>
    consumer.ctx('callConsumedTool', first.contractId, 1, 'who', {}, { providerPackageId });
  // Without a choice the package loaded first answers; a consumer may name another, and one bound
  // by its manifest gets its provider without naming it.
  assert.deepEqual(
    [await ask(free), await ask(free, second.packageId), await ask(bound)],
    ['first', 'second', 'second'],
  );
  await assert.rejects(ask(bound, first.packageId), /does not consume .* from/);
});

test('a system contract and another device are told which package calls', async () => {
  registerContractResolver(httpContractId, 1, () => ({
    contractId: httpContractId,
    version: 1,
    forwardCallContext: true,
    tools: {
      describePolicy: {
        tool: { name: 'describePolicy', accessLevel: 20 },
        // Ignores its argument and answers from the run context, so the `packageId` passed in
        // below cannot be what comes back.
        toolFn: (_: unknown, run: ToolRunContext) => [run.callerPackageId, run.actorUserId],
      },
    },
  }));
  const remoteCalls: unknown[] = [];
  // Stands in for the connection to another device: calls are recorded instead of sent, and `on`
  // returns an unsubscriber that does nothing.
  setRemoteContractTransportFactory(({ deviceId }) => ({
    emit: async (_, call: ContractCall) => remoteCalls.push([deviceId, call.name, call.args]),
    on: () => () => {},
  }));
  const calling = guestPackage({
    tools: { ctx: contextTool },
    manifest: { consumes: [{ contractId: httpContractId, version: 1 }] },
  });
  const caller = await isolate.load(calling);
  const { packageId } = calling;
  const seen = await caller.ctx('callConsumedTool', httpContractId, 1, 'describePolicy', {
    packageId,
  });
  assert.deepEqual(seen, [packageId, userId]);

  const deviceId = newid();
  assert.equal(await caller.ctx('connectToDevice', deviceId), true);
  assert.deepEqual(isolate.connectedDeviceIds, [deviceId]);
  await caller.ctx('callRemoteTool', calling.contractId, 1, deviceId, 'ctx', { a: 1 });
  // The other device would take it for a call by the user of this one.
  const stranger = isolate.connect(calling, { ...isolate.asUser, callerUserId: newid() });
  await assert.rejects(
    stranger.ctx('callRemoteTool', calling.contractId, 1, deviceId, 'ctx', { a: 2 }),
    /Permission denied: .* cannot relay through this device/,
  );
  // One entry only: the stranger's call with { a: 2 } was refused before anything went out.
  assert.deepEqual(remoteCalls, [[deviceId, 'ctx', [{ a: 1 }]]]);
  // Refused although the manifest consumes this contract and the local call to it succeeded above.
  await assert.rejects(
    caller.ctx('callRemoteTool', httpContractId, 1, deviceId, 'describePolicy'),
    /packages cannot call system contract/,
  );
});

test('subscribers of a table keep hearing it when a replacement adds a column', async () => {
  const tools = { ctx: contextTool };
  const contract = { tables: [{ name: 'notes' }] };
  const narrow = guestPackage({ tools, contract, manifest: { tables: [notesTable] } });
  const caller = await isolate.load(narrow);
  await caller.follow('table notes');
  const fields = [...notesTable.fields, fieldOf('color', { optional: true })];
  const tables = [{ ...notesTable, fields, versionNumber: 2 }];
  // `after: narrow` makes this a replacement of the same package. The subscription is not renewed,
  // yet it has to deliver a column unknown when it was made.
  await isolate.load(guestPackage({ after: narrow, tools, manifest: { tables } }));
  await caller.ctx('saveOwnedTableRecord', 'notes', { id: newid(), text: '', color: 'red' });
  await eventually(() =>
    assert.deepEqual(
      caller.heard.map(({ dataObject }) => dataObject.color),
      ['red'],
    ),
  );
});

test('callers and subscribers of an old version carry on when a new one also implements it', async () => {
  const events = [{ name: 'rang', description: '', payloadFields: [] }];
  const old = guestPackage({ tools: { ctx: contextTool, who: () => 1 }, contract: { events } });
  const oldCaller = await isolate.load(old);
  await oldCaller.follow('event rang');
  // Taken from the old manifest itself, so what the new version promises for version 1 is exactly
  // what version 1 declared.
  const definition = isolatedContractToDefinition(old.artifact.manifest.provides[0]!);
  const { contractId } = old;
  const newCaller = await isolate.load(
    guestPackage({
      after: old,
      tools: { ctx: contextTool, who: () => 2, added: () => 'new' },
      contract: { version: 2, alsoImplements: [{ contractId, version: 1, definition }] },
    }),
  );
  assert.deepEqual(
    newCaller.result.provided.map(({ version }) => version),
    [2, 1],
  );
  // The old caller reaches the new code, but still through the old contract, which has no `added`.
  assert.equal(await oldCaller.run('who'), 2);
  await assert.rejects(oldCaller.run('added'), /does not declare tool 'added'/);
  // Emitted for version 2 only, and heard by a subscriber of version 1.
  await newCaller.ctx('emitContractEvent', contractId, 2, 'rang', 'twice');
  await eventually(() => assert.deepEqual(oldCaller.heard, ['twice']));
});

test('subscribers of a version that a release has replaced hear the next one', async () => {
  const persistentVar = { scope: 'user', name: 'volume', defaultValue: 1 } as const;
  const old = guestPackage({
    tools: { ctx: contextTool },
    contract: {
      events: [{ name: 'rang', description: '', payloadFields: [] }],
      observables: [{ ...described, name: 'volume', valueType: 'number', persistentVar }],
    },
  });
  const subscriber = await isolate.load(old);
  for (const member of ['event rang', 'observable volume']) await subscriber.follow(member);
  const tools = { ctx: contextTool };
  // Unlike the previous test, this release is not said to implement version 1 as well; its
  // followers have to be carried over nonetheless.
  const next = await isolate.load(guestPackage({ after: old, tools, contract: { version: 2 } }));
  await next.ctx('emitContractEvent', old.contractId, 2, 'rang', 'once');
  // Sets the variable behind the observable, so the subscriber of the old version hears 7 without
  // any publishing by the package.
  await next.ctx('setOwnedPersistentVar', 'user', 'volume', 7);
  await eventually(() => assert.deepEqual(subscriber.heard, ['once', 7]));
});
