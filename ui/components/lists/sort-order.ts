import { tell } from '../../base/message-boxes';

export interface SortableItem {
  /** The item's own id, and the element id of what `renderItem` draws for it. */
  id: string;
  sortOrder?: number;
}

const END_GAP = 10_000;
const CONVERGED_TEXT =
  'sort order has converged to the same number in this area.  Try moving items to the top or bottom of the list to fix it';

/** An item without a sort order counts as the smallest. */
export function inSortOrder<Item extends SortableItem>(
  items: readonly Item[],
  isAscending: boolean,
): Item[] {
  const orderOf = ({ sortOrder }: Item) => sortOrder ?? -Number.MAX_VALUE;
  return items.toSorted((a, b) => (orderOf(a) - orderOf(b)) * (isAscending ? 1 : -1));
}

/** The sort order that puts an item at `position` among the others, which are in their order. */
export function sortOrderAt(
  position: number,
  others: readonly SortableItem[],
  isAscending: boolean,
): number {
  const now = Date.now();
  if (position === 0) return isAscending ? (others[0]?.sortOrder ?? now) - END_GAP : now;
  if (position >= others.length) {
    return (others.at(-1)?.sortOrder ?? now) + (isAscending ? END_GAP : -END_GAP);
  }
  const [before, after] = [others[position - 1]?.sortOrder, others[position]?.sortOrder];
  const larger = (isAscending ? after : before) ?? now;
  const smaller = (isAscending ? before : after) ?? Number.MIN_VALUE;
  if (larger === smaller) void tell(CONVERGED_TEXT);
  return larger - (larger - smaller) / 2;
}
