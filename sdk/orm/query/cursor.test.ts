/*
 * Checks that records come in one order, once each, whichever way they are read: by an SQL list, a
 * paging cursor, a query or a merge in memory. The largest test draws random rows, filters and
 * sort keys, and compares those ways with a plain filter and sort over the array. The others fix
 * single cases, such as restarts, failed pages and cursors built from cursors. Two small helpers
 * collect ids and make tables from a string.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testDatabase } from '../../../test/support/database';
import { newid } from '../../util/ids';
import { arrayAsTable } from '../sources/array-as-table';
import { SQLDataSource } from '../sql/sql-data-source';
import type { DataFilter, Field, ITableMetaData, ListSource, Row } from '../types';
import { Cursor, dataSourceCount, dataSourceCursor, iterableCursor } from './cursor';
import { DataQuery } from './data-query';
import { applyFilterToItem } from './filter-memory';
import { escapeFilterText } from './filter-operands';
import { filterToSkipPastValue } from './filter-skip-past';
import { sortLikeSQL } from './sort-order';

/**
 * The query plan test relies on the index on `rank`. The optional fields let rows lack values.
 */
const tasks: ITableMetaData = {
  name: 'Tasks',
  primaryKeyName: 'id',
  fields: [
    { name: 'id', type: 'string' },
    { name: 'rank', type: 'number' },
    { name: 'title', type: 'string', optional: true },
    { name: 'score', type: 'number', optional: true },
    { name: 'due', type: 'Date', optional: true },
    { name: 'done', type: 'boolean', optional: true },
  ],
  indexes: [{ fields: ['rank'] }],
};

/**
 * `push` answers the new length, so a cursor that repeats itself fails at the 1000th id instead of
 * hanging. The tables here have at most 40 rows.
 */
async function idsOf(records: AsyncIterable<Row> | Row[]): Promise<unknown[]> {
  const ids = [];
  for await (const { id } of records) {
    assert.ok(ids.push(id) < 1000, 'the cursor does not end');
  }
  return ids;
}

const tableOf = (ids: string) => arrayAsTable<Row>([...ids].map((id) => ({ id })));

test('SQL, its cursors and the order in memory agree on random rows and queries', async () => {
  // Every random choice below follows from this seed, which a failure prints; set `SEED` to it to
  // repeat the run.
  const seed = Number(process.env.SEED ?? Math.floor(Math.random() * 2 ** 31));
  let state = seed;
  const pick = <Value>(values: readonly Value[]): Value => {
    // `>>> 0` keeps the state below 2 ** 32, so the index stays below the length. Dividing draws
    // on the high bits, as the low ones of such a generator repeat after a few steps.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return values[Math.floor((state / 2 ** 32) * values.length)]!;
  };
  const valuesByName: Record<string, unknown[]> = {
    rank: [-1, 0, 0.1, 1e21],
    title: [
      undefined,
      '',
      'a',
      'B',
      "o'k",
      '$100',
      '$rank',
      '\\$rank',
      '\\\\$rank',
      'é',
      'a\0b',
      '\uffee',
      '😀',
    ],
    score: [undefined, -2.5, 0, 1e-7, Infinity],
    due: [undefined, new Date(0), new Date(1e12), new Date(1e12 + 1)],
    done: [undefined, true, false],
  };
  const names = Object.keys(valuesByName);
  const randomFilter = (depth: number): DataFilter => {
    if (depth > 0 && pick([true, false])) {
      return { [pick(['$and', '$or'])]: [randomFilter(depth - 1), randomFilter(depth - 1)] };
    }
    const name = pick(names);
    const value = pick(valuesByName[name]!);
    // The rows hold the raw text and the filter gets it escaped, so that `$rank` is compared as
    // text. A date is cloned, so that it can't match by being the same object.
    const operand = typeof value === 'string' ? escapeFilterText(value) : structuredClone(value);
    const condition = { [pick(['$ne', '$gt', '$gte', '$lt', '$lte'])]: operand };
    const membership = { $in: operand === undefined ? [] : [operand] };
    return pick([{}, { [name]: operand }, { [name]: condition }, { [name]: membership }]);
  };
  const rows = Array.from({ length: 40 }, (_, index) => ({
    id: `${pick(['$', 'a', 'b'])}${index}`,
    ...Object.fromEntries(names.map((name) => [name, pick(valuesByName[name]!)])),
  }));
  const sql = new SQLDataSource(testDatabase(), tasks);
  await sql.bulkInsert(rows);

  for (let round = 0; round < 200; round++) {
    const filter = randomFilter(2);
    const randomKey = () => pick(['', '-']) + pick([...names, 'id']);
    const sortBy = Array.from({ length: pick([0, 1, 2, 3]) }, randomKey);
    const options = { sortBy, pageSize: pick([1, 3, 7, 100]) };
    const matches = rows.filter((row) => applyFilterToItem(row, filter));
    // The closing `id` settles ties, so just one order is right. The cursors below aren't given it
    // and must add it themselves.
    const expected = await idsOf(matches.sort((a, b) => sortLikeSQL([...sortBy, 'id'], a, b)));
    const halves = [rows.slice(0, 20), rows.slice(20)].map((half) => arrayAsTable<Row>(half));
    const found = {
      list: await idsOf(await sql.list(filter, { sortBy: [...sortBy, 'id'] })),
      cursor: await idsOf(sql.cursor(filter, options)),
      query: await idsOf(new DataQuery(sql, { filter, ...options }).cursor()),
      merge: await idsOf(Cursor.fromDataSources(halves, filter, options)),
    };
    for (const [way, ids] of Object.entries(found)) {
      assert.deepEqual(
        ids,
        expected,
        `${way} with SEED=${seed}: ${JSON.stringify([filter, options])}`,
      );
    }
  }
});

test('a cursor gets past a text that looks like an escape, and nothing follows a last null', async () => {
  const sql = new SQLDataSource(testDatabase(), tasks);
  const titles = ['$x', '\\$x', '\\$x', undefined];
  await sql.bulkInsert(titles.map((title, index) => ({ id: `${index}`, rank: 0, title })));
  const ids = await idsOf(sql.cursor({}, { sortBy: ['title'], pageSize: 1 }));
  // The missing title comes first, then `$` before the backslash, and the two equal titles by id.
  assert.deepEqual(ids, ['3', '0', '1', '2']);
  // Descending order puts missing values last, so no row can follow a record without a title.
  assert.equal(await sql.count(filterToSkipPastValue({}, ['-title'], {})), 0);
});

test('a cursor sorted by a field that holds any value gives each row once', async () => {
  const fields: Field[] = [
    { name: 'id', type: 'string' },
    { name: 'meta', type: 'any', optional: true },
  ];
  const table = { name: 'Notes', primaryKeyName: 'id', packageId: newid(), versionNumber: 1 };
  const sql = new SQLDataSource(testDatabase(), { ...table, fields });
  // The first two values are equal, and the fourth is a text that reads like them as JSON. With
  // one record to a page, each row has to serve as the anchor from which the next page starts.
  const values = [
    { a: 1 },
    { a: 1 },
    ['$b'],
    '{"a":1}',
    '$b',
    5,
    new Uint8Array(1),
    new Date(0),
    undefined,
  ];
  await sql.bulkInsert(values.map((meta, index) => ({ id: `${index}`, meta })));
  for (const sortBy of [['meta'], ['-meta'], ['meta', '-id']]) {
    const ids = await idsOf(sql.cursor({}, { sortBy, pageSize: 1 }));
    assert.deepEqual(
      ids,
      await idsOf(await sql.list({}, { sortBy: [...sortBy, 'id'] })),
      `${sortBy}`,
    );
  }
});

test('later pages of a descending order begin inside the index', async (t) => {
  const db = testDatabase();
  const sql = new SQLDataSource(db, tasks);
  await sql.initTable();
  const all = t.mock.method(db, 'all');
  for (const sortBy of [['-rank'], ['-rank', 'title']]) {
    // `skipPast` makes the very first request a later page. The table is empty, so no page is read
    // ahead and the last recorded call is this query.
    await sql.cursor({}, { sortBy, skipPast: { id: 'a', rank: 5, title: 't' } }).next();
    const [query, params] = all.mock.calls.at(-1)!.arguments;
    const plan = await db.all(`EXPLAIN QUERY PLAN ${query}`, params);
    // `SEARCH` with `rank<?` means that SQLite enters the index at the anchor instead of scanning
    // from its start.
    assert.match(String(plan[0]?.detail), /^SEARCH .* \(rank<\?\)$/);
  }
});

test('a cursor restarts after a given record, and stays at its end', async () => {
  const cursor = dataSourceCursor(tableOf('edcba'), {}, { pageSize: 2, skipPast: { id: 'a' } });
  assert.deepEqual(await cursor.next(), { id: 'b' });
  // Drops `c`, still held from the first page, and goes on after `d`.
  assert.deepEqual(await cursor.next({ id: 'd' }), { id: 'e' });
  assert.deepEqual(cursor.value, { id: 'e' });
  assert.equal(await cursor.next(), null);
  assert.equal(await cursor.next({ id: 'a' }), null);
});

test('a page that failed ahead of time fails its reader only, and is asked for again', async () => {
  const table = tableOf('abc');
  let requestCount = 0;
  const source: ListSource = {
    primaryKeyName: 'id',
    list: (...query) =>
      ++requestCount === 2 ? Promise.reject(new Error('busy')) : table.list(...query),
  };
  const cursor = dataSourceCursor(source, {}, { pageSize: 1 });
  await cursor.next();
  assert.equal(requestCount, 2);
  await new Promise(setImmediate); // an unhandled rejection would fail the test here
  await assert.rejects(cursor.next(), /busy/);
  // The failed page is asked for again from the same anchor, `a`, so no record is lost.
  assert.deepEqual(await idsOf(cursor), ['b', 'c']);
});

test('a source without a count is counted by walking it', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const table = tableOf('abc');
  const source = { primaryKeyName: 'id', list: table.list.bind(table) };
  assert.equal(await dataSourceCount(source, { id: { $ne: 'b' } }), 2);
  assert.match(warn.mock.calls[0]?.arguments[0], /falling back to cursor/);
});

test('cursors are joined, filtered and mapped, also to values that are falsy', async () => {
  const joined = tableOf('ba').cursor().union(Cursor.fromDataSources([]), tableOf('ca').cursor());
  const filtered = joined.filter(async ({ id }) => id !== 'b');
  const mapped = filtered.map(async ({ id }) => id === 'c');
  // The refusals come before a record is taken, so the walk below still starts at the first one.
  // `false` must be refused too, being a value that the mapped cursor can give.
  await assert.rejects(filtered.next({}), /not supported for cursorFilter/);
  await assert.rejects(mapped.next(false), /not supported for cursorMap/);
  const seen = [];
  for await (const value of iterableCursor({ value: null, next: () => mapped.next() }))
    seen.push(value);
  // The joined records are a, b, a, c. Without b they map to false, false, true, and only null may
  // end the loop.
  assert.deepEqual(seen, [false, false, true]);
});

test('a merge gives equal records in the order of their sources', async () => {
  const sources = [1, 2].map((from) => arrayAsTable([{ id: 'a', from }]));
  const merge = Cursor.fromDataSources(sources);
  assert.deepEqual([(await merge.next())?.from, (await merge.next())?.from], [1, 2]);
});

test('a table over an array infers its fields and works on the array itself', async () => {
  const records: Row[] = [
    { id: 'b', n: null },
    { id: 'a', n: 1, at: new Date(0) },
  ];
  const table = arrayAsTable(records);
  // A null in `n` doesn't settle its type; the number in the next record does. A date is listed as
  // `any`.
  assert.deepEqual(
    table.metaData.fields.map(({ name, type }) => `${name} ${type}`),
    ['id string', 'n number', 'at any'],
  );
  await table.save({ id: 'b', n: 2 });
  await table.save({ id: 'c', n: 3 });
  await table.delete('a');
  assert.deepEqual(records, [
    { id: 'b', n: 2 },
    { id: 'c', n: 3 },
  ]);
  assert.deepEqual(await idsOf(await table.list({ n: [2, 3] }, { page: 2, pageSize: 1 })), ['c']);
  assert.deepEqual(await idsOf(await new DataQuery(table, { sortBy: ['-n'] }).list()), ['c', 'b']);
  assert.equal(await table.count({ n: { $nin: [2] } }), 1);
  await assert.rejects(table.update({ id: 'x' }), { message: 'Record with id x not found' });
  await assert.rejects(table.list({ n: { $eq: 2 } }), { message: 'Unsupported filter key: $eq' });
});
