// The open tabs, the active one and its route. They are read from the store once; from then on
// the observables lead and the stored variables follow. Each group has its own.
import { isWindowHung } from '../../../sdk/data/settings/app-settings';
import { groupDeviceVar, groupUserVar } from '../../../sdk/data/settings/persistent-var';
import { type Observable, observable } from '../../../sdk/events/observable';
import { isSwitchingGroup } from '../switch-group';
import { restoreNavigationState } from './restore-tabs';
import { isLauncher, launcherApp, type Tab, tabSchema } from './tab';

const storedTabs = groupDeviceVar('activeTabs', { defaultValue: [launcherApp] });
const storedActiveId = groupDeviceVar('activeTabId', { defaultValue: launcherApp.tabId });

/** The route last shown in this group, on any of the user's devices. */
export const _mainContentPath = groupUserVar('mainContentPath', { defaultValue: '' });

const loadingPromise: Promise<void> = Promise.all(
  [storedTabs, storedActiveId, _mainContentPath, isWindowHung].map(
    (variable) => variable.loadingPromise,
  ),
).then(restore);

export const activeTabs = Object.assign(observable([launcherApp]), { loadingPromise });
export const activeTabId = Object.assign(observable(launcherApp.tabId), { loadingPromise });

/** The route of this window. The stored variable moves with the user's other devices, while the tabs here stay. */
export const currentRoute = observable('');

/** The ids of the tabs that have been shown, whose content stays mounted. */
export const initializedTabs = new Set<string>();

activeTabId.subscribe((tabId) => {
  const tab = getActiveTab();
  if (tab) currentRoute(isLauncher(tab) ? '' : tab.path);
  else if (tabId === launcherApp.tabId) currentRoute('');
  else console.warn('Active tab not found:', tabId);
});

export function getActiveTab(): Tab | undefined {
  return activeTabs().find(({ tabId }) => tabId === activeTabId());
}

function restore(): void {
  const { tabs, activeId } = restoreNavigationState(readStoredTabs(), storedActiveId());
  activeTabs(tabs);
  // Begins on the launcher after a hang: the screen that has held up the last window would hold up each one.
  if (isWindowHung()) {
    isWindowHung(false);
    _mainContentPath('');
  } else activeTabId(activeId);
  keepStored(activeTabs, storedTabs);
  keepStored(activeTabId, storedActiveId);
  currentRoute.subscribe((route) => isSwitchingGroup() || _mainContentPath(route));
}

/** The stored tabs, but for bad ones: any client may store any value, and none may keep the window from starting. */
function readStoredTabs(): Tab[] {
  const stored: unknown = storedTabs();
  return Array.isArray(stored) ? stored.flatMap((tab) => tabSchema.safeParse(tab).data ?? []) : [];
}

function keepStored<Value>(source: Observable<Value>, stored: Observable<Value>): void {
  // Nothing is stored while the group is switched: the tabs are the last group's, and the variables the next one's.
  const store = () => isSwitchingGroup() || stored(source());
  source.subscribe(store);
  store();
}
