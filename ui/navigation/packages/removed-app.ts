import { observable } from '../../../sdk/events/observable';
import { allPackages } from '../apps/all-packages';
import { closeTab } from '../tabs/tab-actions';
import { activeTabs } from '../tabs/tab-state';
import type { NamedPackage } from './runnable-version';
import { dropUIBundle } from './ui-bundles';

interface RemovedApp extends NamedPackage {
  /** What stood in the fields of its tabs. The user may not have saved it, and another member have removed the app. */
  fieldTexts: string[];
}

/** The app that was last removed after its screens had run here: timers and overlays of theirs end with the page only. */
export const removedApp = observable<RemovedApp | undefined>(undefined);

/** Closes the tabs of a package that was removed, perhaps on another device, and takes out its screens. */
export function closeRemovedApp(packageId: string): void {
  const app = allPackages().find((entry) => entry.packageId === packageId);
  const tabs = activeTabs().filter((tab) => tab.packageId === packageId);
  const fieldTexts = tabs.flatMap(({ tabId }) => readFields(tabId));
  for (const { tabId } of tabs) closeTab(tabId);
  if (dropUIBundle(packageId) && app) removedApp({ packageId, name: app.name, fieldTexts });
}

function readFields(tabId: string): string[] {
  const fields = document.querySelectorAll(
    `[data-tab-id="${CSS.escape(tabId)}"] :is(input:read-write:not([type="password"]), textarea, [contenteditable="true"])`,
  );
  const texts = [...fields].map((field) => ('value' in field ? field.value : field.textContent));
  return texts.map(String).filter((text) => text.trim());
}
