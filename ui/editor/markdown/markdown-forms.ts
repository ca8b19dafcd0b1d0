import { HEADING, LINK, TRANSFORMERS, type Transformer } from '@lexical/markdown';
import { LIST_ITEM_LINES, LISTS } from './list-form';
import { LEGACY_TOKEN, MENTION_LINK } from './mention-forms';
import { VERBATIM_TEXT } from './verbatim-text-form';

const INDENTATION_MAX = 100;
const LINK_TEXT = String.raw`(?:\\.|[^[\]\\]|\[[^[\]]*\])+?`;
const UNESCAPED = String.raw`(?<=(?<!\\)(?:\\\\)*)`;

/** The library's begins at the first bracket of a line, within the bold text of "**[1]** [a](https://a.org)". */
const WHOLE_LINK: Transformer = {
  ...LINK,
  importRegExp: new RegExp(UNESCAPED + LINK.importRegExp?.source.replace('.+?', () => LINK_TEXT)),
};

/** What the editor reads, writes and takes as a shortcut. The first form that fits wins. */
export const customMarkdownTransformers = [
  MENTION_LINK,
  LEGACY_TOKEN,
  LISTS,
  ...TRANSFORMERS.filter((form) => form !== HEADING && form !== LINK),
  WHOLE_LINK,
  LIST_ITEM_LINES, // after the forms of lists, whose items may be indented too
  VERBATIM_TEXT,
].map(limitIndentation);

/** Thousands of list levels would overflow the stack and leave the editor empty: they stay text. */
function limitIndentation(form: Transformer): Transformer {
  if (form.type !== 'element') return form;
  const { source, flags } = form.regExp;
  return { ...form, regExp: new RegExp(`^(?!\\s{${INDENTATION_MAX + 1}})${source}`, flags) };
}
