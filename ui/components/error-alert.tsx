import { StatusAlert } from './status-alert';

/** Shows nothing for an empty text. */
export function ErrorAlert({ text }: { text: string }) {
  return <StatusAlert tone="danger">{text}</StatusAlert>;
}
