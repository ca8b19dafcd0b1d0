/*
 * Checks the sort orders given to a dropped item by sorting again with them, in both directions
 * and at each position, and then by exact numbers for one list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inSortOrder, placeAt, type SortableItem } from './sort-order';

const itemsWith = (...orders: (number | undefined)[]): SortableItem[] =>
  orders.map((sortOrder, index) => ({ id: String(index), sortOrder }));

test('an item stays wherever it is dropped, and the others keep their order', () => {
  const later = Date.now() + 60_000; // the clock of whoever dropped that one is ahead
  // Covers empty, distinct, equal and absent orders, and neighbours so close that no number fits
  // between them.
  const lists = [
    itemsWith(),
    itemsWith(100, 300, 200, later),
    itemsWith(300, 200, 200, 200, 100),
    itemsWith(0, 0, 0, 0),
    itemsWith(undefined, undefined, undefined),
    itemsWith(5, undefined, -5, undefined, -5),
    itemsWith(3, 1 + 2 * Number.EPSILON, 1 + Number.EPSILON, 1),
  ];
  for (const isAscending of [false, true]) {
    for (const others of lists.map((items) => inSortOrder(items, isAscending))) {
      // The last position, equal to the length, is a drop after all the others.
      for (let position = 0; position <= others.length; position++) {
        const { sortOrder, pushed } = placeAt(position, others, isAscending);
        const dropped = { id: 'dropped', sortOrder };
        // Applies the pushed orders as an owner would store them, before sorting again.
        const changedById = new Map(pushed.map(({ item, sortOrder }) => [item.id, sortOrder]));
        const stored = [dropped, ...others].map(({ id, sortOrder }) => ({
          id,
          sortOrder: changedById.get(id) ?? sortOrder,
        }));
        assert.deepEqual(
          inSortOrder(stored, isAscending).map(({ id }) => id),
          others.map(({ id }) => id).toSpliced(position, 0, 'dropped'),
          `${position} of ${JSON.stringify(others)}`,
        );
      }
    }
  }
});

test('only those that leave no room get another sort order', () => {
  const others = itemsWith(400, 330, 90, 90, 90, undefined);
  const placed = [2, 3, 4, 5, 6].map((position) => {
    const { sortOrder, pushed } = placeAt(position, others, false);
    return [sortOrder, ...pushed.map(({ sortOrder }) => sortOrder)];
  });
  // At position 3 the item must exceed one 90 and stay below another, so that one moves too: two
  // numbers split 90 to 330 in steps of 80, giving 170 and 250. At 4, two move, listed farthest
  // first.
  assert.deepEqual(placed, [[210], [170, 250], [150, 270, 210], [45], [30, 60]]);
});
