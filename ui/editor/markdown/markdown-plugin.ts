import { $convertFromMarkdownString } from '@lexical/markdown';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $addUpdateTag,
  $getNodeByKey,
  $setSelection,
  CLEAR_HISTORY_COMMAND,
  HISTORIC_TAG,
  HISTORY_MERGE_TAG,
  type LexicalEditor,
  type UpdateListenerPayload,
} from 'lexical';
import { useEffect, useRef } from 'react';
import type { Subscribable } from '../../../sdk/events/observable';
import { useLatest } from '../../base/hooks/use-latest';
import { isQuickToRead } from '../../mentions/reading-limits';
import { fenceCode } from './indented-code';
import { customMarkdownTransformers } from './markdown-forms';
import { MarkdownWriter } from './markdown-writer';
import { registerWritableBlocks } from './writable-blocks';

/** An observable text. An absent one counts as empty. */
export type MarkdownValue = ((markdown: string) => unknown) &
  Subscribable<string | null | undefined> & {
    /** Takes a text that was only read, and is now in the editor's own spelling. Absent, that is written like an edit. */
    restate?(markdown: string): unknown;
  };

const READING_TAG = 'reading';
/** Code whose last fence has them would have no end either. */
const SPACES_BEHIND_FENCE = /(?<=^[ \t]*`{3,})[ \t]+$/gm;

export interface MarkdownPluginProps {
  markdownObs: MarkdownValue;
  /** Called for a text that would freeze the editor. It is not read, and nothing is written any more. */
  onRefused(): void;
}

/** Keeps the editor's document and the markdown in an observable in step. */
export function MarkdownPlugin({ markdownObs, onRefused }: MarkdownPluginProps) {
  const [editor] = useLexicalComposerContext();
  // The text that was read or written last. A text equal to it is left alone, so neither direction echoes the other.
  const lastExchanged = useRef('');
  const latestOnRefused = useLatest(onRefused);

  useEffect(() => {
    const writer = new MarkdownWriter();
    let hasRefused = false;

    function read(isFirst: boolean): void {
      const markdown = (markdownObs() ?? '')
        .replace(/\r\n?/g, '\n') // else Windows's code has no end
        .replace(SPACES_BEHIND_FENCE, '');
      if (markdown === lastExchanged.current || hasRefused) return;
      if (!isQuickToRead(markdown)) {
        hasRefused = true;
        latestOnRefused.current();
        return;
      }
      lastExchanged.current = markdown;
      editor.update(() => {
        $addUpdateTag(READING_TAG);
        if (isFirst) $addUpdateTag(HISTORY_MERGE_TAG);
        $replaceDocument(editor, markdown);
      });
    }

    function write({ editorState, dirtyElements, tags }: UpdateListenerPayload): void {
      if (hasRefused) return;
      // An undo swaps the whole state, and tells nothing of what it changed.
      if (tags.has(HISTORIC_TAG)) writer.forgetAll();
      else if (dirtyElements.size === 0) return;
      const markdown = editorState.read(() => {
        for (const key of dirtyElements.keys()) {
          const element = $getNodeByKey(key);
          if (element) writer.forget(element);
        }
        return writer.$write();
      });
      if (markdown === lastExchanged.current) return;
      lastExchanged.current = markdown;
      if (tags.has(READING_TAG) && markdownObs.restate) markdownObs.restate(markdown);
      else markdownObs(markdown);
    }

    // Undo must lead neither to the empty editor nor to the text of an earlier observable.
    editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    const stopFlattening = registerWritableBlocks(editor);
    editor.update(() => $forgetIdleCaret(editor)); // registering has made the editor draw it again
    const stopWriting = editor.registerUpdateListener(write);
    const reading = markdownObs.subscribe(() => read(false));
    read(true);
    return () => {
      reading.dispose();
      stopWriting();
      stopFlattening();
    };
  }, [editor, markdownObs, latestOnRefused]);

  return null;
}

function $replaceDocument(editor: LexicalEditor, markdown: string): void {
  const readable = fenceCode(markdown);
  $convertFromMarkdownString(readable, customMarkdownTransformers, undefined, true, false);
  $forgetIdleCaret(editor);
}

/** Drawing the caret would take the focus from wherever else the user is. */
function $forgetIdleCaret(editor: LexicalEditor): void {
  if (!editor.getRootElement()?.contains(document.activeElement)) $setSelection(null);
}
