/*
 * Filters the stored tabs, makes their routes canonical, folds the identity tabs into one and only
 * then picks the active tab. The result is returned, and the caller puts it into the observables.
 */
import { findRouteOwner } from '../apps/route-owner';
import { identityApp } from '../apps/system-apps';
import { canonicalizeRoute, isRemovedAppRoute } from '../routes/canonical-route';
import { isIdentityPath } from '../routes/identity-routes';
import { launcherApp, type Tab } from './tab';

/** Brings stored tabs up to date: no removed app, canonical routes, at most one identity tab. */
export function restoreNavigationState(
  storedTabs: readonly Tab[],
  storedActiveId: string,
): { tabs: Tab[]; activeId: string } {
  // The launcher is kept by its id, whatever its path.
  const living = storedTabs
    .filter(({ tabId, path }) => tabId === launcherApp.tabId || !isRemovedAppRoute(path))
    .map(canonicalizeTab);
  const identityTabs = living.filter(({ path }) => isIdentityPath(path));
  // Prefers the active identity tab, so that folding does not move the user elsewhere.
  const identityTab = identityTabs.find(({ tabId }) => tabId === storedActiveId) ?? identityTabs[0];
  const tabs = living.filter((tab) => tab === identityTab || !identityTabs.includes(tab));

  const active = tabs.find(({ tabId }) => tabId === storedActiveId) ?? tabs[0] ?? launcherApp;
  return { tabs: tabs.length > 0 ? tabs : [launcherApp], activeId: active.tabId };
}

function canonicalizeTab(tab: Tab): Tab {
  const path = canonicalizeRoute(tab.path);
  // An unchanged tab keeps its stored title; one moved from `contacts/AbC` to
  // `identity/people/AbC` takes the identity app's.
  if (path === tab.path) return tab;
  const owner = findRouteOwner(path);
  const moved = { ...tab, path, packageId: owner?.package.packageId ?? tab.packageId };
  if (owner?.navItem !== identityApp) return moved;
  const { displayName, name, iconClassName } = identityApp;
  return { ...moved, title: displayName ?? name, iconClassName };
}
