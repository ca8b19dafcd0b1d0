import assert from 'node:assert/strict';
import { test } from 'node:test';
import { page, settle } from '../../../test/support/dom';
import { inSortOrder, sortOrderAt } from './sort-order';

const itemsWith = (...orders: (number | undefined)[]) =>
  orders.map((sortOrder, index) => ({ id: String(index), sortOrder }));

test('an item stays wherever it is dropped, in both directions', () => {
  for (const isAscending of [false, true]) {
    const others = inSortOrder(itemsWith(100, 300, 200), isAscending);
    for (let position = 0; position <= others.length; position++) {
      const dropped = { id: 'dropped', sortOrder: sortOrderAt(position, others, isAscending) };
      assert.equal(inSortOrder([...others, dropped], isAscending).indexOf(dropped), position);
    }
  }
  assert.equal(page.document.querySelector('dialog'), null);
});

test('items without a sort order count as the smallest, and keep their order', () => {
  const items = itemsWith(undefined, 5, undefined, -5);
  const idsOf = (isAscending: boolean) =>
    inSortOrder(items, isAscending)
      .map(({ id }) => id)
      .join('');
  assert.deepEqual([idsOf(false), idsOf(true)], ['1302', '0231']);
});

test('the user is told when there is no room between two neighbours', async () => {
  assert.equal(sortOrderAt(1, itemsWith(7, 7), false), 7);
  await settle();
  assert.match(page.document.querySelector('dialog')?.textContent ?? '', /has converged/);
});
