import {
  type ColorModePreference,
  colorModePreference,
} from '../../sdk/data/settings/app-settings';
import { deviceVar } from '../../sdk/data/settings/persistent-var';

export type ColorMode = 'light' | 'dark';

const DARK_BACKGROUND = '#212529';

/** The appearance that is applied. Only this module writes it. */
export const colorMode = deviceVar<ColorMode>('colorMode', { defaultValue: 'dark' });

/** Screens write `colorModePreference` only after this: the load replaces a value that is set earlier. */
export const colorModeLoaded: Promise<void> = Promise.all([
  colorModePreference.loadingPromise,
  colorMode.loadingPromise,
]).then(() => {
  colorModePreference.subscribe(applyPreference);
  applyPreference();
});

function applyPreference(): void {
  const mode = preferenceToMode(colorModePreference());
  paintPage(mode);
  if (colorMode() === mode) colorMode.notifySubscribers();
  else colorMode(mode);
}

/** The mode for a preference. Any client may have stored any value, and one that no screen knows counts as dark. */
function preferenceToMode(preference: ColorModePreference): ColorMode {
  if (preference !== 'auto') return preference === 'light' ? 'light' : 'dark';
  return window.matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
}

function paintPage(mode: ColorMode): void {
  const root = document.documentElement;
  root.setAttribute('data-bs-theme', mode);
  window.sessionStorage.setItem('orvel.colorMode', mode); // the page itself reads it at a reload
  for (const { style } of [root, document.body]) {
    style.backgroundColor = mode === 'dark' ? DARK_BACKGROUND : '';
  }
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', themeColor(mode));
}

function themeColor(mode: ColorMode): string {
  if (mode === 'dark') return DARK_BACKGROUND;
  const rootStyle = window.getComputedStyle(document.documentElement);
  return rootStyle.getPropertyValue('--orvel-tab-strip-bg').trim();
}
