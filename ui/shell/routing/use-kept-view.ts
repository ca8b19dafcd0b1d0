import { useContext, useEffect, useRef, useState } from 'react';
import { recordingStarted } from '../../base/recordings';
import type { IOrvelUI } from '../../navigation/routes/registry';
import { TabIsActiveContext } from '../../navigation/tabs/tab-context';

const CHECK_INTERVAL_MS = 1000;
/** The browser cancels the pointer where its own dragging begins. A release over a frame is only seen by the next move. */
const PRESS_EVENTS = [
  'pointerdown',
  'pointermove',
  'pointerup',
  'pointercancel',
  'drag',
  'dragend',
] as const;

/** What a new view would take from somebody. */
interface Work {
  typedFields: Element[];
  /** The view in which somebody has recorded. Nothing tells whether they have saved that, so it stays. */
  recordedView?: IOrvelUI;
  /** Somebody draws or drags. */
  isPressed?: boolean;
}

/**
 * The latest view, or none while its package is held up, but the one on show while it holds somebody's work.
 * `typingProps` go on an element around it.
 */
export function useKeptView(latest: IOrvelUI | undefined, isHeldUp: boolean) {
  const next = isHeldUp ? undefined : latest;
  const [view, setView] = useState(next);
  const work = useRef<Work>({ typedFields: [] });
  const isTabActive = useContext(TabIsActiveContext);
  // The view of an uninstalled package is no longer known, and ends at once.
  const isOutdated = latest && view && view !== next;
  const isKept = isOutdated && holdsWork(view, work.current);
  // Nobody is told to wait for the end of a stroke: the notice would move what they draw on.
  const isWaiting = isKept || (isOutdated && work.current.isPressed);
  if (view !== next && !isWaiting) setView(next);

  useEffect(() => {
    const notePress = ({ type, buttons }: MouseEvent) => {
      work.current.isPressed = type === 'drag' || buttons > 0;
    };
    for (const type of PRESS_EVENTS) addEventListener(type, notePress, true);
    return () => {
      for (const type of PRESS_EVENTS) removeEventListener(type, notePress, true);
    };
  }, []);

  useEffect(() => {
    if (!isTabActive) return; // it is another tab's app that records
    return recordingStarted.add(() => {
      work.current.recordedView = view;
    });
  }, [isTabActive, view]);

  useEffect(() => {
    if (!isWaiting) return;
    const showOnceUnused = () =>
      work.current.isPressed || holdsWork(view, work.current) || setView(next);
    const timer = setInterval(showOnceUnused, CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [isWaiting, view, next]);

  function noteTyping(): void {
    const field = document.activeElement;
    if (!field?.matches(':read-write')) return;
    const { typedFields } = work.current;
    const others = typedFields.filter((each) => each !== field && each.isConnected);
    work.current.typedFields = [...others, field];
  }

  return {
    view,
    isKept,
    showNext: () => setView(next),
    // Noted on the events' way in: on the way out, the editor's library keeps them to itself.
    typingProps: { onInputCapture: noteTyping, onPasteCapture: noteTyping },
  };
}

function holdsWork(view: IOrvelUI | undefined, { typedFields, recordedView }: Work): boolean {
  return view === recordedView || typedFields.some(isInUse);
}

/** Whether somebody may be typing in a field. An empty one counts too while it has the focus. */
function isInUse(field: Element): boolean {
  const text = 'value' in field ? field.value : field.textContent;
  return field.isConnected && (text !== '' || field === document.activeElement);
}
