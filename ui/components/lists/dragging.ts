import { useRef } from 'react';
import type Sortable from 'sortablejs';
import type { SortableEvent } from 'sortablejs';
import { observable } from '../../../sdk/events/observable';
import { useObservable } from '../../base/hooks/use-observable';

const isDragging = observable(false);

/** For each list that can be dragged in. */
export const dragEvents: Sortable.Options = {
  onStart: () => isDragging(true),
  onEnd: () => isDragging(false),
};

/** Ends a list's dragging, also amid a drag. */
export function endDragging(sortable: Sortable): void {
  sortable.destroy();
  isDragging(false);
}

/** The latest value, or during a drag the one before it: React must not draw elements anew that the drag has moved. */
export function useAsBeforeDrag<Value>(latest: Value): Value {
  const [isKept] = useObservable(isDragging);
  const drawn = useRef(latest);
  if (!isKept) drawn.current = latest;
  return drawn.current;
}

/** Undoes what dragging did to the page: React must find its elements where it left them. */
export function putBack({ item, from, oldIndex = 0 }: SortableEvent): void {
  item.remove();
  from.insertBefore(item, from.children[oldIndex] ?? null);
}
