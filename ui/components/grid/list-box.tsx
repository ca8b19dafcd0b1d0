import {
  type CSSProperties,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useState,
} from 'react';
import { createPortal } from 'react-dom';

export interface ListBoxProps {
  id: string;
  label: string;
  anchor: RefObject<HTMLElement | null>;
  children: ReactNode;
}

const EDGE_GAP_PX = 8;
const LEAST_ROOM_BELOW_PX = 140;

/** A combobox's list. It lies at the end of the page, where no scrolling container can clip it. */
export function ListBox({ id, label, anchor, children }: ListBoxProps) {
  const [placement, setPlacement] = useState<CSSProperties>();

  useLayoutEffect(() => {
    const place = () => anchor.current && setPlacement(placeBeside(anchor.current));
    place();
    window.addEventListener('resize', place);
    window.addEventListener('scroll', place, true);
    return () => {
      window.removeEventListener('resize', place);
      window.removeEventListener('scroll', place, true);
    };
  }, [anchor]);

  return createPortal(
    <div
      id={id}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className="orvel-autocomplete-list dropdown-menu show shadow"
      style={placement}
      onMouseDown={(event) => event.preventDefault()} // the focus stays in the input
    >
      {children}
    </div>,
    document.body,
  );
}

function placeBeside(anchor: HTMLElement): CSSProperties {
  const { left, width, top, bottom } = anchor.getBoundingClientRect();
  const roomBelow = window.innerHeight - bottom - EDGE_GAP_PX;
  if (roomBelow >= LEAST_ROOM_BELOW_PX)
    return { left, width, top: bottom, maxHeight: heightIn(roomBelow) };
  const maxHeight = heightIn(top - EDGE_GAP_PX);
  // Held by its lower edge, or a short list would hang in the air far above its input.
  const lowerEdge = Math.max(EDGE_GAP_PX, top - maxHeight) + maxHeight;
  return { left, width, top: lowerEdge, maxHeight, translate: '0 -100%' };
}

function heightIn(roomPx: number): number {
  return Math.min(240, Math.max(100, roomPx));
}
