import {
  CODE,
  type ElementTransformer,
  HEADING,
  LINK,
  QUOTE,
  TRANSFORMERS,
  type Transformer,
} from '@lexical/markdown';
import { $isQuoteNode } from '@lexical/rich-text';
import { $createLineBreakNode } from 'lexical';
import { FENCED_CODE } from './code-form';
import { LIST_ITEM_LINES, LISTS } from './list-form';
import { LEGACY_TOKEN, MENTION_LINK } from './mention-forms';
import { VERBATIM_TEXT } from './verbatim-text-form';

const INDENTATION_MAX = 100;
const LINK_TEXT = String.raw`(?:\\.|[^[\]\\]|\[[^[\]]*\])+?`;
const UNESCAPED = String.raw`(?<=(?<!\\)(?:\\\\)*)`;

/** A link from its own bracket on. The library's begins at the line's first: "**[1]** [a](https://a.org)". */
const WHOLE_LINK: Transformer = {
  ...LINK,
  importRegExp: new RegExp(UNESCAPED + LINK.importRegExp?.source.replace('.+?', () => LINK_TEXT)),
};

/** A quote of several lines. The library's form loses a backslash at the end of one. */
const QUOTE_LINES: ElementTransformer = {
  ...QUOTE,
  replace(line, children, match, isImport) {
    const quote = line.getPreviousSibling();
    if (!isImport || !$isQuoteNode(quote)) return QUOTE.replace(line, children, match, isImport);
    quote.append($createLineBreakNode(), ...children);
    line.remove();
  },
};

const LEFT_OUT: Transformer[] = [CODE, HEADING, LINK, QUOTE];

/** The forms of markdown that the editor reads, writes and takes as shortcuts. The first that fits wins. */
export const customMarkdownTransformers = [
  MENTION_LINK,
  LEGACY_TOKEN,
  LISTS,
  QUOTE_LINES,
  FENCED_CODE,
  ...TRANSFORMERS.filter((form) => !LEFT_OUT.includes(form)),
  WHOLE_LINK,
  LIST_ITEM_LINES, // after the forms of lists, whose items may be indented too
  VERBATIM_TEXT,
].map(limitIndentation);

/** Leaves deeply indented lines as text: thousands of list levels would leave the editor empty. */
function limitIndentation(form: Transformer): Transformer {
  if (form.type !== 'element') return form;
  const { source, flags } = form.regExp;
  return { ...form, regExp: new RegExp(`^(?!\\s{${INDENTATION_MAX + 1}})${source}`, flags) };
}
