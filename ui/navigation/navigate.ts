import { isTypedTextLeft, mayLoseTypedText } from '../base/typed-text';
import { type AppReference, findRouteOwner, isSameApp, rootOf } from './apps/route-owner';
import { SYSTEM_APPS_PACKAGE_ID, systemPackage } from './apps/system-apps';
import { canonicalizeRoute } from './routes/canonical-route';
import { parseRoute, splitRoute } from './routes/parse-route';
import { isLauncher, launcherApp, type Tab } from './tabs/tab';
import { isInTab, openNewTab, showInTab } from './tabs/tab-actions';
import { activeTabId, activeTabs, getActiveTab } from './tabs/tab-state';

export interface NavigateOptions {
  /** An app's bare path only activates its open tab, which stays on the section that it shows. */
  preserveSectionOnAppRoot?: boolean;
}

/** For a route that no app owns. */
const NO_APP: AppReference = {
  navItem: { name: 'New Tab', navigationPath: '', iconClassName: 'bi-question-circle' },
  package: systemPackage,
};

/** Shows a route in the tab of the app that owns it, and opens that tab if there is none. */
export function navigateTo(route: string, options: NavigateOptions = {}): void {
  const { path, owner, tab, keepsSection } = findDestination(route, options);
  if (!owner) console.warn(`No app found for path: ${path}`);
  if (!path) showLauncher();
  else if (!tab) openApp(owner ?? NO_APP, path);
  else if (keepsSection) activeTabId(tab.tabId);
  else showInTab(tab, path);
}

/** For a person, who may have typed something on the screen that the route's would take the place of. */
export async function leaveScreenFor(route: string, options: NavigateOptions = {}): Promise<void> {
  const { path, tab, keepsSection } = findDestination(route, options);
  // A query only changes what a screen shows.
  const isReplaced = tab && !keepsSection && splitRoute(path)[0] !== splitRoute(tab.path)[0];
  if (isReplaced && isTypedTextLeft(isInTab(tab.tabId))) {
    activeTabId(tab.tabId); // so that they see what the question is about
    if (!(await mayLoseTypedText('Leave the page', isInTab(tab.tabId)))) return;
  }
  navigateTo(route, options);
}

/**
 * Goes to a route as the launcher does: an app that is open already stays where it was.
 *
 * @example
 * goToTabPath('identity'); // the identity app, on the section that it shows
 * goToTabPath('identity/people'); // that very section
 */
export function goToTabPath(route: string): void {
  void leaveScreenFor(route, { preserveSectionOnAppRoot: true });
}

function findDestination(route: string, { preserveSectionOnAppRoot }: NavigateOptions) {
  const path = canonicalizeRoute(route);
  const owner = findRouteOwner(path);
  const keepsSection = preserveSectionOnAppRoot && owner && isRootOf(owner, route);
  return { path, owner, tab: findTabOf(owner), keepsSection };
}

/** A route of no app takes the place of a built-in screen. */
function findTabOf(app: AppReference | undefined): Tab | undefined {
  const active = getActiveTab();
  if (!app) return active?.packageId === SYSTEM_APPS_PACKAGE_ID ? active : undefined;
  return [active, ...activeTabs()].find(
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

function openApp({ navItem, package: { packageId } }: AppReference, path: string): void {
  const { displayName, name, iconClassName } = navItem;
  openNewTab({ packageId, path, title: displayName || name, iconClassName });
}
