/*
 * Compares the ids from makeChange with those of deterministicPeerId, since both must stay
 * identical.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deterministicPeerId } from '../../sdk/util/ids';
import { makeChange, timeToIdPrefix } from './change';

test("a change's id is the library's deterministic one, which stored changes have", () => {
  const content = { tableName: 'T', recordId: 'r', op: 'set', path: '/', createdAt: 1 } as const;
  for (let index = 0; index < 200; index++) {
    // Steps of a third of a millisecond let up to three successive ids share a time prefix before
    // it changes.
    const [value, madeAt] = [`"€${index}"`, 1.7e12 + index / 3];
    assert.equal(
      makeChange({ ...content, value }, madeAt, null).changeId,
      deterministicPeerId(timeToIdPrefix(madeAt), `["T","r","set","/",1]${value}`),
    );
  }
});
