/*
 * Runs the follow hook on a rendered element with a mocked timer and a mocked `scrollTo`, so that
 * only the decision to scroll is checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { render, renderHook } from '../../../test/support/dom';
import { useFollowNewest } from './follow-newest';

test('a burst of rows pulls the view to the newest end once, and only from within 40 pixels', async (context) => {
  const { container: area } = await render(null);
  const { current: beforeRow } = await renderHook(useFollowNewest, { current: area });
  const scrolling = context.mock.method(area, 'scrollTo', () => {}).mock;
  context.mock.timers.enable({ apis: ['setTimeout'] });
  for (const [offset, scrollCount] of [
    [0, 0],
    [-40, 1],
    [-41, 0],
    [-1, 1],
  ] as const) {
    // The same hook instance serves all offsets, so the calls of the previous round must be
    // forgotten. The tick of 100 ms also ends its pending state.
    scrolling.resetCalls();
    area.scrollTop = offset;
    beforeRow();
    beforeRow();
    context.mock.timers.tick(100);
    assert.equal(scrolling.callCount(), scrollCount, `at ${offset}`);
  }
});
