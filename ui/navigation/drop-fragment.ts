/** Leaves no entry in the history, and tells no listener of the fragment. */
export function dropFragment(
  location: Pick<Location, 'href'> = window.location,
  history: Pick<History, 'state' | 'replaceState'> = window.history,
): void {
  history.replaceState(history.state, '', location.href.split('#', 1)[0]);
}
