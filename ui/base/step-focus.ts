/** Moves the focus to the next (1) or previous (-1) of the elements, around their ends. */
export function stepFocus(elements: Iterable<HTMLElement> = [], step = 1): void {
  const ring = [...elements];
  const index = ring.findIndex((element) => element.matches(':focus'));
  const next = index < 0 ? Math.min(step, 0) : index + step;
  ring.at(next % ring.length)?.focus();
}
