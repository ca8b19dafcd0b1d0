import {
  type ComponentProps,
  type KeyboardEvent as ElementKeyboardEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { useInertSiblings } from '../base/hooks/use-inert-siblings';
import { useLatest } from '../base/hooks/use-latest';
import { stepFocus } from '../base/step-focus';
import { useIsTabActive } from '../navigation/tabs/tab-context';

/** All other properties are the panel's. */
export interface ModalLayerProps extends ComponentProps<'div'> {
  layerClassName?: string;
  /** Called by Escape, and by a press beside the panel. */
  onClose(): void;
  /** Takes the focus at the end, if what had it before is gone. */
  fallbackFocusRef?: RefObject<HTMLElement | null>;
}

/** A dialog over the dimmed window. It keeps the keyboard, and gives the focus back as it goes. */
export function ModalLayer({
  layerClassName = 'orvel-modal-layer',
  onClose,
  fallbackFocusRef,
  ...panel
}: ModalLayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  const [opener] = useState(document.activeElement);
  const isOnShow = useIsTabActive();
  const latestOnClose = useLatest(onClose);
  useInertSiblings(layer);

  // A key can change the tab under the dialog.
  useEffect(() => {
    if (!isOnShow) latestOnClose.current();
  }, [isOnShow, latestOnClose]);

  // Listens on the document: a button that is disabled under the focus leaves it outside the dialog.
  useEffect(() => {
    function closeOnEscape({ key, isComposing, target }: KeyboardEvent): void {
      const isTextEditing = isComposing || target instanceof HTMLTextAreaElement;
      if (key === 'Escape' && !isTextEditing) latestOnClose.current();
    }
    document.addEventListener('keydown', closeOnEscape);
    return () => document.removeEventListener('keydown', closeOnEscape);
  }, [latestOnClose]);

  useEffect(
    () => () => {
      if (document.activeElement !== document.body) return;
      const isThere = opener instanceof HTMLElement && opener.isConnected;
      (isThere && opener !== document.body ? opener : fallbackFocusRef?.current)?.focus();
    },
    [opener, fallbackFocusRef],
  );

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
    <div
      ref={layer}
      className={layerClassName}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault(); // or the press would take the focus that we give back
        onClose();
      }}
    >
      <div className="orvel-modal-panel orvel-surface" role="dialog" aria-modal {...panel} />
    </div>,
    // The body would be too much: its other children, which become inert, include the menu bar.
    document.getElementById('appContainer') ?? document.body,
  );
}

/** Keeps Tab among the buttons of a dialog that has no other controls. */
export function cycleButtons(event: ElementKeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.ctrlKey) return;
  event.preventDefault();
  const buttons = event.currentTarget.querySelectorAll<HTMLElement>('button:enabled');
  stepFocus(buttons, event.shiftKey ? -1 : 1);
}
