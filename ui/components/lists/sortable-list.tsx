import {
  type ComponentProps,
  type CSSProperties,
  Fragment,
  type ReactNode,
  useEffect,
  useReducer,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import Sortable from 'sortablejs';
import type { Subscribable } from '../../../sdk/events/observable';
import { useLatest } from '../../base/hooks/use-latest';
import { useLiveValue } from '../../base/hooks/use-live-value';
import { dragEvents, endDragging, putBack, useAsBeforeDrag } from './dragging';
import { inSortOrder, type NewSortOrder, placeAt, type SortableItem } from './sort-order';

export interface SortableListProps<Item extends SortableItem> {
  items: readonly Item[] | Subscribable<readonly Item[]>;
  /** Draws an item: the outermost element must carry the item's id, and the drag handle the class `sortHandle`. */
  renderItem(props: { item: Item; listId: string; sortHandle: string }): ReactNode;
  /** The order of the list. Anything but "asc" puts larger sort orders first. */
  sortDirection?: string;
  dragHandleClassName?: string;
  /** Lists of the same group exchange items. */
  listsGroup?: string;
  /**
   * The moved item has its new `sortOrder` already; storing it is left to the owner. A drop where two items leave no room
   * calls this for each that makes some, and then for the dropped one.
   */
  onUpdate?(move: { items: Item[]; ixMoved: number[] }): void;
  /** Told of an item dropped in from another list of the group. When absent, none can be. */
  onAdd?(itemId: string, sortOrder: number): void;
  minHeight?: CSSProperties['minHeight'];
  paddingBottom?: CSSProperties['paddingBottom'];
  containerProps?: ComponentProps<'div'>;
}

const ANIMATION_MS = 100;
const STEPS_BY_KEY: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

/**
 * A list that the user reorders by dragging, or with the arrow keys on a handle that has the focus.
 *
 * @example
 * <SortableList
 *   items={tasks}
 *   onUpdate={({ items, ixMoved }) =>
 *     ixMoved.forEach((index) => save(items[index], { editedFields: ['sortOrder'] }))
 *   }
 *   renderItem={({ item, sortHandle }) => (
 *     <div id={item.id}>
 *       <button className={sortHandle} aria-label={`Move ${item.title} with the arrow keys`}>↕</button> {item.title}
 *     </div>
 *   )}
 * />
 */
export function SortableList<Item extends SortableItem>(props: SortableListProps<Item>) {
  const { renderItem, minHeight = '25px', paddingBottom = '10px', containerProps } = props;
  const [listId] = useState(() => `${Date.now()}_${Math.round(Math.random() * 100_000)}`);
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  const [spoken, setSpoken] = useState({ place: '', count: 0 });
  const container = useRef<HTMLDivElement>(null);
  const isAscending = props.sortDirection === 'asc';
  const latestItems = useLiveValue(props.items).value;
  const items = useAsBeforeDrag(inSortOrder(latestItems, isAscending));
  const sortHandle = props.dragHandleClassName ?? `sort-handle-${listId}`;
  const group = props.listsGroup ?? listId;

  function update(changes: readonly NewSortOrder<Item>[]): void {
    const changed = changes.flatMap(({ item, sortOrder }) => {
      // Somebody else may have changed it during the drag, or deleted it.
      const latestItem = latestItems.find(({ id }) => id === item.id);
      return latestItem ? Object.assign(latestItem, { sortOrder }) : [];
    });
    renderAgain();
    const list = inSortOrder(latestItems, isAscending);
    for (const item of changed) props.onUpdate?.({ items: list, ixMoved: [list.indexOf(item)] });
  }

  const latest = useLatest({
    acceptsItems: Boolean(props.onAdd),
    add(itemId: string, position: number): void {
      const { sortOrder, pushed } = placeAt(position, items, isAscending);
      update(pushed);
      props.onAdd?.(itemId, sortOrder);
    },
    /** Answers where the item is then: at an end of the list, it stays. */
    move(from: number, to: number): number {
      const item = items[from];
      if (!item || !items[to]) return from;
      const { sortOrder, pushed } = placeAt(to, items.toSpliced(from, 1), isAscending);
      update([...pushed, { item, sortOrder }]);
      return to;
    },
  });

  useEffect(() => {
    const list = container.current!;
    const handle = `.${CSS.escape(sortHandle)}`;
    const sortable = Sortable.create(list, {
      handle,
      animation: ANIMATION_MS,
      ...dragEvents,
      group: { name: group, put: () => latest.current.acceptsItems && [group] },
      onUpdate(drop) {
        putBack(drop);
        latest.current.move(drop.oldIndex ?? -1, drop.newIndex ?? -1);
      },
      onAdd(drop) {
        putBack(drop);
        if (drop.newIndex !== undefined) latest.current.add(drop.item.id, drop.newIndex);
      },
    });

    function moveByArrow(event: KeyboardEvent): void {
      const { target } = event;
      const step = STEPS_BY_KEY[event.key];
      if (!step || event.defaultPrevented) return;
      if (!(target instanceof Element && target.matches(handle))) return;
      event.preventDefault();
      const index = [...list.children].findIndex((child) => child.contains(target));
      const position = latest.current.move(index, index + step) + 1;
      const place = `${position} of ${list.children.length}`;
      setSpoken(({ count }) => ({ place, count: count + 1 }));
    }

    list.addEventListener('keydown', moveByArrow);
    return () => {
      list.removeEventListener('keydown', moveByArrow);
      endDragging(sortable);
    };
  }, [group, sortHandle, latest]);

  return (
    <div
      {...containerProps}
      ref={container}
      id={listId}
      style={{ minHeight, paddingBottom, ...containerProps?.style }}
    >
      {items.map((item) => (
        <Fragment key={item.id}>{renderItem({ item, listId, sortHandle })}</Fragment>
      ))}
      <SpokenPlace {...spoken} />
    </div>
  );
}

/**
 * Has a screen reader say where the arrow keys have moved an item. Lies at the end of the page: in the list, it would
 * count as an item, and beside it could lengthen what scrolls.
 */
function SpokenPlace({ place, count }: { place: string; count: number }) {
  return createPortal(
    <div className="visually-hidden" aria-live="polite">
      {/* A new element each time, or the same place would not be said again. */}
      <span key={count}>{place}</span>
    </div>,
    document.body,
  );
}
