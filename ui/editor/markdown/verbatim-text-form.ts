import { $isAutoLinkNode } from '@lexical/link';
import type { TextMatchTransformer } from '@lexical/markdown';
import { $isTextNode, type LexicalNode, type TextNode } from 'lexical';
import { mentionRegex } from '../../../sdk/mentions/tokens';
import { WEB_ADDRESS } from '../addresses';

const VERBATIM = new RegExp(`${WEB_ADDRESS.source}|${mentionRegex().source}`, 'g');
/** The library escapes these when it writes a text. */
const FORMAT_MARK = /[*_`~]/g;
/** The library takes these for escapes when it reads a text, but writes them as they are. */
const ESCAPE_LOOKALIKE = /\\(?=[!-/:-@[-`{-~])|&(?=#(?:\d+|x[\da-f]+);)/gi;

const MARKED_FORMATS = ['bold', 'italic', 'strikethrough'] as const;
const PUNCTUATION_AT_START = /^[\p{P}\p{S}]/u;
const PUNCTUATION_AT_END = /[\p{P}\p{S}]$/u;
const LETTER_AT_START = /^[^\s\p{P}\p{S}]/u;
const LETTER_AT_END = /[^\s\p{P}\p{S}]$/u;

/**
 * Keeps texts that the library's own forms would damage. An address is neither searched for format
 * marks nor given escapes, so `/__init__.py` and `/c_d` stay; and `\\server` keeps its backslashes.
 */
export const VERBATIM_TEXT: TextMatchTransformer = {
  type: 'text-match',
  dependencies: [],
  importRegExp: WEB_ADDRESS,
  regExp: WEB_ADDRESS,
  replace() {}, // to match is enough: no other form is tried inside a match

  export(node, _writeChildren, writeFormatted) {
    if (!$isTextNode(node) || node.hasFormat('code')) return null;
    const text = node.getTextContent();
    const verbatimParts = $isAutoLinkNode(node.getParent()) ? [text] : (text.match(VERBATIM) ?? []);
    const escaped = text.replace(ESCAPE_LOOKALIKE, '\\$&');
    let written = writeFormatted(node, keepMarksReadable(node, escaped));
    for (const part of verbatimParts)
      written = written.replace(part.replace(FORMAT_MARK, '\\$&'), () => part);
    return written;
  },
};

/**
 * A format mark between a punctuation mark and a letter would be read as plain asterisks, as in
 * "**Note:**this". Written as a code, the letter counts as punctuation.
 */
function keepMarksReadable(node: TextNode, text: string): string {
  const [previous, next] = [node.getPreviousSibling(), node.getNextSibling()];
  let readable = text;
  if (endsFormat(previous, node) && PUNCTUATION_AT_END.test(previous.getTextContent())) {
    readable = readable.replace(LETTER_AT_START, letterToCode);
  }
  if (endsFormat(next, node) && PUNCTUATION_AT_START.test(next.getTextContent())) {
    readable = readable.replace(LETTER_AT_END, letterToCode);
  }
  return readable;
}

function endsFormat(neighbour: LexicalNode | null, node: TextNode): neighbour is TextNode {
  return (
    $isTextNode(neighbour) &&
    MARKED_FORMATS.some((format) => neighbour.hasFormat(format) && !node.hasFormat(format))
  );
}

function letterToCode(letter: string): string {
  return `&#${letter.codePointAt(0)};`;
}
