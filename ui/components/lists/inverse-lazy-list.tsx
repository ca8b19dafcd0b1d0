import { type CSSProperties, type ReactNode, type Ref, useImperativeHandle } from 'react';
import { LoadingIndicator } from '../loading-indicator';
import { DEFAULT_SCROLL_THRESHOLD, type LoadMore, usePages } from './use-pages';

export interface InverseLazyListProps<Item> {
  /** Loads the next older page after the items so far, which come newest first. */
  loadMore: LoadMore<Item>;
  /** Gets the items newest first. The first element that it gives shows at the bottom. */
  renderItems(items: Item[]): ReactNode;
  /** Receives a function that adds an item at the newest end. */
  prependRef?: Ref<(item: Item) => void>;
  /** The element id of the scrolling container. */
  scrollableId: string;
  style?: CSSProperties;
  loadingIndicator?: ReactNode;
}

const FILL_COUNT = 20;

/**
 * A history that opens at its newest item, at the bottom, and loads older ones as the user
 * scrolls up.
 *
 * @example
 * <InverseLazyList
 *   scrollableId="messages"
 *   style={{ height: 400 }}
 *   loadMore={(messages) => messagesBefore(messages.at(-1))}
 *   renderItems={(messages) => messages.map(({ id, text }) => <p key={id}>{text}</p>)}
 * />
 */
export function InverseLazyList<Item>({
  loadMore,
  renderItems,
  prependRef,
  scrollableId,
  style,
  loadingIndicator = (
    <div className="text-center">
      <LoadingIndicator />
    </div>
  ),
}: InverseLazyListProps<Item>) {
  const { pages, shownItems, status } = usePages({ loadMore, fillCount: FILL_COUNT });
  useImperativeHandle(prependRef, () => (item: Item) => pages.prepend(item), [pages]);

  return (
    <div
      id={scrollableId}
      style={{ display: 'flex', flexDirection: 'column-reverse', overflow: 'auto', ...style }}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: so that the keyboard can scroll it
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        // A reversed column counts its scroll position downwards from 0.
        const seenHeight = clientHeight - scrollTop;
        if (seenHeight >= DEFAULT_SCROLL_THRESHOLD * scrollHeight) void pages.loadNext();
      }}
    >
      <div className="d-flex flex-column-reverse flex-shrink-0">
        {renderItems(shownItems)}
        {status === 'loading' && loadingIndicator}
      </div>
    </div>
  );
}
