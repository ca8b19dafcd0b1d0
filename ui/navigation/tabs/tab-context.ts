// Hidden tabs stay mounted. A screen that read the window's route would follow every other tab,
// so it asks the tab that shows it.
import { createContext, useContext } from 'react';
import { useObservable } from '../../base/hooks/use-observable';
import { currentRoute } from './tab-state';

export const TabPathContext = createContext<string | undefined>(undefined);
export const TabIsActiveContext = createContext(true);

/** The route of the tab that shows the component; outside a tab, the window's. */
export function useTabPath(): string {
  const tabPath = useContext(TabPathContext);
  return useObservable(tabPath ?? currentRoute)[0];
}

/** Whether the component is on show. `updateActiveTabTitle` is only for one that is. */
export function useIsTabActive(): boolean {
  return useContext(TabIsActiveContext);
}
