/*
 * Runs SQL through runBoundedQuery on one test user's store, which both tests share, to pin where
 * a result is cut and which statements are refused.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openTestUser } from '../../test/support/user-context';
import { runBoundedQuery } from './bounded-query';

const user = await openTestUser();
after(user.close);
const query = (sql: string) => runBoundedQuery(user.userContext.userDataContext, sql);
const numbers = (count: number) => `json_each('${JSON.stringify(Array(count).fill(0))}')`;

test('a result keeps all its columns, and ends at the limits without reading on', async () => {
  assert.deepEqual(await query(`/* with */ SELECT 1 AS a, 'with;' AS a;`), {
    columns: ['a', 'a'],
    rows: [[1, 'with;']],
    rowCount: 1,
    truncated: false,
  });
  // A cross join of 1000 to the fifth power rows, so the test ends only if reading stops at a
  // limit.
  const endless = Array(5).fill(numbers(1000)).join(', ');
  // Exactly 500 rows are not truncated, as no further row arrives. Each hex row has 400,000
  // characters, so the third passes the byte limit. One oversized row leaves none.
  for (const [sql, rowCount, truncated] of [
    [`SELECT 1 FROM ${numbers(500)}`, 500, false],
    [`SELECT 1 FROM ${endless}`, 500, true],
    [`SELECT hex(zeroblob(200000)) FROM ${endless}`, 2, true],
    ['SELECT zeroblob(900000)', 0, true],
    ['PRAGMA main.table_info(sqlite_master)', 5, false],
  ] as const) {
    const result = await query(sql);
    assert.deepEqual([result.rowCount, result.truncated], [rowCount, truncated], sql.slice(0, 40));
  }
});

test('whatever is not one plain reading statement is refused', async () => {
  const forever = 'WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n';
  for (const [sql, refusal] of [
    [forever, /Common table expressions/],
    [`SELECT * FROM (${forever})`, /Common table expressions/],
    ['SELECT 1; DROP TABLE PersistentVars', /more than one statement/],
    ['DELETE FROM PersistentVars RETURNING *', /Only one SELECT/],
    ["ATTACH 'other' AS other", /Only one SELECT/],
    ['PRAGMA key', /Only one SELECT/],
    ['PRAGMA integrity_check', /Only one SELECT/],
    ['PRAGMA user_version = 7', /Only read-only queries/],
    ['', /Only one SELECT/],
    [`SELECT '${'x'.repeat(20_000)}'`, /at most 20000 characters/],
  ] as const) {
    await assert.rejects(query(sql), refusal, sql.slice(0, 40));
  }
});
