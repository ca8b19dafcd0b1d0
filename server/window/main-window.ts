import { isWindowHung } from '../../sdk/data/settings/app-settings';
import { errorMessage } from '../../sdk/util/errors';
import { NoWindowError } from '../desktop/browser/no-window-error';
import { getDesktop } from '../desktop/current';
import type { DesktopWindow } from '../desktop/types';
import { watchWindow } from '../lifecycle/process-health';
import { attachOpenUrlWindow } from '../lifecycle/single-instance';
import { noteWindowSettled, tellPerson } from '../lifecycle/tell-person';
import { type AppMenuServices, setupAppMenu } from '../menu/app-menu';
import { applyPreferencesTo, getMenuVisibilityPreference } from '../menu/appearance';
import { setupContextMenu } from '../menu/context-menu';
import { trustedWindows } from './registry';

/** Opens the window. Where none can be shown, tells the person why in one sentence and answers none. */
export async function createWindow(services: AppMenuServices): Promise<DesktopWindow | undefined> {
  setupContextMenu();
  setupAppMenu(services);
  // The setting gets its moment to load while the browser starts, so that the bar doesn't jump.
  const menuVisibility = getMenuVisibilityPreference();
  const window = await openEmptyWindow();
  if (!window) return undefined; // at once, since the next launch may already be on its way
  await menuVisibility;
  trustedWindows.add(window.id);
  applyPreferencesTo(window);
  watchWindow(window, () => window.load());
  window.on('unresponsive', () => isWindowHung(true));
  window.on('responsive', () => isWindowHung(false));
  attachOpenUrlWindow(window);
  await window.load();
  return window;
}

async function openEmptyWindow(): Promise<DesktopWindow | undefined> {
  const { app, windows } = getDesktop();
  try {
    return await windows.create({
      page: app.paths.page,
      isMaximized: app.platform !== 'darwin',
    });
  } catch (error) {
    const isExplained = error instanceof NoWindowError;
    if (!isExplained) console.error('The window could not be opened:', error);
    void tellPerson((isExplained ? error : new NoWindowError(errorMessage(error))).message);
    return undefined;
  } finally {
    noteWindowSettled();
  }
}
