/*
 * Compares the names missing from either place with an empty list, so that a failure shows which
 * exports were lost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as sdk from './index';

test('what turns a filter into SQL is offered at the root and under `orm`', () => {
  const names = [
    'dataFilterToSqlWhere',
    'dataFilterToSqliteTextSearch',
    'dataQueryToSqliteQuery',
    'substrDirectiveToSqlite',
  ];
  assert.deepEqual(
    names.filter((name) => !(name in sdk && name in sdk.orm)),
    [],
  );
});
