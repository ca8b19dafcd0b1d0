import { type RefObject, useLayoutEffect } from 'react';

/** Keeps the keyboard away from what a dialog covers. A modal of the browser's own would lock the menu bar too. */
export function useInertSiblings(dialog: RefObject<Element | null>): void {
  useLayoutEffect(() => {
    const covered = [...(dialog.current?.parentElement?.children ?? [])].filter(
      (element) => element !== dialog.current && !element.hasAttribute('inert'),
    );
    for (const element of covered) element.setAttribute('inert', '');
    return () => {
      for (const element of covered) element.removeAttribute('inert');
    };
  }, [dialog]);
}
