import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { type CommandListenerPriority, KEY_DOWN_COMMAND, type LexicalEditor } from 'lexical';
import { useEffect } from 'react';
import { useLatest } from '../../base/hooks/use-latest';

/** Runs `handle` in an update for each key. Answering true keeps the key from editor and browser. */
export function useKeyHandler(
  priority: CommandListenerPriority,
  handle: (event: KeyboardEvent, editor: LexicalEditor) => boolean,
): void {
  const [editor] = useLexicalComposerContext();
  const latestHandle = useLatest(handle);
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): boolean {
      const isHandled = latestHandle.current(event, editor);
      if (isHandled) event.preventDefault();
      return isHandled;
    }
    return editor.registerCommand(KEY_DOWN_COMMAND, onKeyDown, priority);
  }, [editor, priority, latestHandle]);
}
