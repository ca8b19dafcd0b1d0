import { cutText } from '../util/text';
import { MENTION_ID_MAX, mentionLinkRegex } from './links';
import { mentionRegex } from './tokens';

/** The length of the longest mention that can be picked. */
const MENTION_MAX_LENGTH = 20 * MENTION_ID_MAX;

/** Cuts like `cutText`, but before a mention that would lose its end, and so show as an address. */
export function cutBetweenMentions(text: string, maxLength: number): string {
  const cut = cutText(text, maxLength);
  if (text.length <= maxLength) return cut;

  // The last bracket alone can begin a mention that was cut. Tried from each, a text of brackets would freeze its list.
  const withoutEscapes = cut.replace(/\\./g, '  ');
  for (const [opening, { source }] of [
    ['[', mentionLinkRegex()],
    ['<', mentionRegex()],
  ] as const) {
    const start = withoutEscapes.lastIndexOf(opening);
    if (start < 0) continue;
    const rest = text.slice(start, maxLength + MENTION_MAX_LENGTH);
    const mention = new RegExp(`^${source}`).exec(rest)?.[0] ?? '';
    if (start + mention.length > cut.length) return cut.slice(0, start);
  }
  return cut;
}
