import { HEADING, TRANSFORMERS, type Transformer } from '@lexical/markdown';
import { LISTS } from './list-form';
import { LEGACY_TOKEN, MENTION_LINK } from './mention-forms';
import { VERBATIM_TEXT } from './verbatim-text-form';

/** What the editor reads, writes and takes as a shortcut. The first form that fits wins. */
export const customMarkdownTransformers: Transformer[] = [
  MENTION_LINK,
  LEGACY_TOKEN,
  LISTS,
  ...TRANSFORMERS.filter((form) => form !== HEADING),
  VERBATIM_TEXT,
];
