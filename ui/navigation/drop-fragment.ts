/** Drops the address's fragment, without an entry in the history, and without telling its listeners. */
export function dropFragment(
  location: Pick<Location, 'href'> = window.location,
  history: Pick<History, 'state' | 'replaceState'> = window.history,
): void {
  history.replaceState(history.state, '', location.href.split('#', 1)[0]);
}
