import { $isAutoLinkNode, $isLinkNode } from '@lexical/link';
import type { TextMatchTransformer } from '@lexical/markdown';
import {
  $isLineBreakNode,
  $isTextNode,
  type LexicalNode,
  type TextFormatType,
  type TextNode,
} from 'lexical';
import { mentionRegex } from '../../../sdk/mentions/tokens';
import { WEB_ADDRESS } from '../addresses';

const VERBATIM = new RegExp(`${WEB_ADDRESS.source}|${mentionRegex().source}`, 'g');
/** The library escapes these when it writes a text. */
const FORMAT_MARK = /[*_`~]/g;
/** The library takes these for escapes when it reads a text, but writes them as they are. */
const ESCAPE_LOOKALIKE = /\\(?=[!-/:-@[-`{-~])|&(?=#(?:\d+|x[\da-f]+);)/gi;
/** Code that needs a space at each end: its marks would join the fence, or its spaces be taken for padding. */
const NEEDS_PADDING = /^`|`$|^ .*[^ ].* $/;

const MARKED_FORMATS = ['bold', 'italic', 'strikethrough', 'highlight'] as const;
// The view counts all of Unicode's punctuation as such, and the editor's library only that of ASCII,
// without the backslash, which is also how an escaped mark begins.
const START = { punctuation: /^[\p{P}\p{S}]/u, letter: /^[^\s!-)+-/:-@[\]^{|}]/u };
// Chromium finds no emoji at the end of a text by `[\p{P}\p{S}]$`.
const END = { punctuation: /(?:\p{P}|\p{S})$/u, letter: /[^\s!-/:-@[\]-`{-~]$/u };
const ONE_LETTER = /^[^\s!-/:-@[-`{-~]$/u;

/** Keeps texts that the library's own forms would damage, such as `/__init__.py`, `/c_d` and `\\server`. */
export const VERBATIM_TEXT: TextMatchTransformer = {
  type: 'text-match',
  dependencies: [],
  importRegExp: WEB_ADDRESS,
  regExp: WEB_ADDRESS,
  replace() {}, // to match is enough: no other form is tried inside a match

  export(node, _writeChildren, writeFormatted) {
    if (!$isTextNode(node)) return null;
    const write = (text: string) => writeFormatted($amongWords(node), text);
    if (node.hasFormat('code')) return $codeToText(node, write);
    const text = node.getTextContent();
    if (!text.trim()) return text; // the words around it write the marks
    const verbatimParts = $isAutoLinkNode(node.getParent()) ? [text] : (text.match(VERBATIM) ?? []);
    let written = write(escapeText(node, text));
    for (const part of verbatimParts)
      written = written.replace(part.replace(FORMAT_MARK, '\\$&'), () => part);
    // Within a word, an escape only breaks `[[IMG_1.png]]` and `#to_do` for other programs.
    return written.replace(/(?<=[\p{L}\p{N}])\\(?=_[\p{L}\p{N}])/gu, '');
  },
};

function $isBlank(node: LexicalNode | null): node is TextNode {
  return $isTextNode(node) && !node.hasFormat('code') && !node.getTextContent().trim();
}

/** The node beside its next words. The library would begin and end formats at blanks and addresses. */
function $amongWords(node: TextNode): TextNode {
  let previous = $textBefore(node);
  while ($isBlank(previous)) previous = $textBefore(previous);
  const next = $wordAfter(node);
  return Object.create(node, {
    getPreviousSibling: { value: () => previous },
    getNextSibling: { value: () => next },
  });
}

/** The next word after a text, with only those of its formats that reach the text without a gap. */
function $wordAfter(node: TextNode): LexicalNode | null {
  const blanks: TextNode[] = [];
  let word = $textAfter(node);
  for (; $isBlank(word); word = $textAfter(word)) blanks.push(word);
  if (!$isTextNode(word)) return word;
  const reached = [...blanks, word];
  const hasFormat = (format: TextFormatType) => reached.every((each) => each.hasFormat(format));
  return Object.create(word, { hasFormat: { value: hasFormat } });
}

/** Writes code, with all its neighbours of the same format as one piece: side by side, they would be read as one. */
function $codeToText(node: TextNode, write: (code: string) => string): string {
  if ($isSameCode(node, $textAfter(node))) return ''; // the last node writes them all
  let code = node.getTextContent();
  let previous = $textBefore(node);
  while ($isSameCode(node, previous)) {
    code = previous.getTextContent() + code;
    previous = $textBefore(previous);
  }
  return write('\0').replace('`\0`', () => toCodeSpan(code));
}

/** Code between the shortest marks that it does not hold itself. Three at the start of a line would open a block. */
function toCodeSpan(code: string): string {
  const runs = new Set(code.match(/`+/g));
  let fence = '`';
  while (runs.has(fence)) fence += '`';
  const padding = NEEDS_PADDING.test(code) ? ' ' : '';
  return fence + padding + code + padding + fence;
}

function $isSameCode(node: TextNode, neighbour: LexicalNode | null): neighbour is TextNode {
  return (
    $isTextNode(neighbour) &&
    neighbour.hasFormat('code') &&
    MARKED_FORMATS.every((format) => neighbour.hasFormat(format) === node.hasFormat(format))
  );
}

function $textBefore(node: TextNode): LexicalNode | null {
  const parent = node.getParent();
  const previous =
    node.getPreviousSibling() ?? ($isAutoLinkNode(parent) ? parent.getPreviousSibling() : null);
  return $isAutoLinkNode(previous) ? previous.getLastChild() : previous;
}

function $textAfter(node: TextNode): LexicalNode | null {
  const parent = node.getParent();
  const next = node.getNextSibling() ?? ($isAutoLinkNode(parent) ? parent.getNextSibling() : null);
  return $isAutoLinkNode(next) ? next.getFirstChild() : next;
}

/** Writes a letter as a code where it would keep a format mark from counting, as in "**Note:**this". */
function escapeText(node: TextNode, text: string): string {
  const isStartCode = isBesideMark(node, START, node.getPreviousSibling(), END);
  const first = (isStartCode && START.letter.exec(text)?.[0]) || '';
  const others = text.slice(first.length);
  const isEndCode = isBesideMark(node, END, node.getNextSibling(), START);
  const last = (isEndCode && END.letter.exec(others)?.[0]) || '';
  const middle = others.slice(0, others.length - last.length).replace(ESCAPE_LOOKALIKE, '\\$&');
  // A last backslash before a mark, a code, a link, a link's end or a mention would be read as its escape. The
  // node's own mark stands before its last spaces.
  const next = node.getNextSibling();
  const parent = node.getParent();
  const isInNamedLink = $isLinkNode(parent) && !$isAutoLinkNode(parent);
  const endsLine = !last && !hasMark(node) && !isInNamedLink && (!next || $isLineBreakNode(next));
  const lastBackslash = hasMark(node) ? /\\(?=\s*$)/ : /\\$/;
  return toCode(first) + (endsLine ? middle : middle.replace(lastBackslash, '\\\\')) + toCode(last);
}

function hasMark(node: TextNode): boolean {
  return MARKED_FORMATS.some((format) => node.hasFormat(format));
}

/** Whether the mark of a neighbour's format stands between the node's edge and punctuation. */
function isBesideMark(
  node: TextNode,
  edge: typeof START,
  neighbour: LexicalNode | null,
  neighbourEdge: typeof START,
): boolean {
  if (!endsFormat(neighbour, node)) return false;
  if (hasPunctuation(neighbour, neighbourEdge)) return true;
  if (ONE_LETTER.test(neighbour.getTextContent())) {
    // The neighbour's one letter is written as a code if a mark stands on its far side.
    const beyond = edge === START ? neighbour.getPreviousSibling() : neighbour.getNextSibling();
    if (isBesideMark(neighbour, edge, beyond, neighbourEdge)) return true;
  }
  // Where the node begins a format too, the neighbour's letter is written as a code for its sake.
  const isLetter = neighbourEdge.letter.test(neighbour.getTextContent());
  return isLetter && endsFormat(node, neighbour) && hasPunctuation(node, edge);
}

function endsFormat(neighbour: LexicalNode | null, node: TextNode): neighbour is TextNode {
  return (
    $isTextNode(neighbour) &&
    MARKED_FORMATS.some((format) => neighbour.hasFormat(format) && !node.hasFormat(format))
  );
}

/** The inner mark of two formats counts as well. */
function hasPunctuation(node: TextNode, { punctuation }: typeof START): boolean {
  const markCount = [
    node.hasFormat('bold') || node.hasFormat('italic'),
    node.hasFormat('strikethrough'),
    node.hasFormat('highlight'),
    node.hasFormat('code'),
  ].filter(Boolean).length;
  return markCount > 1 || punctuation.test(node.getTextContent());
}

function toCode(letter: string): string {
  return letter && `&#${letter.codePointAt(0)};`;
}
