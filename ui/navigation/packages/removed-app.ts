import { observable } from '../../../sdk/events/observable';
import { allPackages } from '../apps/all-packages';
import { closeTab } from '../tabs/tab-actions';
import { activeTabs } from '../tabs/tab-state';
import type { NamedPackage } from './runnable-version';
import { dropUIBundle } from './ui-bundles';

/** The app that was last removed after its screens had run here: timers and overlays of theirs end with the page only. */
export const removedApp = observable<NamedPackage | undefined>(undefined);

/** Closes the tabs of a package that was removed, perhaps on another device, and takes out its screens. */
export function closeRemovedApp(packageId: string): void {
  const app = allPackages().find((entry) => entry.packageId === packageId);
  for (const tab of activeTabs()) if (tab.packageId === packageId) closeTab(tab.tabId);
  if (dropUIBundle(packageId) && app) removedApp({ packageId, name: app.name });
}
