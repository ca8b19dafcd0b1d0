/*
 * Checks that each ranked version is parsed once: activeOf and isDominated share a cache keyed by
 * the change object, so 50 versions cost 50 reads over both calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { activeOf, isDominated } from './active-set';
import { makeChange } from './change';

test('a version is read once, with however many an Admin has signed of the same membership', () => {
  let readCount = 0;
  const versions = Array.from({ length: 50 }, (_, index) => {
    const decision = { inviteId: `invite ${index}`, change: 0, at: 1 };
    const value = JSON.stringify({ groupMemberId: 'id', signature: 'key:proof', decision });
    const about = { tableName: 'GroupMembers', recordId: 'id', op: 'set', path: '/' } as const;
    const change = makeChange({ ...about, value, createdAt: 1 }, 1, null);
    // The getter goes on after makeChange has hashed the text, so that read isn't counted. The
    // object stays the same, as the cache needs.
    return Object.defineProperty(change, 'value', {
      get() {
        readCount++;
        return value;
      },
    });
  });
  const [latest, ...others] = versions;
  assert.equal(activeOf(versions, true).length, versions.length);
  assert.equal(isDominated(latest!, others, true), false);
  assert.equal(readCount, versions.length);
});
