import { type ComponentProps, type PointerEvent, useEffect, useState } from 'react';
import type { AppMenuAnchor } from './place-menu';

export interface TileGestures {
  /** While true, a click opens the menu. */
  isEditing: boolean;
  /** While true, a resting finger starts a drag and opens no menu. */
  isDraggable: boolean;
  open(): void;
  openMenu(anchor: AppMenuAnchor, refocus?: HTMLElement): void;
}

const LONG_PRESS_MS = 500;
const LONG_PRESS_SLACK_PX = 10;

/** The handlers of a tile's button, which tell a click from the ways to ask for its menu. */
export function useTileGestures(gestures: TileGestures): ComponentProps<'button'> {
  const { isEditing, isDraggable, open, openMenu } = gestures;
  const [press] = useState({ x: 0, y: 0, timer: 0, isTouch: false, hasOpenedMenu: false });
  const cancelLongPress = () => window.clearTimeout(press.timer);
  useEffect(() => () => window.clearTimeout(press.timer), [press]);

  function openMenuBeside(tile: HTMLElement): void {
    openMenu({ rect: tile.getBoundingClientRect() }, tile);
  }

  /** Opens the menu once: our timer and the platform's own long press may both report the same press. */
  function finishLongPress(tile: HTMLElement): void {
    if (press.hasOpenedMenu) return;
    press.hasOpenedMenu = true;
    openMenu({ rect: tile.getBoundingClientRect() });
  }

  function startPress({ currentTarget, clientX, clientY, pointerType }: PointerEvent<HTMLElement>) {
    cancelLongPress();
    const isTouch = pointerType === 'touch';
    Object.assign(press, { x: clientX, y: clientY, isTouch, hasOpenedMenu: false });
    if (!isTouch || isDraggable) return;
    press.timer = window.setTimeout(() => finishLongPress(currentTarget), LONG_PRESS_MS);
  }

  return {
    onPointerDown: startPress,
    onPointerMove({ clientX, clientY }) {
      if (Math.hypot(clientX - press.x, clientY - press.y) > LONG_PRESS_SLACK_PX) cancelLongPress();
    },
    onPointerUp: cancelLongPress,
    onPointerCancel: cancelLongPress,
    onPointerLeave: cancelLongPress,
    onClick({ currentTarget, detail }) {
      const endsLongPress = press.hasOpenedMenu && detail > 0; // a key's click counts none
      press.hasOpenedMenu = false;
      if (endsLongPress) return;
      if (isEditing) openMenuBeside(currentTarget);
      else open();
    },
    onContextMenu(event) {
      event.preventDefault();
      cancelLongPress();
      if (!press.isTouch) openMenu({ x: event.clientX, y: event.clientY });
      else if (!isDraggable) finishLongPress(event.currentTarget);
    },
    onKeyDown(event) {
      if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
      event.preventDefault();
      openMenuBeside(event.currentTarget);
    },
  };
}
