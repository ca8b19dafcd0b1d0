import { type ComponentProps, type RefObject, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useInertSiblings } from '../../base/hooks/use-inert-siblings';
import { stepFocus } from '../../base/step-focus';

export interface AppsDialogProps extends ComponentProps<'div'> {
  backdropClassName: string;
  /** Called on Escape and on a press on the backdrop. */
  onDismiss(): void;
  initialFocusRef: RefObject<HTMLElement | null>;
  /** Takes the focus at the end, if what had it before is gone. */
  fallbackFocusRef?: RefObject<HTMLElement | null>;
}

/** The frame of the launcher's dialogs. It keeps the focus among its buttons, and gives it back. */
export function AppsDialog(props: AppsDialogProps) {
  const { backdropClassName, onDismiss, initialFocusRef, fallbackFocusRef, ...panelProps } = props;
  const backdrop = useRef<HTMLDivElement>(null);
  const [opener] = useState(document.activeElement);
  useInertSiblings(backdrop);

  useEffect(() => {
    initialFocusRef.current?.focus();
    return () => {
      const isThere =
        opener instanceof HTMLElement && opener.isConnected && opener !== document.body;
      (isThere ? opener : fallbackFocusRef?.current)?.focus();
    };
  }, [opener, initialFocusRef, fallbackFocusRef]);

  // Listens on the document: a button that is disabled under the focus leaves it outside the dialog.
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      if (event.key === 'Escape') onDismiss();
      else if (event.key === 'Tab' && !event.ctrlKey) cycleFocus(backdrop.current, event);
    }
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [onDismiss]);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
    <div
      ref={backdrop}
      className={backdropClassName}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault(); // or the press would take the focus that we give back
        onDismiss();
      }}
    >
      <div role="dialog" aria-modal {...panelProps} />
    </div>,
    // The siblings become inert. Those in the body would include the menu bar.
    document.getElementById('appContainer') ?? document.body,
  );
}

function cycleFocus(dialog: Element | null, event: KeyboardEvent): void {
  event.preventDefault();
  stepFocus(dialog?.querySelectorAll<HTMLElement>('button:enabled'), event.shiftKey ? -1 : 1);
}
