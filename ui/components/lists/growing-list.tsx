import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useOnScreen } from '../../base/hooks/use-on-screen';

export interface GrowingListProps<Item> {
  items: readonly Item[];
  className?: string;
  children(item: Item): ReactNode;
}

const STEP = 40;

/** For items that are all at hand and may be thousands: it draws more as the user nears the end. */
export function GrowingList<Item>({ items, className, children }: GrowingListProps<Item>) {
  const [count, setCount] = useState(STEP);
  return (
    <>
      <div className={className}>{items.slice(0, count).map((item) => children(item))}</div>
      {count < items.length && <ListEnd key={count} onSeen={() => setCount(count + STEP)} />}
    </>
  );
}

/** It lies over the last rows, so that the next ones are there before scrolling or tabbing needs them. */
export function ListEnd({ onSeen }: { onSeen(): void }) {
  const marker = useRef<HTMLDivElement>(null);
  const isSeen = useOnScreen(marker);
  useEffect(() => {
    if (isSeen) onSeen();
  }, [isSeen, onSeen]);
  return <div ref={marker} className="invisible" style={{ height: 400, marginTop: -400 }} />;
}
