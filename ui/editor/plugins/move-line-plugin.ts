import { $isListItemNode, $isListNode } from '@lexical/list';
import {
  $findMatchingParent,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isRootOrShadowRoot,
  $isTextNode,
  $setSelection,
  COMMAND_PRIORITY_HIGH,
  type LexicalNode,
  type PointType,
} from 'lexical';
import type { Subscribable } from '../../../sdk/events/observable';
import { useKeyHandler } from './use-key-handler';

/** Alt with Up or Down moves the selected paragraphs or list items by one place. */
export function MoveLineWithAltArrowsPlugin({
  mentionsOpen,
}: {
  mentionsOpen: Subscribable<boolean>;
}) {
  useKeyHandler(COMMAND_PRIORITY_HIGH, ({ key, altKey, metaKey, ctrlKey }) => {
    if (mentionsOpen() || !altKey || metaKey || ctrlKey) return false;
    return (key === 'ArrowUp' || key === 'ArrowDown') && $moveSelectedBlocks(key === 'ArrowUp');
  });
  return null;
}

/** The list item or top-level block that holds the node. */
export function $getMovableBlock(node: LexicalNode): LexicalNode | null {
  return $findMatchingParent(node, (block) => {
    const parent = block.getParent();
    return $isListNode(parent)
      ? $isListItemNode(block)
      : parent !== null && $isRootOrShadowRoot(parent);
  });
}

function $moveSelectedBlocks(isUp: boolean): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return false;
  // A copy, since moving nodes shifts the selection's points.
  const kept = selection.clone();
  const [start, end] = kept.isBackward() ? [kept.focus, kept.anchor] : [kept.anchor, kept.focus];
  const first = $getMovableBlock(start.getNode());
  let last = $getMovableBlock(end.getNode());
  if (!first || !last || !first.getParent()?.is(last.getParent())) return false;

  // A selection that only touches the start of a block has nothing of it.
  if (!first.is(last) && $isAtStartOf(last, end)) {
    last = last.getPreviousSibling() ?? first;
    $moveToEndOf(last, end);
  }

  // The neighbour jumps over the selected blocks, whose own elements so stay in the page.
  const neighbour = isUp ? first.getPreviousSibling() : last.getNextSibling();
  if (!neighbour) return false;
  if (isUp) last.insertAfter(neighbour);
  else first.insertBefore(neighbour);

  if (kept.anchor.getNode().isAttached()) $setSelection(kept);
  else last.selectEnd();
  return true;
}

function $isAtStartOf(block: LexicalNode, point: PointType): boolean {
  let node: LexicalNode | null = point.getNode();
  while (node && !node.is(block) && !node.getPreviousSibling()) node = node.getParent();
  return point.offset === 0 && block.is(node);
}

function $moveToEndOf(block: LexicalNode, point: PointType): void {
  const leaf = ($isElementNode(block) && block.getLastDescendant()) || block;
  if ($isTextNode(leaf)) point.set(leaf.getKey(), leaf.getTextContentSize(), 'text');
  else if ($isElementNode(leaf)) point.set(leaf.getKey(), leaf.getChildrenSize(), 'element');
  else point.set(leaf.getParentOrThrow().getKey(), leaf.getIndexWithinParent() + 1, 'element');
}
