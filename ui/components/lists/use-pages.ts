import { useEffect, useMemo } from 'react';
import { observable } from '../../../sdk/events/observable';
import { useLatest } from '../../base/hooks/use-latest';
import { useObservable } from '../../base/hooks/use-observable';

/** Loads the page after the items so far. An empty page is the end. */
export type LoadMore<Item> = (items: Item[]) => Promise<Item[]>;

export interface PagesState<Item> {
  items: Item[];
  status: 'idle' | 'loading' | 'failed' | 'ended';
}

/** The part of a list's height that the user scrolls past before the next page loads. */
export const DEFAULT_SCROLL_THRESHOLD = 0.8;

/** Items that load page by page, one page at a time. */
export class Pages<Item> {
  readonly state = observable<PagesState<Item>>({ items: [], status: 'idle' });
  readonly #loadMore: LoadMore<Item>;

  constructor(loadMore: LoadMore<Item>) {
    this.#loadMore = loadMore;
  }

  async loadNext(): Promise<void> {
    const { items, status } = this.state();
    if (status === 'loading' || status === 'ended') return;
    this.state({ items, status: 'loading' });
    try {
      const page = await this.#loadMore(items);
      this.state({
        items: [...this.state().items, ...page],
        status: page.length > 0 ? 'idle' : 'ended',
      });
    } catch (error) {
      console.error('Could not load more of the list:', error);
      this.state({ ...this.state(), status: 'failed' });
    }
  }

  prepend(item: Item): void {
    const { items, status } = this.state();
    this.state({ items: [item, ...items], status });
  }
}

export interface PagesOptions<Item> {
  loadMore: LoadMore<Item>;
  /** Pages load by themselves until this many items are shown. */
  fillCount: number;
  filterItems?(items: Item[]): Item[];
  /** A change starts afresh, and what was asked for before it is never shown. */
  resetTrigger?: unknown;
}

export function usePages<Item>({
  loadMore,
  fillCount,
  filterItems,
  resetTrigger,
}: PagesOptions<Item>) {
  const latestLoadMore = useLatest(loadMore);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the trigger's only use is to renew this
  const pages = useMemo(
    () => new Pages<Item>((items) => latestLoadMore.current(items)),
    [resetTrigger],
  );
  const [{ items, status }] = useObservable(pages.state);
  const shownItems = filterItems ? filterItems(items) : items;

  // Fills the screen. After a failure only a scroll asks again, or it would repeat without end.
  useEffect(() => {
    if (status === 'idle' && shownItems.length < fillCount) void pages.loadNext();
  });

  return { pages, shownItems, status };
}
