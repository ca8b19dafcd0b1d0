import { cutBetweenMentions } from '../../sdk/mentions/cut';
import { mentionPreviewText } from '../../sdk/mentions/preview';
import { withoutDirectionMarks } from '../../sdk/util/text';

/** The longest text that is drawn beside others in a list. */
export const SUMMARY_MAX_LENGTH = 2000;

/** A text of any length, fit to draw: a megabyte in one element freezes the window for seconds. */
export function abridged(text: string, maxLength = 20_000): string {
  const shown = withoutDirectionMarks(cutBetweenMentions(text, maxLength));
  return text.length <= maxLength ? shown : `${shown}… (${text.length} characters)`;
}

/** The words of a markdown text, for a line of a list. */
export function summarized(markdown = ''): string {
  return mentionPreviewText(abridged(markdown, SUMMARY_MAX_LENGTH), Number.POSITIVE_INFINITY);
}
