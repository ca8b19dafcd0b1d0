import { type ReactNode, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useInertSiblings } from '../base/hooks/use-inert-siblings';
import { useLatest } from '../base/hooks/use-latest';
import { useIsTabActive } from '../navigation/tabs/tab-context';

export interface ModalLayerProps {
  label: string;
  maxWidthPx: number;
  /** Called by a click beside the panel. */
  onClose(): void;
  children: ReactNode;
}

/** A dialog over the dimmed window. It keeps the keyboard, and gives the focus back as it goes. */
export function ModalLayer({ label, maxWidthPx, onClose, children }: ModalLayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  const [opener] = useState(document.activeElement);
  const isOnShow = useIsTabActive();
  const latestOnClose = useLatest(onClose);
  useInertSiblings(layer);

  // A key can change the tab under the dialog.
  useEffect(() => {
    if (!isOnShow) latestOnClose.current();
  }, [isOnShow, latestOnClose]);

  useEffect(
    () => () => {
      const isFocusLost = document.activeElement === document.body;
      if (isFocusLost && opener instanceof HTMLElement) opener.focus();
    },
    [opener],
  );

  return createPortal(
    <div ref={layer} className="orvel-modal-layer">
      <div className="position-fixed top-0 bottom-0 start-0 end-0" onClick={onClose} aria-hidden />
      <div
        className="orvel-modal-panel orvel-surface"
        style={{ maxWidth: maxWidthPx }}
        role="dialog"
        aria-modal
        aria-label={label}
      >
        {children}
      </div>
    </div>,
    // The body would be too much: its other children, which become inert, include the menu bar.
    document.getElementById('appContainer') ?? document.body,
  );
}
