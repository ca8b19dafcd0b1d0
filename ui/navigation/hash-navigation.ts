import { inviteTokenFromUrl } from './invite-capture';
import { mainContentPath } from './main-content-path';
import { _mainContentPath } from './tabs/tab-state';

let hasStarted = false;

/** Keeps the location's fragment and the route in step, so that `#` links, back and forward work. */
export function initializeHashNavigation(): void {
  if (hasStarted) return;
  hasStarted = true;

  const stored: unknown = _mainContentPath();
  const first = fragment() || mainContentPath() || stored;
  if (typeof first === 'string') mainContentPath(first);
  correctFragment();

  let isFollowingFragment = false;
  mainContentPath.subscribe((route) => {
    if (!isFollowingFragment && !isFragmentAt(route)) window.location.hash = route;
  });
  window.addEventListener('hashchange', ({ newURL }) => {
    isFollowingFragment = true;
    try {
      // An invite has been taken out of the fragment by now, and the gap does not mean "home".
      const isRoute = !inviteTokenFromUrl(newURL);
      if (isRoute && !isFragmentAt(mainContentPath())) mainContentPath(fragment());
    } finally {
      isFollowingFragment = false;
    }
    correctFragment();
  });
}

/** In place: with an entry of its own in the history, "back" would only lead here again. */
function correctFragment(): void {
  const route = mainContentPath();
  if (!isFragmentAt(route)) window.history.replaceState(window.history.state, '', addressOf(route));
}

function fragment(): string {
  return window.location.hash.slice(1);
}

/** Compared as addresses, since the browser escapes some characters of a fragment. */
function isFragmentAt(route: string): boolean {
  return addressOf(route).hash === window.location.hash;
}

function addressOf(route: string): URL {
  return new URL(`#${route}`, window.location.href);
}
