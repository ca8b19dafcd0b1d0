import { inviteTokenFromUrl } from './invite-capture';
import { mainContentPath } from './main-content-path';
import { IDENTITY_DEVICES_PATH, IDENTITY_PAIR_PATH } from './routes/identity-routes';
import { _mainContentPath } from './tabs/tab-state';

let hasStarted = false;

/** Keeps the location's fragment and the route in step, so that `#` links, back and forward work. */
export function initializeHashNavigation(): void {
  if (hasStarted) return;
  hasStarted = true;

  mainContentPath(fragment() || mainContentPath() || routeOfLastDevice());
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

/** The route that another device was on last, but for the form that has let this device in. */
function routeOfLastDevice(): string {
  const stored: unknown = _mainContentPath();
  if (typeof stored !== 'string') return '';
  return stored === IDENTITY_PAIR_PATH ? IDENTITY_DEVICES_PATH : stored;
}

/** Sets the fragment without an entry in the history, by which "back" would only lead here again. */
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
