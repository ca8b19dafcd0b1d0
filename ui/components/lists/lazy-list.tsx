import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react';
import { DEFAULT_SCROLL_THRESHOLD, type LoadMore, usePages } from './use-pages';

export interface LazyListProps<Item> {
  loadMore: LoadMore<Item>;
  renderItems(items: Item[]): ReactNode;
  /** Chooses which of the loaded items are shown. */
  filterItems?(items: Item[]): Item[];
  /** A change restarts the list. */
  resetTrigger?: unknown;
  /** The part of the list, from 0 to 1, that the user scrolls past before the next page loads. */
  scrollThreshold?: number;
  loadingIndicator?: ReactNode;
  endOfList?: ReactNode;
  /** Stands in its place when there are no items. */
  emptyList?: ReactNode;
  lazyListStyle?: CSSProperties;
}

const FILL_COUNT = 50;

/** A list that loads its first screenful, and more as the user scrolls down. */
export function LazyList<Item>({
  renderItems,
  scrollThreshold = DEFAULT_SCROLL_THRESHOLD,
  loadingIndicator = <div className="text-center text-body-secondary">loading...</div>,
  endOfList = <div className="text-center text-body-secondary fst-italic">end of list</div>,
  emptyList = endOfList,
  lazyListStyle,
  ...paging
}: LazyListProps<Item>) {
  const wrapper = useRef<HTMLDivElement>(null);
  const { pages, shownItems, status } = usePages({ ...paging, fillCount: FILL_COUNT });

  // Listens on the document: the wrapper may scroll, anything around it, or the page.
  useEffect(() => {
    function loadWhenFarDown({ target }: Event): void {
      const scroller = target instanceof Element ? target : document.documentElement;
      if (!scroller.contains(wrapper.current) || !wrapper.current?.offsetHeight) return;
      const { scrollTop, clientHeight, scrollHeight } = scroller;
      const seenHeight = Math.ceil(scrollTop) + clientHeight;
      if (seenHeight >= scrollThreshold * scrollHeight) void pages.loadNext();
    }
    document.addEventListener('scroll', loadWhenFarDown, true);
    return () => document.removeEventListener('scroll', loadWhenFarDown, true);
  }, [pages, scrollThreshold]);

  return (
    <div ref={wrapper} id="scrollableDiv" style={lazyListStyle}>
      {renderItems(shownItems)}
      {status === 'loading' && loadingIndicator}
      {status === 'ended' && (shownItems.length > 0 ? endOfList : emptyList)}
    </div>
  );
}
