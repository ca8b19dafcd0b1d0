import { cutText } from '../util/text';
import { MENTION_ID_MAX, mentionLinkRegex } from './links';
import { mentionRegex } from './tokens';

const MENTION_MAX_LENGTH = 20 * MENTION_ID_MAX;

/** Cuts like `cutText`, but before a mention that would lose its end, and so show as an address. */
export function cutBetweenMentions(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const searchedFrom = Math.max(0, maxLength - MENTION_MAX_LENGTH);
  const searched = text.slice(searchedFrom, maxLength + MENTION_MAX_LENGTH);
  for (const regex of [mentionLinkRegex('g'), mentionRegex()]) {
    for (const { 0: mention, index } of searched.matchAll(regex)) {
      const start = searchedFrom + index;
      if (start < maxLength && start + mention.length > maxLength) return text.slice(0, start);
    }
  }
  return cutText(text, maxLength);
}
