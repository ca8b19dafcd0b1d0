/** Joins style classes, leaving out those whose condition failed. */
export function classNames(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}
