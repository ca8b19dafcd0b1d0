import type { ColorMode } from '../base/color-mode';

/** The gap between a menu and what it was opened from. */
export const MENU_SURFACE_OFFSET = '6px';

/** The style classes of an open drop-down menu that its owner places itself. */
export function menuSurfaceClassName(colorMode: ColorMode): string {
  return `dropdown-menu show shadow${colorMode === 'light' ? '' : ' dropdown-menu-dark'}`;
}
