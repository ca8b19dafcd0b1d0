import { StatusAlert } from './status-alert';

/** Shows nothing for an empty text. */
export function ErrorAlert({ text }: { text: string }) {
  return text ? <StatusAlert tone="danger">{text}</StatusAlert> : null;
}
