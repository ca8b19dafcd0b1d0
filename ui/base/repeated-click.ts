/** Whether a click is the second of a double-click, and so not meant for what has come under the pointer since. */
export function isRepeatedClick({ detail }: Pick<UIEvent, 'detail'>): boolean {
  return detail > 1;
}
