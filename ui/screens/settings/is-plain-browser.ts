/** Whether the page runs in neither the desktop application nor a phone's shell. */
export function isPlainBrowser(): boolean {
  return !('desktopAPI' in window || '__NATIVE_THEME' in window);
}
