import { type MouseEvent, useLayoutEffect, useRef } from 'react';

/** In less, nobody sees that a list has moved and holds back a press that is under way. */
const UNSEEN_MS = 500;

/**
 * Gives an `onClickCapture` for what holds a live list, which keeps from its buttons a click that was aimed at the row
 * that stood there a moment ago. A key's press goes to the button that has the focus, which moves along.
 */
export function useMovingList(rowIds: readonly string[]): (event: MouseEvent) => void {
  const order = rowIds.join();
  const last = useRef({ order, movedAt: Number.NEGATIVE_INFINITY });
  useLayoutEffect(() => {
    const { order: before, movedAt } = last.current;
    // What comes or goes at the end moves no other row.
    const isInPlace = order.startsWith(before) || before.startsWith(order);
    last.current = { order, movedAt: isInPlace ? movedAt : performance.now() };
  }, [order]);
  return (event) => {
    const isByPointer = event.detail > 0;
    if (isByPointer && event.timeStamp < last.current.movedAt + UNSEEN_MS) event.stopPropagation();
  };
}
