import { type RefObject, useCallback, useRef } from 'react';

export const FOLLOW_NEWEST_PX = 40;
const FOLLOW_DELAY_MS = 100;

/** Whether the newest rows are in view. The area grows upwards: its offset is 0 there, and negative above. */
export function isAtNewestEnd(area: Pick<Element, 'scrollTop'> | null | undefined): boolean {
  return !area || Math.abs(area.scrollTop) <= FOLLOW_NEWEST_PX;
}

/** Answers what to call before a row is added, so that a view at the newest end stays there. */
export function useFollowNewest(area: RefObject<Element | null>): () => void {
  const isPending = useRef(false);
  return useCallback(() => {
    // At the very end the browser keeps the view there by itself. A timer would only pull back a
    // user who begins to scroll meanwhile, and under a steady stream of rows would do so each time.
    if (isPending.current || !area.current?.scrollTop || !isAtNewestEnd(area.current)) return;
    isPending.current = true;
    setTimeout(() => {
      isPending.current = false;
      area.current?.scrollTo({ top: 0, behavior: 'smooth' });
    }, FOLLOW_DELAY_MS);
  }, [area]);
}
