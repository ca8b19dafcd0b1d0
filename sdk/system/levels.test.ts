/*
 * Pins how numbers become labels and how untyped input becomes a level.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getAccessLevelLabel, getRoleLabel, resolveAccessLevel } from './levels';

test('a value between two steps is named after the lower one', () => {
  // -5 lies below the lowest step and gets the fallback 'None', without a plus; 50 lies above
  // Writer's 40.
  assert.deepEqual([-5, 40, 50, 100].map(getRoleLabel), ['None', 'Writer', 'Writer+', 'Founder']);
  assert.deepEqual([1, 100].map(getAccessLevelLabel), ['None+', 'Self']);
});

test('an access level is kept in range, and nonsense asks for the most', () => {
  // -3 and 150 are clamped; 2.5, '20' and null become the default, 100.
  assert.deepEqual(
    [35, -3, 150, 2.5, '20', null].map(resolveAccessLevel),
    [35, 0, 100, 100, 100, 100],
  );
});
