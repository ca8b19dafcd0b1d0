import { type FocusEvent, useCallback, useEffect, useRef, useState } from 'react';
import { stepFocus } from '../step-focus';

const MENU_BUTTONS = '.dropdown-menu button:enabled';
const STEPS_BY_KEY: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** A menu or popover that its owner draws. `rootProps` go on an element around both the button and the surface. */
export function useDropdown() {
  const [isOpen, setIsOpen] = useState(false);
  const root = useRef<HTMLDivElement>(null);
  const toggle = useRef<HTMLButtonElement>(null);

  const close = useCallback(() => {
    setIsOpen(false);
    toggle.current?.focus();
  }, []);

  useEffect(() => {
    if (!isOpen) return;
    const listening = new AbortController();
    // Captured, since the CSS framework's script fails on these keys in a menu that it did not open.
    const options = { capture: true, signal: listening.signal };
    window.addEventListener(
      'keydown',
      (event) => {
        const step = STEPS_BY_KEY[event.key];
        if (step) stepFocus(root.current?.querySelectorAll<HTMLElement>(MENU_BUTTONS), step);
        else if (event.key === 'Escape') close();
        else return;
        event.preventDefault();
        event.stopPropagation();
      },
      options,
    );
    window.addEventListener(
      'mousedown',
      (event) => root.current && !event.composedPath().includes(root.current) && setIsOpen(false),
      options,
    );
    return () => listening.abort();
  }, [isOpen, close]);

  function onBlur({ currentTarget, relatedTarget }: FocusEvent): void {
    if (relatedTarget && !currentTarget.contains(relatedTarget)) setIsOpen(false);
  }

  return {
    isOpen,
    close,
    rootProps: { ref: root, onBlur },
    toggleProps: { ref: toggle, 'aria-expanded': isOpen, onClick: () => setIsOpen(!isOpen) },
  };
}
