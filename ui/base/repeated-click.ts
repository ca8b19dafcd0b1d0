/**
 * Whether a click is the second of a double-click. Whatever has come under the pointer since the first, such as a
 * question or the next row of a list, was not meant.
 */
export function isRepeatedClick({ detail }: Pick<UIEvent, 'detail'>): boolean {
  return detail > 1;
}
