// The query screen's tabs, which each group keeps on each device.
import { useEffect } from 'react';
import { groupDeviceVar } from '../../../sdk/data/settings/persistent-var';
import { newid } from '../../../sdk/util/ids';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';

export interface QueryTab {
  id: string;
  name: string;
  query: string;
}

const DEFAULT_QUERY = "SELECT * FROM sqlite_master WHERE type='table' LIMIT 10";

const queryTabs = groupDeviceVar('dataExplorerQueryTabs', { defaultValue: [newQueryTab(1)] });
const activeTabId = groupDeviceVar('dataExplorerActiveQueryTab', { defaultValue: '' });

/** The tabs and the active one: none until the stored ones have loaded, so nothing is written over them. */
export function useQueryTabs(): { tabs: QueryTab[]; activeTab?: QueryTab } {
  const hasLoaded = usePromise(async () => {
    await Promise.all([queryTabs.ensureLoaded(), activeTabId.ensureLoaded()]);
    return true;
  });
  const [tabs] = useObservable(queryTabs);
  const [chosenId] = useObservable(activeTabId);
  const activeTab = hasLoaded ? (tabs.find(({ id }) => id === chosenId) ?? tabs[0]) : undefined;
  useEffect(() => {
    if (activeTab) activeTabId(activeTab.id);
  }, [activeTab]);
  return { tabs, activeTab };
}

export function activateQueryTab({ id }: QueryTab): void {
  activeTabId(id);
}

export function addQueryTab(): void {
  const tab = newQueryTab(queryTabs().length + 1);
  queryTabs([...queryTabs(), tab]);
  activateQueryTab(tab);
}

/** Closes a tab. If it was the active one, its right neighbour takes its place, or else its left. */
export function closeQueryTab(tab: QueryTab): void {
  const index = queryTabs().findIndex(({ id }) => id === tab.id);
  const remaining = queryTabs().filter(({ id }) => id !== tab.id);
  const neighbour = remaining[index] ?? remaining.at(-1);
  if (!neighbour) return;
  if (activeTabId() === tab.id) activateQueryTab(neighbour);
  queryTabs(remaining);
}

export function saveQuery(tabId: string, query: string): void {
  const index = queryTabs().findIndex(({ id }) => id === tabId);
  const tab = queryTabs()[index];
  if (tab && tab.query !== query) queryTabs(queryTabs().with(index, { ...tab, query }));
}

function newQueryTab(number: number): QueryTab {
  return { id: newid(), name: `Query ${number}`, query: DEFAULT_QUERY };
}
