import { type ReactNode, useLayoutEffect, useRef } from 'react';

export interface BusyFormProps {
  /** True while the form's controls are disabled for the work that a submit began. */
  isBusy: boolean;
  onSubmit(): void;
  children: ReactNode;
}

/** A form whose control gets the focus back after the work, so that Enter can try again. */
export function BusyForm({ isBusy, onSubmit, children }: BusyFormProps) {
  const focusedAtSubmit = useRef<Element>(null);

  // Runs before the outcome is painted: an Enter that answers it at once would go nowhere.
  useLayoutEffect(() => {
    if (!isBusy && focusedAtSubmit.current instanceof HTMLElement) focusedAtSubmit.current.focus();
  }, [isBusy]);

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        focusedAtSubmit.current = document.activeElement;
        onSubmit();
      }}
    >
      {children}
    </form>
  );
}
