/** A tile's rectangle or a pointer's position, in window pixels. */
export type AppMenuAnchor =
  { rect: Pick<DOMRect, 'left' | 'right' | 'top'> } | { x: number; y: number };

export interface MenuPosition {
  left: number;
  top: number;
}

type Size = Pick<DOMRect, 'width' | 'height'>;

const MARGIN_PX = 8;
const GAP_PX = 6;

/** Places a menu at the pointer, or on the side of the tile that has room; always inside the window. */
export function placeMenu(anchor: AppMenuAnchor, menu: Size, room: Size): MenuPosition {
  const maxLeft = room.width - menu.width - MARGIN_PX;
  const maxTop = room.height - menu.height - MARGIN_PX;
  const inside = (left: number, top: number) => ({
    left: Math.max(MARGIN_PX, Math.min(left, maxLeft)),
    top: Math.max(MARGIN_PX, Math.min(top, maxTop)),
  });
  if (!('rect' in anchor)) return inside(anchor.x, anchor.y);

  const { left, right, top } = anchor.rect;
  if (right + GAP_PX <= maxLeft) return inside(right + GAP_PX, top);
  const leftOfTile = left - menu.width - GAP_PX;
  return inside(leftOfTile >= MARGIN_PX ? leftOfTile : left, top);
}
