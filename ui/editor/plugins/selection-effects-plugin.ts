/*
 * Fills in two of the owner's effects while the editor is mounted: reading the selected text, and
 * replacing it with a mention. Both go through one check that accepts only a range selection with
 * something in it, so a bare caret reads as empty text and is never replaced.
 */
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { $getSelection, $isRangeSelection, type RangeSelection } from 'lexical';
import { useEffect } from 'react';
import type { MentionLink } from '../../../sdk/mentions/links';
import type { MarkdownEditorEffects } from '../editor-effects';
import { $createMentionNode } from '../mentions/mention-node';

/** Lets the editor's owner read the selected text, and put a mention in its place. */
export function SelectionEffectsPlugin({ effects }: { effects: MarkdownEditorEffects }) {
  const [editor] = useLexicalComposerContext();

  useEffect(() => {
    effects.getSelectedText = () => editor.getEditorState().read($selectedText);
    effects.replaceSelectionWithMention = (link) => {
      let wasReplaced = false;
      const $replace = () => {
        wasReplaced = $replaceSelectionWithMention(link);
      };
      // Discrete commits the update at once, so `wasReplaced` is set before it is returned.
      editor.update($replace, { discrete: true });
      return wasReplaced;
    };
    // After unmounting, the owner finds no effect instead of one bound to a dead editor.
    return () => {
      delete effects.getSelectedText;
      delete effects.replaceSelectionWithMention;
    };
  }, [editor, effects]);

  return null;
}

export function $selectedText(): string {
  return $selectedRange()?.getTextContent() ?? '';
}

export function $replaceSelectionWithMention(link: MentionLink): boolean {
  const range = $selectedRange();
  range?.insertNodes([$createMentionNode(link)]);
  return range !== undefined;
}

function $selectedRange(): RangeSelection | undefined {
  const selection = $getSelection();
  return $isRangeSelection(selection) && !selection.isCollapsed() ? selection : undefined;
}
