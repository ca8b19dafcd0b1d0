/*
 * Puts a question to the user in a modal dialog and hands back the answer as a promise.
 * `chooseMentionPlace` mounts the dialog in a React root of its own and gives it one callback,
 * through which a picked place, the close button, a press on the backdrop and Escape all end the
 * question. That callback takes the dialog down before it settles the promise, so the caller goes
 * on with the page clear.
 */
import { FloatingFocusManager, useFloating } from '@floating-ui/react';
import { useEffect, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import type { MentionPlace } from '../../sdk/contracts/system/mentions-shape';
import { classNames } from '../base/class-names';
import { joinDetails, MentionIcon, titleOf } from './place-parts';

/** Asks the user which of the places to open. Answers nothing when they dismiss the question. */
export function chooseMentionPlace(places: MentionPlace[]): Promise<MentionPlace | undefined> {
  const container = document.body.appendChild(document.createElement('div'));
  // A separate root inherits no React context from the app, so the dialog has to get what it shows
  // as props.
  const root = createRoot(container);
  return new Promise((resolve) => {
    // Called without a place, it resolves to undefined, and `openMention` then opens nothing.
    function close(place?: MentionPlace): void {
      root.unmount();
      container.remove();
      resolve(place);
    }
    root.render(<MentionChooser places={places} onClose={close} />);
  });
}

interface MentionChooserProps {
  places: MentionPlace[];
  onClose(place?: MentionPlace): void;
}

function MentionChooser({ places, onClose }: MentionChooserProps) {
  const { refs, context } = useFloating({ open: true });
  // Gets the focus when the dialog opens, so that the keyboard can pick the first place at once.
  const firstPlace = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    function closeOnEscape(event: KeyboardEvent): void {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      onClose();
    }
    // Listening in the capture phase on the window comes before the handlers deeper in the page,
    // and the stopped event doesn't reach them: Escape closes just this dialog. The removal must
    // pass `true` as well, or the listener would stay.
    window.addEventListener('keydown', closeOnEscape, true);
    return () => window.removeEventListener('keydown', closeOnEscape, true);
  }, [onClose]);

  return (
    <FloatingFocusManager context={context} initialFocus={firstPlace}>
      <div
        ref={refs.setFloating}
        className="orvel-mention-chooser"
        role="dialog"
        aria-modal
        aria-label="Which one?"
        onMouseDown={(event) => event.target === event.currentTarget && onClose()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        <div className="orvel-mention-chooser-card">
          <div className="orvel-mention-chooser-head">
            <span>This is in {places.length} places. Which one?</span>
            <button
              type="button"
              className="btn-close"
              aria-label="Close"
              onClick={() => onClose()}
            />
          </div>
          {places.map((place, index) => (
            <button
              key={`${place.groupId}/${place.route}`}
              ref={index === 0 ? firstPlace : undefined}
              type="button"
              className="orvel-mention-chooser-place"
              onClick={() => onClose(place)}
            >
              <span className={classNames('d-block', place.done && 'orvel-mention-done')}>
                <MentionIcon iconClassName={place.iconClassName} className="me-2" />
                {titleOf(place)}
              </span>
              <small className="d-block text-body-secondary">
                {joinDetails(place.groupName, place.packageName, place.status)}
              </small>
            </button>
          ))}
        </div>
      </div>
    </FloatingFocusManager>
  );
}
