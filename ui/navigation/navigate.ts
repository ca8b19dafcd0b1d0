import {
  type AppReference,
  determineAppFromPath,
  findRouteOwner,
  isSameApp,
  rootOf,
} from './apps/route-owner';
import { SYSTEM_APPS_PACKAGE_ID } from './apps/system-apps';
import { canonicalizeRoute } from './routes/canonical-route';
import { parseRoute } from './routes/parse-route';
import { isLauncher, launcherApp, type Tab } from './tabs/tab';
import { openNewTab, showInTab } from './tabs/tab-actions';
import { activeTabId, activeTabs, getActiveTab } from './tabs/tab-state';

export interface NavigateOptions {
  /** An app's bare path only activates its open tab, which stays on the section that it shows. */
  preserveSectionOnAppRoot?: boolean;
}

/** Shows a route in the tab of the app that owns it, and opens that tab if there is none. */
export function navigateTo(
  route: string,
  { preserveSectionOnAppRoot }: NavigateOptions = {},
): void {
  const path = canonicalizeRoute(route);
  const owner = path ? determineAppFromPath(path) : undefined;
  const tab = owner && findTabOf(owner);
  if (!path) showLauncher();
  else if (!owner) showUnowned(path);
  else if (!tab) openApp(owner, path);
  else if (preserveSectionOnAppRoot && isRootOf(owner, route)) activeTabId(tab.tabId);
  else showInTab(tab, path);
}

/**
 * Goes to a route as the launcher does: an app that is open already stays where it was.
 *
 * @example
 * goToTabPath('identity'); // the identity app, on the section that it shows
 * goToTabPath('identity/people'); // that very section
 */
export function goToTabPath(route: string): void {
  navigateTo(route, { preserveSectionOnAppRoot: true });
}

function findTabOf(app: AppReference): Tab | undefined {
  return [getActiveTab(), ...activeTabs()].find(
    (tab) => tab && !isLauncher(tab) && isSameApp(app, findRouteOwner(tab.path)),
  );
}

function isRootOf(app: AppReference, route: string): boolean {
  const { pathname, query } = parseRoute(route);
  return pathname.toLowerCase() === rootOf(app) && query.size === 0;
}

function showLauncher(): void {
  const tabs = activeTabs();
  activeTabId((tabs.find(isLauncher) ?? tabs[0] ?? launcherApp).tabId);
}

function showUnowned(path: string): void {
  const active = getActiveTab();
  const packageId = SYSTEM_APPS_PACKAGE_ID;
  if (active?.packageId === packageId) showInTab(active, path);
  else openNewTab({ packageId, path, title: 'New Tab', iconClassName: 'bi-question-circle' });
}

function openApp({ navItem, package: { packageId } }: AppReference, path: string): void {
  const { displayName, name, iconClassName } = navItem;
  openNewTab({ packageId, path, title: displayName || name, iconClassName });
}
