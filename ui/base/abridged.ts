import { cutText } from '../../sdk/util/text';

/** A text of any length, fit to draw: a megabyte in one element freezes the window for seconds. */
export function abridged(text: string, maxLength = 20_000): string {
  if (text.length <= maxLength) return text;
  return `${cutText(text, maxLength)}… (${text.length} characters)`;
}
