import { cutText } from '../util/text';
import { cutBetweenMentions } from './cut';
import { mentionLinkRegex, unescapeMentionLabel } from './links';
import { mentionRegex } from './tokens';

export const MENTION_PREVIEW_MAX = 280;

const LINK_OR_IMAGE = /!?\[([^\]]*)\]\([^)]*\)/g;
const CODE_FENCE = /^\s*(?:```|~~~).*$/gm;
const BLOCK_MARK = /^ {0,3}(?:#{1,6}\s+|> ?|[-*+]\s+(?:\[[ xX]\]\s+)?|\d+[.)]\s+)/gm;
const INLINE_MARK = /\*\*|__|~~|`/g;

/** The words of a markdown text on one line, at most `max` characters long. */
export function mentionPreviewText(text: string, max = MENTION_PREVIEW_MAX): string {
  const unmarked = withMentionNames(text, max)
    .replace(LINK_OR_IMAGE, '$1')
    .replace(CODE_FENCE, ' ')
    .replace(BLOCK_MARK, '')
    .replace(INLINE_MARK, '');
  const words = unescapeMentionLabel(unmarked).replace(/\s+/g, ' ').trim();
  return words.length > max ? `${cutText(words, max - 1).trimEnd()}…` : words;
}

/** A text with the names of what it mentions, of which no more than the first `max` characters will be shown. */
export function withMentionNames(text: string, max: number): string {
  // Cut first, so that a long document costs no more than a short one.
  return cutBetweenMentions(text, 4 * max)
    .replace(mentionLinkRegex('g'), (_link, label: string) => unescapeMentionLabel(label))
    .replace(mentionRegex(), (_token, _kind, name: string) => name.replaceAll('_', ' '));
}
