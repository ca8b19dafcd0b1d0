import { type RefObject, useLayoutEffect } from 'react';

/**
 * Keeps the keyboard away from what a dialog covers. The browser's own modal dialog would also
 * lock the menu bar, which is drawn in the page.
 */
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
