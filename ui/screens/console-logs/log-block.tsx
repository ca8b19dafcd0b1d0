import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';

export interface LogBlockProps {
  scrollArea: RefObject<Element | null>;
  estimatedHeightPx: number;
  draw(): ReactNode;
}

/** Far enough that scrolling meets no blank, and that an opened section stays open meanwhile. */
const DRAWN_WITHIN_PX = 3000;

/**
 * Some rows, or far from sight only the room that they take. A drawn row costs about 18 KB, and
 * the screen may follow new ones for days.
 */
export function LogBlock({ scrollArea, estimatedHeightPx, draw }: LogBlockProps) {
  const element = useRef<HTMLDivElement>(null);
  // A hidden window gets no reports, so what it drew would never be taken away.
  const [room, setRoom] = useState<{ heightPx?: number } | undefined>(
    document.hidden ? {} : undefined,
  );

  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver(
      (reports) => {
        for (const { isIntersecting, boundingClientRect } of reports) {
          setRoom(isIntersecting ? undefined : { heightPx: boundingClientRect.height });
        }
      },
      { root: scrollArea.current, rootMargin: `${DRAWN_WITHIN_PX}px 0px` },
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [scrollArea]);

  return (
    <div ref={element} style={room && { height: room.heightPx ?? estimatedHeightPx }}>
      {!room && draw()}
    </div>
  );
}
