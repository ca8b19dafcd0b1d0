/*
 * Draws the bar between the tabs and the console and turns pointer and key movement into a new
 * console size in pixels. A press notes where the pointer and the size were, moves report sizes
 * through `onDrag`, and losing the pointer capture ends the drag with `onResize`. Arrow keys go
 * straight to `onResize`. The parent holds the size and must pass each dragged size back in.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import type { ConsoleDock } from '../../shell-state/operator-console';

export interface ConsoleDividerProps {
  dock: ConsoleDock;
  size: number;
  /** The size of the moment, while the pointer is down. */
  onDrag(size: number): void;
  onResize(size: number): void;
}

/** The smallest size to which the console and the tabs can be dragged. */
export const MIN_PANE_PX = 120;

const KEY_STEP_PX = 20;
const STEPS_BY_KEY: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-KEY_STEP_PX, 0],
  ArrowRight: [KEY_STEP_PX, 0],
  ArrowUp: [0, -KEY_STEP_PX],
  ArrowDown: [0, KEY_STEP_PX],
};

export function ConsoleDivider({ dock, size, onDrag, onResize }: ConsoleDividerProps) {
  const start = useRef<{ x: number; y: number; size: number }>(undefined);

  function press({ button, currentTarget, pointerId, clientX, clientY }: PointerEvent): void {
    if (button !== 0) return;
    // Capture keeps the moves coming when the pointer leaves the thin bar, and its loss is what
    // calls `release`.
    currentTarget.setPointerCapture(pointerId);
    start.current = { x: clientX, y: clientY, size };
    onDrag(size);
  }

  function move({ clientX, clientY }: PointerEvent): void {
    const from = start.current;
    // Measured from the press, not from the last move, so a pointer that overshoots a limit and
    // returns leaves no offset.
    if (from) onDrag(resized(dock, from.size, clientX - from.x, clientY - from.y));
  }

  function release(): void {
    start.current = undefined;
    // This is the `size` property, which equals the last dragged size because the parent has fed
    // it back.
    onResize(size);
  }

  function step({ key }: KeyboardEvent): void {
    const distance = STEPS_BY_KEY[key];
    if (distance) onResize(resized(dock, size, ...distance));
  }

  return (
    <hr
      className="orvel-console-divider"
      tabIndex={0}
      aria-label="Resize the console"
      aria-orientation={dock === 'bottom' ? 'horizontal' : 'vertical'}
      aria-valuenow={size}
      aria-valuemin={MIN_PANE_PX}
      aria-valuemax={maxSize(dock)}
      onPointerDown={press}
      onPointerMove={move}
      onLostPointerCapture={release}
      onKeyDown={step}
    />
  );
}

function resized(dock: ConsoleDock, size: number, rightPx: number, downPx: number): number {
  const growth = { bottom: -downPx, left: rightPx, right: -rightPx }[dock];
  // The minimum is applied last and wins in a tiny window. A right-docked console of 300 px grows
  // to 340 when the pointer moves 40 px to the left.
  return Math.max(MIN_PANE_PX, Math.min(size + growth, maxSize(dock)));
}

function maxSize(dock: ConsoleDock): number {
  const topSpacing = Number.parseInt(getComputedStyle(document.body).paddingTop, 10) || 0;
  return (dock === 'bottom' ? window.innerHeight - topSpacing : window.innerWidth) - MIN_PANE_PX;
}
