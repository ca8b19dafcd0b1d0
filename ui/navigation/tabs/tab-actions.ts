import { newid } from '../../../sdk/util/ids';
import { cutText } from '../../../sdk/util/text';
import { isLauncher, launcherApp, type Tab } from './tab';
import { activeTabId, activeTabs, currentRoute, getActiveTab, initializedTabs } from './tab-state';

const TITLE_DELAY_MS = 100;
/** A record's name can be as long as a value may be, and titles are stored with the tabs. */
const TITLE_MAX_LENGTH = 200;

let isSingleTabMode = false;

/** Switches to a mode in which a new tab takes the place of the active one. */
export function setSingleTabMode(isOn: boolean): void {
  isSingleTabMode = isOn;
}

/** Opens a tab, or activates one that shows the same route. `force` opens another all the same. */
export function openNewTab(details: Omit<Tab, 'tabId'>, force = false): void {
  const tabs = activeTabs();
  const twin = tabs.find((tab) => tab.packageId === details.packageId && tab.path === details.path);
  if (twin && !force) {
    activeTabId(twin.tabId);
    return;
  }
  const tab = { ...details, tabId: newid() };
  const active = getActiveTab();
  if (isSingleTabMode && active && !isLauncher(active)) {
    initializedTabs.delete(active.tabId);
    activeTabs(tabs.with(tabs.indexOf(active), tab));
  } else {
    activeTabs([...tabs, tab]);
  }
  activeTabId(tab.tabId);
}

/** Gives a tab another route, and activates it. */
export function showInTab(tab: Tab, path: string): void {
  if (tab.path !== path) changeTab(tab.tabId, { path });
  activeTabId(tab.tabId);
  currentRoute(path);
}

/** The launcher stays. The place of the active tab goes to its right neighbour, else its left. */
export function closeTab(tabId: string): void {
  const index = activeTabs().findIndex((tab) => tab.tabId === tabId && !isLauncher(tab));
  if (index < 0) return;
  const remaining = activeTabs().toSpliced(index, 1);
  activeTabs(remaining);
  initializedTabs.delete(tabId);
  if (activeTabId() === tabId)
    activeTabId((remaining[index] ?? remaining.at(-1) ?? launcherApp).tabId);
}

export function closeCurrentTab(): void {
  closeTab(activeTabId());
}

export function switchToNextTab(): void {
  switchTabBy(1);
}

export function switchToPreviousTab(): void {
  switchTabBy(-1);
}

/** Names the tab that is active a moment later. Call it only from the screen that is on show. */
export function updateActiveTabTitle(title: string): void {
  // Packages call it unchecked, and no boundary would catch a title that the strip cannot draw.
  const drawable = cutText(String(title ?? ''), TITLE_MAX_LENGTH);
  setTimeout(() => changeTab(activeTabId(), { title: drawable }), TITLE_DELAY_MS);
}

function switchTabBy(step: number): void {
  const tabs = activeTabs();
  const index = tabs.findIndex(({ tabId }) => tabId === activeTabId());
  const neighbour = tabs.at((index + step) % tabs.length);
  if (index >= 0 && neighbour) activeTabId(neighbour.tabId);
}

function changeTab(tabId: string, change: Partial<Tab>): void {
  activeTabs(activeTabs().map((tab) => (tab.tabId === tabId ? { ...tab, ...change } : tab)));
}
