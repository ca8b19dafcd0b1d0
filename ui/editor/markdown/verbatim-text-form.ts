import { $isAutoLinkNode } from '@lexical/link';
import type { TextMatchTransformer } from '@lexical/markdown';
import { $isTextNode } from 'lexical';
import { mentionRegex } from '../../../sdk/mentions/tokens';
import { WEB_ADDRESS } from '../addresses';

const VERBATIM = new RegExp(`${WEB_ADDRESS.source}|${mentionRegex().source}`, 'g');
/** The library escapes these when it writes a text. */
const FORMAT_MARK = /[*_`~]/g;
/** The library takes these for escapes when it reads a text, but writes them as they are. */
const ESCAPE_LOOKALIKE = /\\(?=[!-/:-@[-`{-~])|&(?=#(?:\d+|x[\da-f]+);)/gi;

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
    let written = writeFormatted(node, text.replace(ESCAPE_LOOKALIKE, '\\$&'));
    for (const part of verbatimParts)
      written = written.replace(part.replace(FORMAT_MARK, '\\$&'), () => part);
    return written;
  },
};
