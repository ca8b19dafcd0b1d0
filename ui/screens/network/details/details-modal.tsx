/*
 * Gives the details dialogs their common frame: a heading with an optional id, a slot for actions,
 * a close button and a scrolling body. While `isLoading` is set, a loading indicator replaces the
 * children and the heading withholds the title.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { LoadingIndicator } from '../../../components/loading-indicator';
import { ModalLayer } from '../../../components/modal-layer';
import { Muted } from '../../../components/muted';
import { SCROLLABLE } from '../../../components/scrollable';
import { Id } from '../parts';

export interface DetailsModalProps {
  title: string;
  /** Stands under the title. */
  id?: string;
  actions?: ReactNode;
  isLoading: boolean;
  onClose(): void;
  children: ReactNode;
}

export function DetailsModal({
  title,
  id,
  actions,
  isLoading,
  onClose,
  children,
}: DetailsModalProps) {
  const body = useRef<HTMLDivElement>(null);
  // Runs once after mounting and moves the focus into the scrolling body, so that the keyboard can
  // scroll it at once. The body is rendered in the loading state too, so the ref is already set by
  // then.
  useEffect(() => body.current?.focus(), []);

  // Serves both as the visible heading and as the dialog's accessible name, which keeps the two in
  // step.
  const heading = isLoading ? 'Loading...' : title;
  return (
    <ModalLayer aria-label={heading} style={{ maxWidth: 900 }} onClose={onClose}>
      <div className="d-flex align-items-center gap-3 p-3 border-bottom">
        <div className="me-auto text-break">
          <h2 className="h5 mb-0">{heading}</h2>
          {id && (
            <Muted>
              <Id id={id} />
            </Muted>
          )}
        </div>
        {actions}
        <button
          type="button"
          className="btn-close flex-shrink-0"
          aria-label="Close"
          onClick={onClose}
        />
      </div>
      <div ref={body} className="orvel-network-modal overflow-auto px-3 pt-3" {...SCROLLABLE}>
        {isLoading ? <LoadingIndicator /> : children}
      </div>
    </ModalLayer>
  );
}
