/*
 * Calls the data explorer's handlers through a fake desktop, as the application's window would,
 * against a real store in a scratch home. The setup runs once and all tests share its user and
 * store. They must run in the order written, since later ones count the notes and use the oddly
 * named table that earlier ones leave, and the last deletes the notes table.
 */
import '../../sdk/index';
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { after, mock, test } from 'node:test';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { getUserContext } from '../../sdk/context/current';
import { databaseOfStore } from '../../sdk/data/store-database';
import { deferred } from '../../sdk/util/deferred';
import { newid } from '../../sdk/util/ids';
import type { DataExplorerApi } from '../../shared/data-explorer';
import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import { TEST_DB_SECRET } from '../../test/support/database';
import { eventually } from '../../test/support/eventually';
import { FakeWindow, installFakeDesktop } from '../../test/support/fake-desktop';
import { freePort } from '../../test/support/free-port';
import { NOTES } from '../../test/support/notes-table';
import { peerCommands } from '../../test/support/peer-commands';
import { newUser, peerEnvironment } from '../../test/support/peers';
import { enterScratchHome } from '../../test/support/scratch';
import { readApart } from '../database/apart-statement';
import { storeFilePath } from '../database/paths';
import { trustedWindows } from '../window/registry';
import { initializeDataExplorerHandlers } from './handlers';

enterScratchHome();
// Changes the environment in place, before the peer starts and the user context is read.
Object.assign(process.env, peerEnvironment(await freePort()));
for (const level of ['log', 'error'] as const) mock.method(console, level, () => {});
const desktop = installFakeDesktop();
const window = new FakeWindow();
// Only a registered window is answered; the first test sends an unregistered one to see it
// refused.
trustedWindows.add(window.id);
initializeDataExplorerHandlers();
await peerCommands.start(newUser());
const userContext = await getUserContext();
after(() => getDeviceRuntime(userContext).dispose());

// A loaded machine may need longer for the queries below than a user's may take.
const PATIENCE_MS = 600_000;
const database = databaseOfStore(userContext.userDataContext);
/**
 * Taken before the mocks replace them, since a mock that looked its method up on the database
 * would call itself.
 */
const [readWhile, execBounded] = [database.readWhile!, database.execBounded!];
mock.method(Object(database), 'readWhile', (...[sql, take]: Parameters<typeof readWhile>) =>
  readWhile.call(database, sql, take, PATIENCE_MS),
);
// The default applies only where the caller names no time of its own, whereas the mock above
// passes its patience in every case.
mock.method(Object(database), 'execBounded', (sql: string, timeoutMs = PATIENCE_MS) =>
  execBounded.call(database, sql, timeoutMs),
);

async function ask<Name extends keyof DataExplorerApi>(
  name: Name,
  ...args: Parameters<DataExplorerApi[Name]>
) {
  // Since this function is async, a handler that throws at once still gives its caller a rejected
  // promise.
  const answer = desktop.handlersByChannel.get(BRIDGE_CHANNELS[name])!(window, ...args);
  return (await answer) as Awaited<ReturnType<DataExplorerApi[Name]>>;
}
const rowsOf = async (sql: string) => (await ask('executeQuery', sql, false)).rows;
/**
 * The recursion has no end condition, so a query that needs all the numbers runs until a limit on
 * size or time stops it.
 */
const NUMBERS = 'WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers)';

test("only the application's own page is answered, and about the active store", async () => {
  for (const answer of desktop.handlersByChannel.values()) {
    // Expects a throw and not a rejection: the refusal comes before the handler returns any
    // promise.
    assert.throws(() => answer(new FakeWindow()), /^Error: forbidden$/);
  }
  assert.equal((await ask('getCurrentContext')).contextName, 'Personal Data');
  const contextId = await peerCommands.createGroup('Team');
  userContext.getDataContext(contextId).setAsDefault();
  const context = await ask('getCurrentContext');
  assert.deepEqual(context, { contextId, contextName: 'Team', isPersonal: false });
  assert.deepEqual(await rowsOf('SELECT count(*) > 0 FROM GroupMembers'), [[1]]);
  // The later tests ask about the personal store, so it has to be the default again.
  userContext.userDataContext.setAsDefault();
});

test('a query reads, writes only when allowed, and leaves the store as sound as it was', async () => {
  // The doubled quote stands for one, so the table is called `odd " name` and tests that names are
  // escaped wherever they enter a statement.
  const create = 'CREATE TABLE "odd "" name" (text)';
  for (const [sql, isWriteEnabled, refusal] of [
    [create, false, /: Query execution failed: Write operations require enabling writes\./],
    ['SELECT * FROM nowhere', false, /Query execution failed: no such table/],
    ['SELECT 1; DROP TABLE Users', true, /more than one statement/],
    ["SELECT json('{')", false, /malformed JSON/],
    ["PRAGMA rekey = ''", true, /is not allowed/],
    ['BEGIN', true, /cannot leave a transaction open/],
    [`${NUMBERS} SELECT zeroblob(1000000) FROM numbers`, false, /too large .* Add a LIMIT/],
  ] as const) {
    await assert.rejects(ask('executeQuery', sql, isWriteEnabled), refusal);
  }
  // Succeeds only if the refused attempt above has created nothing, as the statement has no IF NOT
  // EXISTS.
  await ask('executeQuery', create, true);
  assert.deepEqual(
    await ask('executeQuery', `INSERT INTO "odd "" name" VALUES ('a'), ('b')`, true),
    {
      ...{ columns: [], rows: [], rowCount: 0 },
      ...{ isWriteOperation: true, changesCount: 2 },
    },
  );
  // Rows are lists and not objects, so two columns of the same name both keep their values. A read
  // gives no write fields even with writes enabled.
  assert.deepEqual(
    await ask('executeQuery', 'SELECT text, 1 AS n, 2 AS n FROM "odd "" name"', true),
    {
      columns: ['text', 'n', 'n'],
      rows: [
        ['a', 1, 2],
        ['b', 1, 2],
      ],
      rowCount: 2,
    },
  );
  // A million zero bytes make two million hex digits: one large row passes, where the endless rows
  // above were refused.
  assert.deepEqual(await rowsOf('SELECT hex(zeroblob(1000000))'), [['0'.repeat(2_000_000)]]);
  const nothing = await ask('executeQuery', 'SELECT * FROM Users WHERE 0', false);
  assert.deepEqual(nothing, { columns: [], rows: [], rowCount: 0 });
});

test('a query that never ends is stopped, and the store is written meanwhile', async () => {
  const sql = `${NUMBERS} SELECT max(n) FROM numbers`;
  const read = { path: storeFilePath(userContext.userId), key: TEST_DB_SECRET, sql };
  // The rejection is awaited only after the notes are saved, but its handler is attached here, so
  // that it cannot go unhandled meanwhile.
  const stopped = assert.rejects(
    readApart({ ...read, timeoutMs: 1500 }, () => true),
    /timed out/,
  );
  await peerCommands.saveMany(3);
  await stopped;
});

test('a write that never ends is undone, while reads go on and other writes wait', async (t) => {
  await ask('executeQuery', 'CREATE TABLE counted (n)', true);
  // Its time is up when the test says so.
  const { setTimeout } = globalThis;
  const timeout = deferred<() => void>();
  // Hands the test the callback of the one timer set for 600,000 ms, the 600 seconds of the
  // expected message. Every timer still runs through the real function, taken above before the
  // mock.
  t.mock.method(globalThis, 'setTimeout', ((end: () => void, delayMs?: number) => {
    if (delayMs === PATIENCE_MS) timeout.resolve(end);
    return setTimeout(end, delayMs);
  }) as typeof setTimeout);
  const logSize = () => statSync(`${storeFilePath(userContext.userId)}-wal`).size;
  const sizeBefore = logSize();
  const endless = `${NUMBERS} INSERT INTO counted SELECT n FROM numbers`;
  const stopped = assert.rejects(ask('executeQuery', endless, true), /timed out after 600 seconds/);
  const timeOut = await timeout.promise;
  // SQLite moves pages of a large open transaction to the write-ahead log before it commits, so a
  // growing log shows that there is something to undo.
  await eventually(() => assert.ok(logSize() > sizeBefore, 'it has written'));
  const noteId = newid();
  // Not awaited here: the save waits for the endless write, which ends only when `timeOut` is
  // called below.
  const saved = peerCommands.save({ noteId, title: 'meanwhile' });
  // Finds the three notes of the previous test, without the one that is still waiting.
  assert.equal(await peerCommands.count(), 3);
  timeOut();
  await Promise.all([stopped, saved]);
  assert.deepEqual(await rowsOf('SELECT count(*) FROM counted'), [[0]]);
  assert.equal((await peerCommands.get(noteId))?.title, 'meanwhile');
  // Brings the count back to 3, on which the next test builds.
  await peerCommands.delete(noteId);
});

test('tables are listed with their sizes, which are estimated where they cannot be measured', async (t) => {
  // With the 3 notes from before this makes 300.
  await peerCommands.saveMany(297);
  const tables = await ask('getAllTables');
  const [notes, odd] = [NOTES, 'odd " name'].map((name) =>
    tables.find((one) => one.tableName === name),
  );
  assert.deepEqual([notes?.isRegistered, notes?.rowCount], [true, 300]);
  assert.ok(notes!.bytes > 300 * 160);
  const pageBytes = (await rowsOf('PRAGMA page_size'))[0]?.[0];
  // Two short rows fit on one page, so the table's size is exactly the page size.
  assert.deepEqual([odd?.isRegistered, odd?.rowCount, odd?.bytes], [false, 2, Number(pageBytes)]);
  assert.match(odd!.sql!, /^CREATE TABLE/);

  const readPatiently = database.readWhile!;
  // Fails the measuring of sizes and every read that names the odd table, and passes other reads
  // to the patient mock.
  t.mock.method(Object(database), 'readWhile', (...args: Parameters<typeof readWhile>) =>
    /dbstat|"odd/.test(args[0]) ? Promise.reject(new Error('Unreadable')) : readPatiently(...args),
  );
  const estimated = await ask('getAllTables');
  const sumOf = (key: 'rowCount' | 'bytes') => estimated.reduce((sum, one) => sum + one[key], 0);
  const { bytes, rowCount } = estimated.find((one) => one.tableName === NOTES)!;
  assert.equal(rowCount, 300);
  // An estimate shares out the bytes by rows: were there 400 rows in all, the 300 notes would get
  // 75% of the bytes, give or take 0.1 points.
  assert.ok(Math.abs(bytes / sumOf('bytes') - 300 / sumOf('rowCount')) < 0.001);
});

test('compacting drops history but no active change or delete; a table is reset and deleted', async () => {
  const [keptId, goneId] = [newid(), newid()];
  // Three saves leave each note with superseded changes, and the delete below then becomes the
  // active change of one.
  for (const title of ['first', 'second', 'third']) {
    for (const noteId of [keptId, goneId]) await peerCommands.save({ noteId, title });
  }
  await peerCommands.delete(goneId);
  const changes = (condition: string) =>
    rowsOf(
      `SELECT changeId, op FROM ChangeTrackingV2 WHERE tableName = '${NOTES}' AND ${condition}`,
    );
  const active = await changes('supersededAt IS NULL');
  await ask('compactDatabase');
  assert.notDeepEqual(await changes('supersededAt IS NOT NULL'), []);
  // Without a cutoff, fresh history survived. One second ahead takes in even what was superseded
  // just now.
  await ask('compactDatabase', Date.now() + 1000);
  assert.deepEqual(await changes('supersededAt IS NOT NULL'), []);
  assert.deepEqual(await changes('supersededAt IS NULL'), active);
  assert.ok(active.some(([, op]) => op === 'delete'));

  // Removes every change of the kept note, so that the single one found after the reset must have
  // been made by it.
  await ask('executeQuery', `DELETE FROM ChangeTrackingV2 WHERE recordId = '${keptId}'`, true);
  await ask('resetChangeTracking');
  assert.equal((await changes(`recordId = '${keptId}'`)).length, 1);

  await assert.rejects(ask('deleteTable', 'Users'), /Failed to delete table: Users is a built-in/);
  await ask('deleteTable', NOTES);
  const [deleted] = await ask('getDeletedTables');
  assert.match(`${deleted?.tableName} ${deleted?.deletedAt}`, new RegExp(`^${NOTES} \\d{4}-.*Z$`));
  // The condition '1' holds for every row: no change of the deleted table is left, active or
  // superseded.
  assert.deepEqual(await changes('1'), []);
});
