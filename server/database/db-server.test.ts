/*
 * Runs DBServer against real encrypted files and checks both what it returns and what it leaves on
 * the disk. Many tests close a store and then call an async method on the same object, which opens
 * the file again, so what they read has been through the disk. The synchronous methods need a
 * store that is open already. Where one process is not enough, a holder program writes to the same
 * file and is ended by a signal. Several checks depend on which of the two connections answers: a
 * SELECT outside a transaction goes to the writer, other reads to the reader.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { newDbSecret } from '../../sdk/identity/credential-record';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import {
  ensureScratchHome,
  TEST_DB_SECRET,
  type TestStore,
  testDatabase,
} from '../../test/support/database';
import { notesMetaData } from '../../test/support/notes-table';
import { startProgram } from '../../test/support/program';
import type { commands } from '../../test/support/programs/store-holder';
import { DBServer } from './db-server';
import { openForReading, unlockingPragmas } from './encrypted-file';
import { storeFilePath } from './paths';

ensureScratchHome();

/**
 * The store is returned open and with one row, which the counts in the tests include.
 */
async function storeWithNote(store?: TestStore): Promise<DBServer> {
  const db = testDatabase(store);
  await db.exec('CREATE TABLE Notes (title TEXT)');
  await db.exec('INSERT INTO Notes VALUES (?)', ['confidential']);
  return db;
}

const titles = async (db: DBServer) =>
  (await db.all('SELECT * FROM Notes')).map((row) => row.title);

test('the file is unreadable without its key, and a wrong key leaves it as it was', async () => {
  for (const dbSecret of [newDbSecret(), "it's typed'; --"]) {
    const db = await storeWithNote({ dbSecret });
    // Closing folds the log into the file, so the bytes read below include the note.
    db.close();
    const path = storeFilePath(db.userId);
    const bytes = readFileSync(path);
    assert.doesNotMatch(bytes.toString('latin1'), /confidential|Notes|SQLite format/);
    await assert.rejects(testDatabase({ userId: db.userId }).openDb(), { code: 'SQLITE_NOTADB' });
    assert.deepEqual(readFileSync(path), bytes);
    assert.deepEqual(await titles(db), ['confidential']);
  }
  // The key is checked before the driver is given the path, so this creates no file.
  await assert.rejects(testDatabase({ dbSecret: '' }).openDb(), /key is empty/);
});

test('a file that is no database is refused and kept', async () => {
  const db = testDatabase();
  const text = 'a letter '.repeat(1000);
  writeFileSync(storeFilePath(db.userId), text);
  await assert.rejects(db.exec('CREATE TABLE Notes (title)'), /file is not a database/);
  assert.equal(readFileSync(storeFilePath(db.userId), 'utf8'), text);
});

test('callers share one open, and a failed open is tried again', async (t) => {
  const getKey = t.mock.fn(async () => TEST_DB_SECRET);
  // Only the first request for the key fails. That open clears itself away, so the next call
  // starts a new one.
  getKey.mock.mockImplementationOnce(() => Promise.reject(new Error('keychain locked')));
  const db = new DBServer(getKey, newid());
  await assert.rejects(db.get('SELECT 1'), /keychain locked/);
  assert.throws(() => db.execSync('SELECT 1'), /Call openDb\(\) first or use async exec\(\)/);
  await Promise.all([db.get('SELECT 1'), db.all('SELECT 2')]);
  // One call for the failed open and one for the two reads together. `execSync` asks for no key,
  // as it cannot wait for one.
  assert.equal(getKey.mock.callCount(), 2);
});

test('a deleted store stays deleted, also when it was just opening', async () => {
  const db = await storeWithNote();
  db.close();
  // Not awaited: the read has got as far as asking for the key when the store is deleted. The open
  // must then notice that it is no longer current, or it would create the file anew.
  const reading = titles(db);
  db.delete();
  await assert.rejects(reading, /Database not open/);
  assert.equal(existsSync(storeFilePath(db.userId)), false);
});

test('a transaction is all or nothing, and reads see only what is committed', async () => {
  const db = await storeWithNote();
  const add = (title: string) =>
    db.execSync('INSERT INTO Notes VALUES ($title)', { $title: title });
  // The array is evaluated from left to right, so the row has been inserted by the time the
  // failure rolls it back.
  assert.throws(() => db.runInTransaction(() => [add('lost'), assert.fail('stop')]), /stop/);
  const seen = db.runInTransaction(() => {
    assert.deepEqual(add('kept'), { changes: 1 });
    // Inside a transaction a SELECT goes to the reader, which does not see the row just added: it
    // counts 1, not 2.
    return db.allSync('SELECT * FROM Notes').length;
  });
  assert.equal(seen, 1);
  assert.deepEqual(await titles(db), ['confidential', 'kept']);
});

test('a transaction that is flushed later leaves the next ones flushed at once', async () => {
  const db = await storeWithNote();
  const add = () => db.execSync("INSERT INTO Notes VALUES ('late')");
  const level = () => db.getSync('SELECT synchronous FROM pragma_synchronous')?.synchronous;
  const atOnce = level();
  await db.exec("INSERT INTO Notes VALUES ('late')", [], { isFlushedLater: true });
  assert.equal(level(), atOnce);
  // The level must also be put back when the transaction rolls back.
  assert.throws(() => db.runInTransaction(() => assert.fail('stop'), { isFlushedLater: true }));
  assert.equal(level(), atOnce);
  const log = `${storeFilePath(db.userId)}-wal`;
  renameSync(log, `${log}-away`);
  // Without the log `flush` cannot open it. Had the first failure cleared the debt, the second
  // call would return quietly instead of throwing.
  for (const _ of ['fails', 'is still owed']) assert.throws(() => db.flush(), { code: 'ENOENT' });
  renameSync(`${log}-away`, log);
  db.flush();
  db.runInTransaction(add, { isFlushedLater: true });
  db.close();
  // Closing has dropped the debt, so this returns at once. Otherwise it would throw, as no
  // connection is open.
  db.flush();
  assert.deepEqual(await titles(db), ['confidential', 'late', 'late']);
});

test('kept statements follow a change of the table', async () => {
  const db = await storeWithNote();
  const read = async () => [
    await db.all('SELECT * FROM Notes'),
    (await db.all('PRAGMA table_info(Notes)')).length,
  ];
  await read();
  await db.exec('ALTER TABLE Notes ADD COLUMN isDone');
  await db.exec('UPDATE Notes SET isDone = ?', [true]);
  assert.deepEqual(await read(), [[{ title: 'confidential', isDone: 1 }], 2]);
});

test('SQLite judges what is read-only, whatever the first word', async () => {
  const db = await storeWithNote();
  for (const [sql, isReadOnly] of [
    ['WITH n AS (SELECT 1) SELECT * FROM n', true],
    ['PRAGMA table_info(key)', true],
    ["SELECT 'pragma key'", true],
    ['WITH n AS (SELECT 1) DELETE FROM Notes RETURNING title', false],
    ['PRAGMA journal_mode = delete', false],
    ['BEGIN', false],
  ] as const) {
    assert.equal(await db.isReadOnlyQuery(sql), isReadOnly, sql);
  }
  await assert.rejects(db.isReadOnlyQuery('SELECT 1; DELETE FROM Notes'), /more than one/);
});

test('a pragma that sets something is refused without taking effect', async () => {
  const db = await storeWithNote();
  for (const sql of [
    'PRAGMA short_column_names = 0',
    'EXPLAIN QUERY PLAN PRAGMA main.case_sensitive_like(1)',
    'PRAGMA locking_mode = EXCLUSIVE',
  ]) {
    assert.equal(await db.isReadOnlyQuery(sql), false, sql);
  }
  assert.equal(await db.isReadOnlyQuery('PRAGMA locking_mode;'), true);
  // With short column names off the column would be called `Notes.title`, and with a
  // case-sensitive LIKE the pattern would not find the lower-case title.
  assert.deepEqual(await db.all("SELECT Notes.title FROM Notes WHERE title LIKE 'CONF%'"), [
    { title: 'confidential' },
  ]);
});

test("a long query over a package's table goes on in a process of its own, with the same answer", async (t) => {
  const notes = new SQLDataSource(testDatabase(), notesMetaData());
  const createdAt = new Date();
  for (const stars of [1, 2, 3]) {
    await notes.save({ noteId: newid(), title: 'Fresh milk', stars, createdAt });
  }
  const filter = { stars: { $gt: 1 }, title: { $matchWords: 'milk' }, createdAt };
  const query = async () => {
    let hasServedOthers = false;
    // Runs only when the event loop gets a turn. A query answered within the host leaves it none
    // before `list` is done, while waiting for another process does.
    setImmediate(() => {
      hasServedOthers = true;
    });
    const rows = await notes.list(filter, { sortBy: ['-stars'] });
    return { hasServedOthers, rows, count: await notes.count(filter) };
  };
  const expected = await query();
  assert.deepEqual([expected.count, expected.hasServedOthers], [2, false]);
  let now = 0;
  let passedMs = 60_000;
  // Each look at the clock moves it on, so a query seems to take at least `passedMs`: 60,000 is
  // over the usual limit of 1000.
  t.mock.method(performance, 'now', () => {
    now += passedMs;
    return now;
  });
  assert.deepEqual(await query(), { ...expected, hasServedOthers: true });
  passedMs = 100; // no longer than any other, but many such may follow each other
  assert.deepEqual(await query(), { ...expected, hasServedOthers: true });
  // Within 10,000 ms of a long read the limit is 50, which 100 exceeds. After this jump it is 1000
  // again, and the host answers by itself.
  now += 60_000;
  assert.deepEqual(await query(), expected);
});

test('a sort too large for the cache leaves no rows in a temporary file', async (t) => {
  if (!existsSync('/proc/self/fd')) return t.skip('open files cannot be listed here');
  const db = testDatabase();
  await db.openDb();
  const file = openForReading(storeFilePath(db.userId), TEST_DB_SECRET);
  t.after(() => file.close());
  // 400 rows of 100,000 bytes make 40 MB to sort.
  const sorted = file.prepare(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 400)
     SELECT randomblob(100000) AS bytes FROM n ORDER BY bytes`,
  );
  const openFileCount = () => readdirSync('/proc/self/fd').length;
  const before = openFileCount();
  const rows = sorted.iterate();
  // The first row comes only when all are sorted, so a temporary file would be open now. Listing
  // the folder opens a descriptor too, but in both counts.
  rows.next();
  const during = openFileCount();
  // Ends the query before the assertion, since the driver refuses to close a connection that is
  // still iterating.
  rows.return?.();
  assert.equal(during, before);
});

test('no spelling of a key pragma reaches the store', async () => {
  const db = await storeWithNote();
  for (const sql of [
    "pragma key='x'",
    "PRAGMA HEXKEY='00'",
    "PRAGMA main . [key]='x'",
    `PRAGMA"main"."rekey"('x')`,
    "PRAGMA 'hexrekey'='00'",
    "/* a */ -- b\n\ufeff ; ;PRAGMA/**/`key`='x'",
    "EXPLAIN PRAGMA key='x'",
    "EXPLAIN QUERY PLAN PRAGMA main.key='x'",
  ]) {
    await assert.rejects(db.isReadOnlyQuery(sql), /is not allowed/, sql);
    await assert.rejects(db.exec(sql), /is not allowed/, sql);
  }
  assert.deepEqual(await titles(db), ['confidential']);
});

test('an id cannot lead out of the folder', async () => {
  await assert.rejects(testDatabase({ groupId: '/../../x' }).openDb(), /Not an id/);
});

test('commits survive a kill, and an interrupt closes the store and still ends the process', async () => {
  for (const signal of ['SIGKILL', 'SIGINT'] as const) {
    const db = await storeWithNote();
    // The holder must be the last to close the file, or the log would remain after SIGINT as well.
    db.close();
    const holder = await startProgram<typeof commands>('test/support/programs/store-holder.ts', {
      home: process.env.HOME,
    });
    await holder.call('exec', db.userId, "INSERT INTO Notes VALUES ('last words')");
    assert.equal(await holder.stop(signal), signal);
    // A killed process cannot fold its log into the file, so the log stays and the next open
    // recovers the row from it.
    assert.equal(existsSync(`${storeFilePath(db.userId)}-wal`), signal === 'SIGKILL');
    assert.deepEqual(await titles(db), ['confidential', 'last words']);
  }
});

test('steady writes keep the log short, and a kill while it is copied loses none', async () => {
  const db = await storeWithNote();
  db.close();
  for (let round = 1; round <= 2; round++) {
    const holder = await startProgram<typeof commands>('test/support/programs/store-holder.ts', {
      home: process.env.HOME,
    });
    // Each insert adds four titles of 1,000,000 characters. The 41 of the first round come to 164
    // MB, well over the size allowed for the log below.
    const insert = `INSERT INTO Notes SELECT hex(randomblob(500000)) FROM json_each('[1,2,3,4]')`;
    for (let count = 0; count < 40 + round; count++) await holder.call('exec', db.userId, insert);
    // Not awaited, so that the kill can strike during the write. The call may then fail, which is
    // no error here.
    const lastWrite = holder.call('exec', db.userId, insert).catch(() => {});
    await holder.stop('SIGKILL');
    await lastWrite;
    assert.ok(statSync(`${storeFilePath(db.userId)}-wal`).size < 100_000_000);
    const { count } = (await db.get<{ count: number }>('SELECT count(*) AS count FROM Notes'))!;
    // The last insert is there as a whole or not at all: after round one 1 + 164 rows, or 4 more.
    assert.ok([0, 4].includes(count - 1 - 4 * (40 + round)), `${count} rows`);
    assert.deepEqual(await db.all('PRAGMA integrity_check'), [{ integrity_check: 'ok' }]);
    // Leaves only the first note, so that the count starts from 1 again in the next round.
    await db.exec('DELETE FROM Notes WHERE length(title) > 100');
    db.close();
  }
});

test('a store that was made with small pages still opens, and keeps them', async () => {
  const db = testDatabase();
  const older = new Database(storeFilePath(db.userId));
  // No page size is set here, so the file gets SQLite's default of 4096 bytes.
  for (const pragma of [...unlockingPragmas(TEST_DB_SECRET), 'journal_mode = WAL'])
    older.pragma(pragma);
  older.exec("CREATE TABLE Notes (title TEXT); INSERT INTO Notes VALUES ('old')").close();
  await db.exec("INSERT INTO Notes VALUES ('new')");
  await db.vacuum();
  db.close();
  assert.deepEqual(await db.all('SELECT * FROM Notes'), [{ title: 'old' }, { title: 'new' }]);
  const sizes = [db, await storeWithNote()].map((store) => store.get('PRAGMA page_size'));
  assert.deepEqual(await Promise.all(sizes), [{ page_size: 4096 }, { page_size: 16_384 }]);
});

test('during a vacuum reads go on and writes wait, and then the file has shrunk', async () => {
  const db = await storeWithNote();
  await db.exec('INSERT INTO Notes VALUES (?)', ['x'.repeat(10_000_000)]);
  await db.exec('DELETE FROM Notes WHERE length(title) > 100');
  const order: string[] = [];
  const vacuum = db.vacuum().then(() => order.push('vacuum'));
  // Gives the vacuum time to claim the write lock. A write that came first would not have to wait.
  await nextTurn();
  const write = db.exec("INSERT INTO Notes VALUES ('later')").then(() => order.push('write'));
  await db.get('SELECT * FROM Notes').then(() => order.push('read'));
  await Promise.all([vacuum, write]);
  assert.deepEqual(order, ['read', 'vacuum', 'write']);
  assert.equal((await db.all('SELECT * FROM Notes')).length, 2);
  assert.ok(readFileSync(storeFilePath(db.userId)).length < 100_000);
});
