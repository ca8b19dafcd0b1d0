// Hidden tabs stay mounted. A screen that read the window's route would follow every other tab,
// so it asks the tab that shows it.
import { createContext, useContext, useEffect } from 'react';
import { useLatest } from '../../base/hooks/use-latest';
import { useObservable } from '../../base/hooks/use-observable';
import { currentRoute, revisit } from './tab-state';

export const TabPathContext = createContext<string | undefined>(undefined);
export const TabIsActiveContext = createContext(true);

/** The route of the tab that shows the component; outside a tab, the window's. */
export function useTabPath(): string {
  const tabPath = useContext(TabPathContext);
  return useObservable(tabPath ?? currentRoute)[0];
}

/** Calls `begin` when somebody goes to the route that the screen shows already, as by a notification. */
export function useRevisits(begin: () => void): void {
  const latest = useLatest({ begin, tabPath: useTabPath() });
  useEffect(() => {
    const subscription = revisit.subscribe(({ path }) => {
      const { current } = latest;
      if (path === current.tabPath) current.begin();
    });
    return () => subscription.dispose();
  }, [latest]);
}

/** Whether the component is on show. `updateActiveTabTitle` is only for one that is. */
export function useIsTabActive(): boolean {
  return useContext(TabIsActiveContext);
}
