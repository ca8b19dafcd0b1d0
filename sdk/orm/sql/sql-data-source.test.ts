/*
 * Runs SQLDataSource against test databases and checks what comes back from its tables, from
 * single values to rebuilds, indexes and searches. The first group runs twice, with and without
 * transactions, since migration takes another path in each case. A schema change is played by
 * opening a second source with other fields on the same database; its table is brought up to date
 * by initTable or by the first call that needs it.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { testDatabase } from '../../../test/support/database';
import { isid, newid } from '../../util/ids';
import { flagToolCatalogPatch } from '../tool-catalog-patch-flag';
import type { DataFilter, Field, ITableMetaData, Row, SqlDatabase } from '../types';
import { assertReadOnlyQuery } from './database';
import { SQLDataSource } from './sql-data-source';

const id: Field = { name: 'id', type: 'id' };
const title: Field = { name: 'title', type: 'string' };
const note: Field = { name: 'note', type: 'string', optional: true };

/**
 * Builds the metadata with `id` as the first field and the key. `more` is spread last, so it can
 * replace the name or the key as well as add indexes or a package.
 */
function notes(fields: Field[], more?: Partial<ITableMetaData>): ITableMetaData {
  return { name: 'Notes', primaryKeyName: 'id', fields: [id, ...fields], ...more };
}

/**
 * Leaves out runInTransaction, so isTransactional is false and a rebuild runs statement by
 * statement. It also lacks isReadOnlyQuery, which the last test relies on. The methods are bound
 * because they are called on another object.
 */
function asynchronousOnly(db: SqlDatabase): SqlDatabase {
  return { get: db.get.bind(db), all: db.all.bind(db), exec: db.exec.bind(db) };
}

/**
 * Lists tables and indexes alike, so a leftover of a rebuild would show up here.
 */
async function namesIn(db: SqlDatabase): Promise<unknown[]> {
  return (await db.all('SELECT name FROM sqlite_master ORDER BY name')).map(({ name }) => name);
}

// The values are functions, so that each test opens a database of its own and no rows pass from
// one to the next.
for (const [kind, open] of Object.entries({
  'with transactions': testDatabase,
  'without transactions': () => asynchronousOnly(testDatabase()),
})) {
  describe(`over a database ${kind}`, () => {
    test('every kind of value comes back as its field declares it', async () => {
      const source = new SQLDataSource(
        open(),
        notes([
          { name: 'odd"name', type: 'string' },
          { name: 'count', type: 'number', defaultValue: 7 },
          { name: 'done', type: 'boolean' },
          { name: 'at', type: 'Date' },
          { name: 'data', type: 'object' },
          { name: 'scores', type: 'number', isArray: true },
          { name: 'record', type: 'any' },
          { name: 'level', type: 'any' },
          note,
        ]),
      );
      const data = { bytes: Uint8Array.of(1, 2), at: new Date(5) };
      const values = { 'odd"name': "it's", done: false, at: new Date(9), data, scores: [1] };
      const saved = await source.save({
        ...values,
        record: { a: 1 },
        level: 5,
        count: null,
        note: null,
      });
      assert.ok(isid(saved.id));
      assert.equal(saved.count, 7);
      // The "any" fields of this plain table come back as texts: 5 as '5' and the object as its
      // JSON. The filter `level: 5` must still find the row. The emptied `note` is missing from
      // the row, not null.
      assert.deepEqual(await source.list({ level: 5, done: false }), [
        { ...values, id: saved.id, count: 7, record: '{"a":1}', level: '5' },
      ]);
    });

    test('an update empties absent optional fields and keeps absent required ones', async () => {
      const count: Field = { name: 'count', type: 'number', defaultValue: 7 };
      const source = new SQLDataSource(open(), notes([title, note, count]));
      const key = newid();
      await source.insert({ id: key, title: 'a', note: 'n', count: 1 });
      // Leaves out both `note` and `count`. The optional one is emptied, while the required one
      // keeps its 1.
      await source.save({ id: key, title: 'b' });
      assert.deepEqual(await source.get(key), { id: key, title: 'b', count: 1 });
      // An explicit null in a required field is not the same as leaving it out: it brings back the
      // default, 7.
      await source.update({ id: key, title: 'b', count: null });
      const stored = { id: key, title: 'b', count: 7 };
      // With insertOnly, a key that exists is left alone, and the result is the stored row with
      // title 'b', not the 'c' that was passed.
      assert.deepEqual(await source.save({ id: key, title: 'c' }, { insertOnly: true }), stored);
      await assert.rejects(source.update({ id: key, title: 1 }), { name: 'ZodError' });
      await assert.rejects(source.insert({}), /^Error: Validation on insert failed for Notes: /);
      assert.deepEqual(await source.list(), [stored]);
    });

    test('batches write and delete, and one row is found by the lowest key', async () => {
      const source = new SQLDataSource(open(), notes([title]));
      // Sorting the new ids makes `a` the lowest key. It is written last below, so findOne can't
      // pass by giving the row that was stored first.
      const [a, b, c] = [newid(), newid(), newid()].sort().map((key) => ({ id: key, title: 't' }));
      await source.bulkInsert([c!, b!]);
      await source.bulkSave([a!, { ...c, title: 'u' }]);
      assert.deepEqual(await source.findOne({ title: 't' }), a);
      // Both `a` and `b` still have the title 't'. The query in the message asks for two rows,
      // which is enough to know that the match isn't unique.
      await assert.rejects(source.findOne({ title: 't' }, { enforceUnique: true }), {
        message:
          'Matched more than one record for Notes with query {"filter":{"title":"t"},"pageSize":2}',
      });
      // A batch delete takes whole rows and bare ids side by side.
      await source.bulkDelete([a!, b!.id]);
      assert.deepEqual(await source.list(), [{ ...c, title: 'u' }]);
      await source.clearTable();
      assert.equal(await source.count(), 0);
      await source.insert(a!);
      await source.dropTableIfExists();
      // Counting after the drop must give 0 and not fail for want of a table.
      assert.equal(await source.count(), 0);
    });

    test('a catalog patch writes only the columns it names', async () => {
      const reason: Field = { ...note, name: 'reason' };
      const source = new SQLDataSource(open(), notes([title, note, reason], { name: 'Tools' }));
      const { id: key } = await source.insert({ title: 'a', note: 'n', reason: 'r' });
      // `reason` is named, though undefined, and is emptied. `title` and `note` aren't named and
      // stay, whereas a plain save would empty the optional `note`.
      const merged = await source.save(flagToolCatalogPatch({ id: key, reason: undefined }));
      assert.equal(merged.title, 'a');
      // Naming a required column without a value is refused, and the row stays as the patch before
      // left it.
      await assert.rejects(source.update(flagToolCatalogPatch({ id: key, title: undefined })));
      assert.deepEqual(await source.list(), [{ id: key, title: 'a', note: 'n' }]);
    });

    test('changed fields rebuild the table once and keep its rows', async (t) => {
      t.mock.method(console, 'log', () => {});
      const db = open();
      const indexes = [{ fields: ['title'] }];
      const size: Field = { name: 'size', type: 'number' };
      const before = notes([title, note, size, { ...size, name: 'gone' }], { indexes });
      const row = { title: 'a', size: 5, gone: 1 };
      const { id: key } = await new SQLDataSource(db, before).insert(row);
      const namesBefore = await namesIn(db);
      const added: Field[] = [
        { name: 'Notes', type: 'number' }, // its quoted name is in the old statement already
        { name: 'level', type: 'number', defaultValue: () => 3 },
        { name: 'tags', type: 'string', isArray: true },
        { name: 'at', type: 'Date' },
        { name: 'extra', type: 'object', optional: true },
      ];
      // Three changes to columns that exist: `note` becomes required, so its NULL turns into '';
      // `title` becomes optional; and `size` becomes a text, in which 5 must read '5' and not
      // '5.0'. The column `gone` is dropped.
      const changed = [
        { ...note, optional: false },
        { ...title, optional: true },
        { ...size, type: 'string' as const },
      ];
      const after = notes([...changed, ...added], { indexes });
      const source = new SQLDataSource(db, after);
      const reports: string[][] = [];
      source.fillColumns = (names) => void reports.push(names);
      assert.equal(await source.initTable(), true);
      assert.deepEqual(await source.list(), [
        { id: key, note: '', title: 'a', size: '5', Notes: 0, level: 3, tags: [], at: new Date(0) },
      ]);
      // One call names all columns that lack values: the added ones, and `note`, which was
      // optional before. `title` and `size` had their values already and aren't reported.
      assert.deepEqual(reports, [[note, ...added].map(({ name }) => name)]);
      assert.deepEqual(await namesIn(db), namesBefore);
      // A new source with the same fields finds the stored statement equal to its own, so it
      // doesn't rebuild.
      assert.equal(await new SQLDataSource(db, after).initTable(), false);
    });
  });
}

// Migration compares the stored CREATE TABLE text with the one it would write now. If even its
// spacing changed, tables that exist would all count as outdated and be rebuilt. Another index
// name would have each index dropped and made again.
test('the stored statement and the names of indexes never change', async (t) => {
  t.mock.method(console, 'log', () => {});
  const db = testDatabase();
  const fields: Field[] = [
    { ...title, name: 'name' },
    { name: 'n', type: 'boolean', optional: true },
  ];
  const kept = { fields: ['name'] };
  const dropped = { fields: [{ name: 'n', order: 'DESC' as const }] };
  await new SQLDataSource(db, notes(fields, { indexes: [kept, dropped] })).initTable();
  assert.ok(await db.get(`SELECT 1 FROM sqlite_master WHERE sql LIKE '%ON "Notes" ("n" DESC)'`));
  // Dropping an index that is no longer declared doesn't count as a rebuild, so the result is
  // false.
  assert.equal(await new SQLDataSource(db, notes(fields, { indexes: [kept] })).initTable(), false);
  assert.deepEqual(await db.all('SELECT sql FROM sqlite_master ORDER BY name'), [
    {
      sql: 'CREATE TABLE "Notes" (\n "id" TEXT NOT NULL PRIMARY KEY,\n"name" TEXT NOT NULL,\n"n" INTEGER NULL\n) WITHOUT ROWID',
    },
    { sql: 'CREATE INDEX "Notes__name_138539496" ON "Notes" ("name")' },
  ]);
});

test('a rebuild that fails leaves the old table as it was, and is tried again', async (t) => {
  t.mock.method(console, 'log', () => {});
  const db = testDatabase();
  const old = new SQLDataSource(db, notes([title]));
  const rows = await old.bulkInsert([{ title: 'a' }, { title: 'a' }]);
  // Both rows have the title 'a', so copying them into a table keyed by title must fail midway.
  const keyedByTitle = new SQLDataSource(db, notes([title], { primaryKeyName: 'title' }));
  await assert.rejects(keyedByTitle.list(), /UNIQUE constraint failed/);
  // Neither a half-made table nor a renamed old one may be left behind, which is what the
  // transaction around the rebuild ensures.
  assert.deepEqual(await namesIn(db), ['Notes']);
  assert.equal(await old.count(), 2);
  await old.delete(rows[0]!);
  // The same source that failed before now succeeds, since one of the two equal titles is gone. A
  // failed build must therefore not be remembered.
  assert.deepEqual(await keyedByTitle.list(), [rows[1]]);
});

test('a name that differs only in case is refused and harms no table', async () => {
  const db = testDatabase();
  const real = new SQLDataSource(db, notes([title]));
  const row = await real.insert({ title: 'a' });
  // To SQLite "notes" and "Notes" are one table, so CREATE TABLE IF NOT EXISTS does nothing.
  // Without the check on case, the differing statement would start a rebuild that drops `title`.
  await assert.rejects(new SQLDataSource(db, notes([], { name: 'notes' })).list(), /only in case/);
  assert.deepEqual(await real.list(), [row]);
});

test('a unique index that cannot be made fails the build of a package table only', async (t) => {
  const error = t.mock.method(console, 'error', () => {});
  const db = testDatabase();
  const indexes = [{ fields: ['title'], unique: true }];
  // The first source has no index and can store equal titles. The second declares the unique index
  // over them, which SQLite then refuses to create.
  const build = async (packageId?: string) => {
    await new SQLDataSource(db, notes([title], { packageId })).bulkInsert([
      { title: 'a' },
      { title: 'a' },
    ]);
    return new SQLDataSource(db, notes([title], { packageId, indexes })).initTable();
  };
  // Without a package the error is only logged, and false means that no rebuild took place.
  assert.equal(await build(), false);
  await assert.rejects(build(newid()), /UNIQUE constraint failed/);
  assert.match(
    error.mock.calls[0]?.arguments[0],
    /^Error creating index "Notes__title_\d+" on table "Notes": /,
  );
});

test('a flag that has become a text reads "true" or "false"', async () => {
  const [db, done] = [testDatabase(), { name: 'done', type: 'boolean' } as const];
  await new SQLDataSource(db, notes([done])).bulkSave([{ done: true }, { done: false }]);
  const rows = await new SQLDataSource(db, notes([{ ...done, type: 'string' }])).list();
  // Flags are stored as the integers 1 and 0, which a plain copy into a text column would turn
  // into '1' and '0'.
  assert.deepEqual(new Set(rows.map((row) => row.done)), new Set(['true', 'false']));
});

test('a choice of numbers sorts as numbers, and holds anything else as it was', async () => {
  // As all choices are numbers, the column sorts them as such; as texts, '10' would come before
  // '5'.
  const level: Field = { name: 'level', type: 'any', enumValues: [5, 10] };
  const metaData = notes([level], { packageId: newid(), versionNumber: 1 });
  const source = new SQLDataSource(testDatabase(), metaData);
  // The pairs that are easily confused: '007' must not become 7, and the text '{"a":1}' must stay
  // apart from the object { a: 1 }.
  const levels = [5, 10, { a: 1 }, '007', '{"a":1}', true];
  await source.bulkSave(levels.map((value) => ({ level: value })));
  const rows = await source.list({}, { sortBy: ['level'] });
  assert.deepEqual([rows[0]?.level, rows[1]?.level], [5, 10]);
  assert.deepEqual(new Set(rows.map((row) => row.level)), new Set(levels));
  // A compared value has to be put in the form that the column holds, or the filter would miss the
  // row.
  for (const value of [10, '007', true]) assert.equal(await source.count({ level: value }), 1);
});

test('a batch is all or nothing', async () => {
  const source = new SQLDataSource(testDatabase(), notes([title]));
  // The first row is valid, but the number as a title in the second one must keep both out.
  await assert.rejects(source.bulkSave([{ title: 'a' }, { title: 1 }]), /Validation on insert/);
  assert.equal(await source.count(), 0);
});

test('two saves of one new key both succeed, also after the database was closed', async () => {
  const db = testDatabase();
  const source = new SQLDataSource(db, notes([title]));
  await source.initTable();
  // Only an asynchronous call opens a closed database, so a save that went straight to its
  // synchronous writes would fail here.
  await db.close();
  const rows: Row[] = ['a', 'b'].map((text) => ({ id: '0'.repeat(25), title: text }));
  await Promise.all(rows.map((row) => source.save(row)));
  // The later of the two saves wins, and the earlier one leaves no second row.
  assert.deepEqual(await source.list(), [rows[1]]);
});

test('what was made under a clock that ran ahead can be stored, changed and referred to', async (t) => {
  const listId: Field = { name: 'listId', type: 'id', optional: true };
  const source = new SQLDataSource(testDatabase(), notes([title, listId]));
  // Moves the clock one day ahead (86,400,000 ms), so that after the reset both ids come from the
  // future. One row is stored before the reset, the other only after it.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 86_400_000 });
  const row = await source.insert({ title: 'a' });
  const ofAnotherDevice = { id: newid(), title: 'c' };
  t.mock.timers.reset();
  await source.save({ ...row, title: 'b' });
  await source.save({ ...ofAnotherDevice, listId: row.id });
  assert.equal(await source.count({ title: { $in: ['b', 'c'] } }), 2);
  // Accepting ids from a later time doesn't loosen the check on their form.
  await assert.rejects(source.save({ id: 'short', title: 'd' }), /Invalid id/);
});

test('words are found in either case and spelling, in any script', async () => {
  const source = new SQLDataSource(testDatabase(), notes([title]));
  const found = (text: string) => source.count({ title: { $matchWords: text } });
  // The last text holds wildcards of both GLOB and LIKE, which must match only themselves. 'Strom'
  // is plain ASCII and takes the LIKE path, while a word with other letters takes GLOB, which
  // heeds case and needs both cases spelled out.
  for (const text of ['Strom Život', 'ВКонтакте', 'が', 'kůň', '„Ústí“', 'É[*?]%_']) {
    const { id } = await source.save({ title: text.normalize('NFD') });
    for (const word of text.split(' ')) {
      for (const typed of [word, word.toLowerCase(), word.toUpperCase(), word.normalize('NFD')]) {
        assert.equal(await found(typed), 1, typed);
      }
    }
    // Saves under the same id, so the composed spelling replaces the decomposed one and the count
    // stays 1.
    await source.save({ id, title: text.normalize('NFC') });
    assert.equal(await found(text.normalize('NFD').toLowerCase()), 1, text);
  }
});

test('a filter may hold thousands of words and alternatives', async () => {
  const source = new SQLDataSource(testDatabase(), notes([title]));
  const words = Array.from({ length: 3000 }, (_, index) => `w${index}`);
  const { id } = await source.save({ title: words.join(' ') });
  // This row lacks only 'w0', which is part of no other word, so a search for all 3,000 words must
  // leave it out.
  await source.save({ title: words.slice(1).join(' ') });
  const found = async (filter: DataFilter) => (await source.list(filter)).map((row) => row.id);
  // Joined in one row, 3,000 conditions would exceed SQLite's 1,000 levels. They are halved five
  // times, down to parts of 94 or fewer. The words are reversed because their order must not
  // matter.
  assert.deepEqual(await found({ title: { $matchWords: words.toReversed().join(' ') } }), [id]);
  assert.deepEqual(await found({ $or: [...words, id].map((each) => ({ id: each })) }), [id]);
  // SQLite binds at most 32,766 values. Binding stops at 30,000, and the other 3,001, with the
  // wanted id at the very end, are written into the text.
  const moreThanCanBeBound = Array.from({ length: 33_000 }, () => '');
  assert.deepEqual(await found({ id: { $in: [...moreThanCanBeBound, id] } }), [id]);
  const search = (length: number) => source.list({}, { textSearch: 'é'.repeat(length) });
  // Each "é" takes two bytes, so 24,999 of them make 49,998, exactly the limit that leaves room
  // for the two percent signs. One more letter is too many.
  assert.deepEqual(await search(24_999), []);
  await assert.rejects(search(25_000), { message: 'The search text is too long' });
});

test('typed SQL passes only when the database judges it read-only', async () => {
  const db = testDatabase();
  await assertReadOnlyQuery(db, 'SELECT 1');
  await assert.rejects(assertReadOnlyQuery(db, 'CREATE TABLE t (a)'), /Only read-only queries/);
  // Without isReadOnlyQuery even a harmless SELECT is refused, as nothing can judge it.
  await assert.rejects(assertReadOnlyQuery(asynchronousOnly(db), 'SELECT 1'), /can't check/);
});
