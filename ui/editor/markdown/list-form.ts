import {
  $createListItemNode,
  $createListNode,
  $isListItemNode,
  $isListNode,
  ListItemNode,
  ListNode,
} from '@lexical/list';
import type { ElementTransformer } from '@lexical/markdown';
import {
  $createLineBreakNode,
  $isParagraphNode,
  $isTextNode,
  type ElementNode,
  type LexicalNode,
} from 'lexical';

const INDENT = '    ';

/** Writes every kind of list, and reads check items. The library's own forms read the others. */
export const LISTS: ElementTransformer = {
  type: 'element',
  dependencies: [ListNode, ListItemNode],
  regExp: /^(\s*)(?:- )? ?\[([ xX])?\]\s/,

  replace(paragraph, content, [, indentation = '', mark], isImport) {
    if (!$isParagraphNode(paragraph)) return false;
    const item = $createListItemNode(mark === 'x');
    $putInCheckList(item, paragraph);
    item.append(...content);
    if (!isImport) item.select(0, 0);
    const level = indentationToLevel(indentation);
    if (level > 0) item.setIndent(level);
    return true;
  },

  export: (node, writeInline) =>
    $isListNode(node) ? $listToLines(node, writeInline, 0).join('\n') : null,
};

/** A line below a list item that is indented like its text goes on with it. */
export const LIST_ITEM_LINES: ElementTransformer = {
  type: 'element',
  dependencies: [ListNode, ListItemNode],
  regExp: /^ {2,}/,

  replace(paragraph, content, [indentation = ''], isImport) {
    const item = isImport ? $lastItemOf(paragraph.getPreviousSibling()) : undefined;
    // Puts leading spaces back that are text: the library has cut off all, and only some belong to the list's own form.
    const [text] = content;
    const ownSpaces = item ? $textColumnOf(item) : 0;
    if (isImport && $isTextNode(text))
      text.setTextContent(indentation.slice(ownSpaces) + text.getTextContent());
    if (!item) return false;
    item.append($createLineBreakNode(), ...content);
    paragraph.remove();
    return true;
  },

  export: () => null,
};

function $lastItemOf(list: LexicalNode | null): ListItemNode | undefined {
  const item = $isListNode(list) ? list.getLastChild() : null;
  if (!$isListItemNode(item)) return undefined;
  return $lastItemOf(item.getLastChild()) ?? item;
}

/** The column at which the text of a list's last item begins in its line of markdown. */
function $textColumnOf(item: ListItemNode): number {
  const list = item.getParent();
  let marker = '- ';
  if ($isListNode(list) && list.getListType() === 'number') {
    const itemCount = list.getChildren().filter((child) => !$isNestedList(child)).length;
    marker = `${list.getStart() + itemCount - 1}. `;
  }
  return INDENT.length * item.getIndent() + marker.length;
}

/** A list in a list is the only child of an item without a text. */
function $isNestedList(item: LexicalNode): boolean {
  return $isListItemNode(item) && item.getChildrenSize() === 1 && $isListNode(item.getFirstChild());
}

function $putInCheckList(item: ListItemNode, paragraph: ElementNode): void {
  const [previous, next] = [paragraph.getPreviousSibling(), paragraph.getNextSibling()];
  if ($isCheckList(next)) next.splice(0, 0, [item]);
  else if ($isCheckList(previous)) previous.append(item);
  else paragraph.insertAfter($createListNode('check').append(item));
  paragraph.remove();
}

function $isCheckList(node: LexicalNode | null): node is ListNode {
  return $isListNode(node) && node.getListType() === 'check';
}

function indentationToLevel(indentation: string): number {
  const count = (character: string) => indentation.split(character).length - 1;
  return count('\t') + Math.floor(count(' ') / INDENT.length);
}

function $listToLines(
  list: ListNode,
  writeInline: (node: ElementNode) => string,
  level: number,
): string[] {
  const [type, indentation] = [list.getListType(), INDENT.repeat(level)];
  let number = list.getStart();
  return list
    .getChildren()
    .filter($isListItemNode)
    .flatMap((item) => {
      const onlyChild = item.getChildrenSize() === 1 ? item.getFirstChild() : null;
      if ($isListNode(onlyChild)) return $listToLines(onlyChild, writeInline, level + 1);
      let marker = '- ';
      if (type === 'number') marker = `${number++}. `;
      if (type === 'check') marker = item.getChecked() ? '- [x] ' : '- [ ] ';
      const nextLine = `\n${indentation}${' '.repeat(marker.indexOf(' ') + 1)}`;
      return indentation + marker + writeInline(item).replaceAll('\n', nextLine);
    });
}
