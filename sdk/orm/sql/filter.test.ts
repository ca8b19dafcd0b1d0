/*
 * Pins the exact SQL text that filters and whole queries turn into, without running it on a
 * database. Each test walks a table of inputs beside the expected SQL or error message, so a
 * change in spacing, brackets or quoting fails here too. No `params` list is passed, so compared
 * values stand in the text as literals and not as placeholders.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataFilter } from '../types';
import { dataFilterToSqlWhere } from './filter';
import { dataQueryToSqliteQuery, type SqlQuery } from './query';

test('filters become SQL in which no text can leave its quotes', () => {
  // A leading "$" makes a text a column name, so '$b"' becomes "b""", while '\\$x' loses its
  // backslash and stays the text '$x'. An empty $or or $and holds for all rows.
  const cases: [unknown, string][] = [
    [{}, '(1=1)'],
    [{ $or: [], $and: [] }, '((1=1) AND (1=1))'],
    [[{ a: 1e21 }, { a: true, b: undefined }], '(("a" = 1e+21) OR ("a" = 1 AND "b" IS NULL))'],
    [{ 'a"b': "O'Brien" }, `("a""b" = 'O''Brien')`],
    [{ a: '$b"', c: '\\$x' }, `("a" = "b""" AND "c" = '$x')`],
    [{ a: { $ne: 1 }, b: { $ne: null } }, '(("a" <> 1 OR "a" IS NULL) AND "b" IS NOT NULL)'],
    [{ a: new Date(0) }, `("a" = '1970-01-01T00:00:00.000Z')`],
    [{ a: { $in: ['x', 2] }, b: { $nin: [] } }, `("a" IN ('x', 2) AND "b" NOT IN ())`],
    [{ a: { $exists: false }, b: { $lte: -Infinity } }, '("a" IS NULL AND "b" <= -9e999)'],
    [{ a: { $matchWords: "x' y" } }, `("a" LIKE '%x''%' AND "a" LIKE '%y%')`],
    [{ a: { $matchWords: '5%\\' } }, String.raw`("a" LIKE '%5\%\\%' ESCAPE '\')`],
    [
      { $expr: { left: { $substr: ['$title', 1, 3] }, right: { $eq: 'abc' } } },
      `((substr("title", 1, 3)) = 'abc')`,
    ],
  ];
  for (const [filter, sql] of cases) assert.equal(dataFilterToSqlWhere(filter), sql);
});

test('malformed filters are refused', () => {
  const cases: [unknown, string][] = [
    [
      ['a', 'b', 'c'],
      "Invalid filter: Arrays are not allowed as direct field values. Use $in instead: { tags: { $in: ['a', 'b', ...] } }",
    ],
    [{}, 'Invalid object value for field tags'],
    [{ x: 1 }, 'Invalid object value for field tags'],
    [
      { $gt: 1, $lt: 2 },
      'Invalid object value for field tags. It takes one operator; join several: { $and: [{ tags: { $gt: … } }, { tags: { $lt: … } }] }',
    ],
    [{ $in: 'a' }, '$in value must be an array'],
    [{ $nin: 'a' }, '$nin value must be an array'],
    [{ $matchWords: 1 }, '$matchWords value must be a string'],
    [{ $like: 'a' }, 'Unknown operator: $like'],
    [{ $gt: 1n }, 'Unknown data field type: 1'],
  ];
  for (const [tags, message] of cases) {
    // Each operand stands for the field `tags`, which the messages must name. The bigint 1n passes
    // as an operand and is refused only when it is written as a literal.
    assert.throws(() => dataFilterToSqlWhere({ tags }), { message });
  }
});

test('a small query whose SQL would be huge is refused', () => {
  const name = 'a'.repeat(5000);
  const words = 'b '.repeat(5000);
  let nested: DataFilter = { a: 1 };
  // The first member of $expr is the subject that the other four repeat, so each round makes the
  // text four times as long. Eleven rounds would give 4^11, about four million, copies of the
  // innermost condition.
  for (let depth = 0; depth < 11; depth++) nested = { $expr: { nested, b: 1, c: 2, d: 3, e: 4 } };
  const table = { tableName: 'T', metaData: { fields: [{ name, type: 'string' as const }] } };
  for (const query of [
    { filter: nested },
    { filter: { [name]: { $matchWords: words } } },
    { textSearch: words },
  ]) {
    assert.throws(() => dataQueryToSqliteQuery({ ...query, table }), /filter is too large/);
  }
});

test('a query joins filter, search, order and page', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const fields = ['a', 'b'].map((name) => ({ name, type: 'string' as const }));
  const anywhere = (text: string) => `("a" LIKE '%${text}%' OR "b" LIKE '%${text}%')`;
  const cases: [Omit<SqlQuery, 'table'>, string][] = [
    [{ textSearch: ' ' }, '(1=1)\nORDER BY 1'],
    [{ filter: { $expr: { only: '$a' } } }, '(1=1)\nORDER BY 1'],
    [{ page: 3, sortBy: ['-a', 'b'] }, '(1=1)\nORDER BY "a" DESC, "b" ASC\nLIMIT 100\nOFFSET 200'],
    [{ pageSize: 1.6, filter: { a: 'x    y' } }, `("a" = 'x    y')\nORDER BY 1\nLIMIT 2\nOFFSET 0`],
    [{ textSearch: "x \t'" }, `(${anywhere('x')} AND ${anywhere("''")})\nORDER BY 1`],
    [
      { textSearch: 'x  y', textSearchExact: true, filter: { a: null } },
      `(("a" IS NULL)) AND (${anywhere('x  y')})\nORDER BY 1`,
    ],
  ];
  for (const [query, rest] of cases) {
    const sql = dataQueryToSqliteQuery({
      ...query,
      table: { tableName: 'T', metaData: { fields } },
    });
    assert.equal(sql, `SELECT\n  *\nFROM "T"\nWHERE ${rest}`);
  }
  // Only `{ $expr: { only: '$a' } }` warns: a subject with nothing to compare it to gives "()",
  // which is replaced by the condition that is always true.
  assert.equal(warn.mock.callCount(), 1);
});
