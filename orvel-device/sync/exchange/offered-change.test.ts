/*
 * Swaps one member at a time in an otherwise well-formed change, so that each verdict of
 * `isOfferedChange` hangs on that member alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { forgeChange } from '../../../test/support/synced-stores';
import { isOfferedChange } from './offered-change';

test('an offered change passes only when every member is of its kind and size', () => {
  // The emoji is a whole surrogate pair and has to pass, unlike the lone halves among the failing
  // values below.
  const good = forgeChange({ tableName: 'Notes', recordId: '😀', value: {} });
  const cases: [member: string, passing: unknown[], failing: unknown[]][] = [
    ['changeId', [], [undefined, 'short', good.changeId.toUpperCase(), [good.changeId]]],
    ['transactionId', [undefined, null, 'x'.repeat(64)], [1, 'x'.repeat(65)]],
    ['tableName', ['x'.repeat(256)], [null, '', 'x'.repeat(257), '\ud800']],
    ['recordId', [], [1, '', 'a\udc00']],
    ['op', ['delete', 'patch-text'], [undefined, 'drop', ['set']]],
    ['path', [], [null, '/\ud800']],
    ['value', [undefined, null], [{}, 0, '"\ud800"']],
    ['valueBytes', [null, 5000], [0, -1, 1.5, '1']],
    ['createdAt', [0, 1e-12], [null, '1', -1, Infinity]],
  ];
  for (const [member, passing, failing] of cases) {
    const passes = (value: unknown) => isOfferedChange({ ...good, [member]: value });
    // Filtering keeps the order, so a passing value that is refused goes missing here, and a
    // failing one that is accepted is left over at the end.
    assert.deepEqual([...passing, ...failing].filter(passes), passing, member);
  }
});
