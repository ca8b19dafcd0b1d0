import {
  $getNearestNodeFromDOMNode,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  COMMAND_PRIORITY_HIGH,
  type LexicalEditor,
} from 'lexical';
import { useKeyHandler } from './use-key-handler';

/** Meta and Shift with Left or Right extend the selection to the edge of the line as it is drawn. */
export function SelectToLineBoundaryPlugin() {
  useKeyHandler(COMMAND_PRIORITY_HIGH, ({ key, metaKey, shiftKey, altKey, ctrlKey }, editor) => {
    if (!metaKey || !shiftKey || altKey || ctrlKey) return false;
    if (key === 'ArrowLeft') return $extendToLineEdge(editor, 'left');
    return key === 'ArrowRight' && $extendToLineEdge(editor, 'right');
  });
  return null;
}

/** Finds the line's edge with the page's own selection: nothing else knows where lines wrap. */
function $extendToLineEdge(editor: LexicalEditor, side: 'left' | 'right'): boolean {
  const selection = $getSelection();
  const pageSelection = window.getSelection();
  if (!$isRangeSelection(selection) || !pageSelection) return false;
  const { key, offset, type } = selection.focus;
  const element = editor.getElementByKey(key);
  const pageNode = type === 'text' ? element && firstTextIn(element) : element;
  if (!pageNode) return false;

  pageSelection.collapse(pageNode, offset);
  pageSelection.modify('move', side, 'lineboundary');
  const { focusNode, focusOffset } = pageSelection;
  const edge = focusNode && $getNearestNodeFromDOMNode(focusNode);
  if (!$isTextNode(edge) && !$isElementNode(edge)) return false;

  const extended = selection.clone();
  extended.focus.set(edge.getKey(), focusOffset, $isTextNode(edge) ? 'text' : 'element');
  $setSelection(extended);
  return true;
}

/** Inline code has one more element around its text. */
function firstTextIn(element: HTMLElement): Node | null {
  return document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode();
}
