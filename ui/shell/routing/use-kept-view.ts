import { useEffect, useRef, useState } from 'react';
import type { IOrvelUI } from '../../navigation/routes/registry';

const CHECK_INTERVAL_MS = 1000;

/** The latest view, or the one on show while it holds typed text. `typingProps` go on an element around it. */
export function useKeptView(latest: IOrvelUI | undefined) {
  const [view, setView] = useState(latest);
  const typedFields = useRef<Element[]>([]);
  const isKept = latest && view && view !== latest && typedFields.current.some(isInUse);
  if (view !== latest && !isKept) setView(latest);

  useEffect(() => {
    if (!isKept) return;
    const showOnceUnused = () => typedFields.current.some(isInUse) || setView(latest);
    const timer = setInterval(showOnceUnused, CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [isKept, latest]);

  function noteTyping(): void {
    const field = document.activeElement;
    if (!field?.matches(':read-write')) return;
    const others = typedFields.current.filter((each) => each !== field && each.isConnected);
    typedFields.current = [...others, field];
  }

  return {
    view,
    isKept,
    showLatest: () => setView(latest),
    // Noted on the events' way in: on the way out, the editor's library keeps them to itself.
    typingProps: { onInputCapture: noteTyping, onPasteCapture: noteTyping },
  };
}

/** Whether somebody may be typing in a field. An empty one counts too while it has the focus. */
function isInUse(field: Element): boolean {
  const text = 'value' in field ? field.value : field.textContent;
  return field.isConnected && (text !== '' || field === document.activeElement);
}
