import { errorMessage } from './errors';
import { cutText } from './text';

const MAX_QUOTED_LENGTH = 200;

/** Shortens what another device says in an error or a log line: it could fill our logs. */
export function cutOutsideText(text: string): string {
  return text.length > MAX_QUOTED_LENGTH ? `${cutText(text, MAX_QUOTED_LENGTH)}…` : text;
}

/** Other people write what we print, and a control character could command the terminal. */
export function toPrintableText(text: string): string {
  return text.replaceAll('\r\n', '\n').replace(/[^\P{Cc}\n\t]/gu, '\uFFFD');
}

/** A failure that may quote another device, fit for the log: itself, or the start of its text. */
export function cutOutsideFailure(failure: unknown): unknown {
  const message = errorMessage(failure);
  const isShortError = failure instanceof Error && message.length <= MAX_QUOTED_LENGTH;
  return isShortError ? failure : cutOutsideText(message);
}
