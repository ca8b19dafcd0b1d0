import { type RefObject, useEffect, useState } from 'react';

/** Whether any pixel of the element that `ref` held at mount is in the viewport. */
export function useOnScreen(ref: RefObject<Element | null>): boolean {
  const [isOnScreen, setIsOnScreen] = useState(false);
  const [firstRef] = useState(ref);
  useEffect(() => {
    if (!firstRef.current) return;
    const observer = new IntersectionObserver((reports) => {
      for (const { isIntersecting } of reports) setIsOnScreen(isIntersecting);
    });
    observer.observe(firstRef.current);
    return () => observer.disconnect();
  }, [firstRef]);
  return isOnScreen;
}
