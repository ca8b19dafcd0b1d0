import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  COMMAND_PRIORITY_HIGH,
  KEY_TAB_COMMAND,
  OUTDENT_CONTENT_COMMAND,
} from 'lexical';
import { useEffect } from 'react';
import { $getMovableBlock } from './move-line-plugin';

/** Shift with Tab outdents. Where nothing is indented it leaves the editor, as it does any field. */
export function ShiftTabPlugin() {
  const [editor] = useLexicalComposerContext();
  useEffect(() => {
    function onTab(event: KeyboardEvent): boolean {
      if (!event.shiftKey) return false;
      if (!$isSelectionIndented()) return true; // handled for the editor, and so left to the browser
      event.preventDefault();
      return editor.dispatchCommand(OUTDENT_CONTENT_COMMAND, undefined);
    }
    return editor.registerCommand(KEY_TAB_COMMAND, onTab, COMMAND_PRIORITY_HIGH);
  }, [editor]);
  return null;
}

function $isSelectionIndented(): boolean {
  const selection = $getSelection();
  return (
    $isRangeSelection(selection) &&
    selection.getNodes().some((node) => {
      const block = $getMovableBlock(node);
      return $isElementNode(block) && block.getIndent() > 0;
    })
  );
}
