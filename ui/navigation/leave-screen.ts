import { mayLoseTypedText } from '../base/typed-text';
import { mainContentPath } from './main-content-path';
import { isInTab } from './tabs/tab-actions';
import { activeTabId } from './tabs/tab-state';

/** For a person who goes from the screen on show to another in its tab, and may have typed something here. */
export async function leaveScreenFor(route: string): Promise<void> {
  if (route === mainContentPath()) return;
  if (await mayLoseTypedText('Leave the page', isInTab(activeTabId()))) mainContentPath(route);
}
