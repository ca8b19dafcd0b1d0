export interface SortableItem {
  /** The item's own id, and the element id of what `renderItem` draws for it. */
  id: string;
  sortOrder?: number;
}

export interface NewSortOrder<Item extends SortableItem> {
  item: Item;
  sortOrder: number;
}

const END_GAP = 10_000;

/** An item without a sort order counts as the smallest. */
export function inSortOrder<Item extends SortableItem>(
  items: readonly Item[],
  isAscending: boolean,
): Item[] {
  const orderOf = ({ sortOrder }: Item) => sortOrder ?? -Number.MAX_VALUE;
  return items.toSorted((a, b) => (orderOf(a) - orderOf(b)) * (isAscending ? 1 : -1));
}

/**
 * The sort order that puts an item at `position` among the others, which are in their order, and new ones for those that
 * make room: people who were apart have given equal ones, and imported items may have none.
 */
export function placeAt<Item extends SortableItem>(
  position: number,
  others: readonly Item[],
  isAscending: boolean,
): { sortOrder: number; pushed: NewSortOrder<Item>[] } {
  const smaller = others[isAscending ? position - 1 : position];
  const larger = isAscending ? others.slice(position) : others.slice(0, position).reverse();
  const sortOrders = sortOrdersAbove(smaller, larger);
  const pushed = larger
    .slice(0, sortOrders.length - 1)
    .map((item, index) => ({ item, sortOrder: sortOrders[index + 1]! }))
    .reverse(); // the farthest first, so that none passes another
  return { sortOrder: sortOrders[0]!, pushed };
}

/** Sort orders for an item just above `smaller`, and for as many of the `larger` ones as must change, nearest first. */
function sortOrdersAbove(
  smaller: SortableItem | undefined,
  larger: readonly SortableItem[],
): number[] {
  const nearest = larger[0]?.sortOrder;
  if (!smaller && nearest !== undefined) return [nearest - END_GAP];
  const floor = smaller?.sortOrder ?? Number.MIN_VALUE;
  for (const [changedCount, { sortOrder: ceiling = floor }] of larger.entries()) {
    if (ceiling <= floor) continue;
    const sortOrders = numbersBetween(floor, ceiling, changedCount + 1);
    if (isRising([floor, ...sortOrders, ceiling])) return sortOrders;
  }
  const now = Date.now();
  const top = now > floor ? now : floor + END_GAP; // whoever dropped that one has a clock that is ahead
  return [...numbersBetween(floor, top, larger.length), top];
}

function numbersBetween(low: number, high: number, count: number): number[] {
  const gap = (high - low) / (count + 1);
  return Array.from({ length: count }, (_, index) => high - gap * (count - index));
}

/** False where the numbers lie so close that some have been rounded to the same one. */
function isRising(numbers: readonly number[]): boolean {
  return numbers.every((number, index) => index === 0 || number > numbers[index - 1]!);
}
