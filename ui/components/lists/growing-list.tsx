import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useOnScreen } from '../../base/hooks/use-on-screen';

export interface GrowingListProps<Item> {
  items: readonly Item[];
  className?: string;
  children(item: Item): ReactNode;
}

const STEP = 40;

/** Draws more of thousands of items as the user nears the end of those drawn so far. */
export function GrowingList<Item>({ items, className, children }: GrowingListProps<Item>) {
  const { shown, end } = useGrowingItems(items);
  return (
    <>
      <div className={className}>{shown.map((item) => children(item))}</div>
      {end}
    </>
  );
}

/** The items to draw so far. `end` goes after them, and adds more when it comes into view. */
export function useGrowingItems<Item>(items: readonly Item[], step = STEP) {
  const [count, setCount] = useState(step);
  const end = count < items.length && <ListEnd key={count} onSeen={() => setCount(count + step)} />;
  return { shown: items.slice(0, count), end };
}

/** A marker over the last rows. Once it is seen, the next ones are drawn, before scrolling or tabbing needs them. */
function ListEnd({ onSeen }: { onSeen(): void }) {
  const marker = useRef<HTMLDivElement>(null);
  const isSeen = useOnScreen(marker);
  useEffect(() => {
    if (isSeen) onSeen();
  }, [isSeen, onSeen]);
  return <div ref={marker} className="invisible" style={{ height: 400, marginTop: -400 }} />;
}
