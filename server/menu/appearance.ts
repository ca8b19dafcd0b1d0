import { colorModePreference } from '../../sdk/data/settings/app-settings';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { withTimeout } from '../../sdk/util/timers';
import { getDesktop } from '../desktop/current';
import type { DesktopWindow } from '../desktop/types';

// Settings load only once somebody is signed in, and the window must not wait for that.
const PREFERENCE_WAIT_MS = 500;

const menuBarVisibilityPreference = deviceVar('menuBarVisibilityPreference', {
  defaultValue: true,
});

/** Keeps the theme and the menu bar as this device's settings say, from now on. */
export function followAppearanceSettings(): void {
  applyColorMode();
  colorModePreference.subscribe(applyColorMode);
  menuBarVisibilityPreference.subscribe(() => {
    for (const window of getDesktop().windows.all()) applyMenuBar(window);
  });
}

/** Applies the settings to a new window: one may have loaded while it was opening. */
export function applyPreferencesTo(window: DesktopWindow): void {
  applyBackground(window);
  applyMenuBar(window);
}

export async function getMenuVisibilityPreference(): Promise<boolean> {
  const loaded = menuBarVisibilityPreference.loadingPromise.then(
    (preference) => preference(),
    () => {
      console.log('Using default menu visibility for new user');
      return true;
    },
  );
  return withTimeout(loaded, PREFERENCE_WAIT_MS, 'Not loaded').catch(() => true);
}

export function toggleMenuBar(window: DesktopWindow): void {
  window.setMenuBarShown(!window.isMenuBarShown);
  const store = updateVariable(menuBarVisibilityPreference, () => window.isMenuBarShown);
  store.catch(() => {}); // the variable has logged why
}

function applyColorMode(): void {
  const { theme, windows } = getDesktop();
  const mode = colorModePreference();
  if (mode === 'auto') theme.set('system');
  else theme.set(mode === 'dark' ? 'dark' : 'light');
  for (const window of windows.all()) applyBackground(window);
}

function applyBackground(window: DesktopWindow): void {
  const mode = colorModePreference();
  if (mode !== 'auto') window.setBackground(mode === 'dark' ? '#1e1e1e' : '#ffffff');
}

function applyMenuBar(window: DesktopWindow): void {
  if (getDesktop().app.platform !== 'darwin') window.setMenuBarShown(menuBarVisibilityPreference());
}
