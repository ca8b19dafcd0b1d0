import { cutText } from '../../sdk/util/text';

/** For a text that stands beside others in a list. */
export const SUMMARY_MAX_LENGTH = 2000;

/** With these marks in its name, a program can pass itself off as "Invoice exe.pdf". */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A text of any length, fit to draw: a megabyte in one element freezes the window for seconds. */
export function abridged(text: string, maxLength = 20_000): string {
  const shown = cutText(text, maxLength).replace(DIRECTION_MARKS, '');
  return text.length <= maxLength ? shown : `${shown}… (${text.length} characters)`;
}
