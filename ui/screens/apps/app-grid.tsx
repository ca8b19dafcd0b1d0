/*
 * Draws one section of tiles as a list and, when onMove is given, lets the user reorder them with
 * Sortable. A drop only reports the two indexes; the new order has to come back from the parent as
 * new children.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import Sortable from 'sortablejs';
import { useLatest } from '../../base/hooks/use-latest';
import { dragEvents, endDragging, putBack, useAsBeforeDrag } from '../../components/lists/dragging';
import type { SectionName } from './home-sections';

export interface AppGridProps {
  section: SectionName;
  label: string;
  /** Called after a drag. When absent, the tiles cannot be dragged. */
  onMove?(from: number, to: number): void;
  children: ReactNode;
}

export function AppGrid({ section, label, onMove, children }: AppGridProps) {
  const grid = useRef<HTMLUListElement>(null);
  // Read through a ref at the time of the drop, so a new callback on each render does not tear
  // down and rebuild Sortable.
  const latestOnMove = useLatest(onMove);
  const isSortable = onMove !== undefined;
  const drawn = useAsBeforeDrag(children);

  useEffect(() => {
    if (!isSortable || !grid.current) return;
    const sortable = Sortable.create(grid.current, {
      draggable: '.orvel-app-tile-wrap',
      filter: '.orvel-app-edit-badge',
      preventOnFilter: false,
      animation: 150,
      ...dragEvents,
      // A finger that moves at once means to scroll.
      delay: 150,
      delayOnTouchOnly: true,
      onUpdate(drop) {
        // Sortable has moved the element in the DOM itself, but React owns the order of these
        // nodes. So this comes before the report. Dragging the first tile to third place reports 0
        // and 2.
        putBack(drop);
        latestOnMove.current?.(drop.oldIndex ?? 0, drop.newIndex ?? 0);
      },
    });
    return () => endDragging(sortable);
  }, [isSortable, latestOnMove]);

  return (
    <ul
      ref={grid}
      className={`orvel-apps-grid orvel-apps-grid-${section} list-unstyled mb-0`}
      aria-label={label}
    >
      {drawn}
    </ul>
  );
}
