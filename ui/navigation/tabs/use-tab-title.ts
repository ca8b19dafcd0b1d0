import { useEffect } from 'react';
import { updateActiveTabTitle } from './tab-actions';
import { useIsTabActive } from './tab-context';
import { getActiveTab } from './tab-state';

/** Names the tab that shows the component, once that tab is on show. */
export function useTabTitle(title: string | undefined): void {
  const isActive = useIsTabActive();
  useEffect(() => {
    if (title && isActive && getActiveTab()?.title !== title) updateActiveTabTitle(title);
  }, [isActive, title]);
}
