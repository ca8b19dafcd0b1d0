/*
 * Joins the observed tabs and active id into the pair that the layout draws from.
 */
import { useObservable } from '../../base/hooks/use-observable';
import { isLauncher, launcherApp, type Tab } from '../../navigation/tabs/tab';
import { activeTabId, activeTabs } from '../../navigation/tabs/tab-state';

export interface OpenTabs {
  tabs: Tab[];
  /** The active tab; the launcher when the active id names none. */
  shown: Tab;
}

export function useTabs(): OpenTabs {
  const [tabs] = useObservable(activeTabs);
  const [activeId] = useObservable(activeTabId);
  // The list's own launcher comes before `launcherApp`, which keeps `shown` defined even for an
  // empty list.
  const shown =
    tabs.find(({ tabId }) => tabId === activeId) ?? tabs.find(isLauncher) ?? launcherApp;
  return { tabs, shown };
}
