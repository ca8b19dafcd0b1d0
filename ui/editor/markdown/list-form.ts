import {
  $createListItemNode,
  $createListNode,
  $isListItemNode,
  $isListNode,
  ListItemNode,
  ListNode,
} from '@lexical/list';
import type { ElementTransformer } from '@lexical/markdown';
import { $isParagraphNode, type ElementNode, type LexicalNode } from 'lexical';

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
      return indentation + marker + writeInline(item);
    });
}
