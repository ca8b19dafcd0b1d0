import { LinkNode } from '@lexical/link';
import { $createListNode, $isListItemNode, $isListNode, ListItemNode } from '@lexical/list';
import { $createQuoteNode, HeadingNode, QuoteNode } from '@lexical/rich-text';
import {
  $createLineBreakNode,
  $createParagraphNode,
  $createTextNode,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  TextNode,
} from 'lexical';

const TYPED_BOX = /^\[([ xX])\]\s/;

/** Turns pasted blocks in quotes and list items into lines, which is all that markdown keeps of them. */
export function registerWritableBlocks(editor: LexicalEditor): () => void {
  const stops = [
    editor.registerNodeTransform(QuoteNode, $flattenQuote),
    editor.registerNodeTransform(ListItemNode, $flattenListItem),
    editor.registerNodeTransform(TextNode, $tickTypedBox),
    editor.registerNodeTransform(HeadingNode, (heading) => {
      heading.replace($createParagraphNode(), true); // a heading would be read again as plain text
    }),
    editor.registerNodeTransform(LinkNode, $nameLink),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Splits a quote at its lists, which then stand by themselves. */
function $flattenQuote(quote: QuoteNode): void {
  const children = quote.getChildren();
  if (!children.some(isBlock)) return;
  let quoted: LexicalNode[] = [];
  const placeQuoted = () => {
    if (quoted.length > 0) quote.insertBefore($createQuoteNode().append(...$toLines(quoted)));
    quoted = [];
  };
  for (const child of children) {
    if (!$isListNode(child)) {
      quoted.push(child);
      continue;
    }
    placeQuoted();
    quote.insertBefore(child);
  }
  placeQuoted();
  quote.remove();
}

function $flattenListItem(item: ListItemNode): void {
  const children = item.getChildren();
  if (!children.some((child) => isBlock(child) && !$isListNode(child))) return;
  item.splice(0, children.length, $toLines(children));
}

/** A bullet that begins with a typed box is stored as a check item, and so becomes one. */
function $tickTypedBox(text: TextNode): void {
  const item = text.getParent();
  const list = item?.getParent();
  if (!$isListItemNode(item) || !$isListNode(list) || list.getListType() !== 'bullet') return;
  const [box, mark] = TYPED_BOX.exec(text.getTextContent()) ?? [];
  if (!box || !text.is(item.getFirstChild())) return;

  const selection = $getSelection();
  const isTyped = $isRangeSelection(selection) && selection.anchor.key === text.getKey();
  text.spliceText(0, box.length, '', isTyped);
  const others = item.getNextSiblings();
  if ($isListItemNode(list.getParent()) || list.getChildrenSize() === 1) {
    list.setListType('check');
  } else {
    const checkList = $createListNode('check').append(item);
    list.insertAfter(checkList);
    if (others.length > 0) checkList.insertAfter($createListNode('bullet').append(...others));
    if (list.isEmpty()) list.remove();
  }
  item.setChecked(mark !== ' ');
}

/** The text in the blocks, with a line of its own for each. */
function $toLines(nodes: readonly LexicalNode[]): LexicalNode[] {
  const lines: LexicalNode[] = [];
  let isAfterBlock = false;
  for (const node of nodes) {
    const isOwnLine = isBlock(node);
    if (lines.length > 0 && (isOwnLine || isAfterBlock)) lines.push($createLineBreakNode());
    lines.push(...(isOwnLine ? $toLines(node.getChildren()) : [node]));
    isAfterBlock = isOwnLine;
  }
  return lines;
}

/** Names an empty link by its address. A pasted picture with a link leaves one, which nobody could see or follow. */
function $nameLink(link: LinkNode): void {
  if (link.isEmpty()) link.append($createTextNode(link.getURL()));
}

function isBlock(node: LexicalNode): node is ElementNode {
  return $isElementNode(node) && !node.isInline();
}
