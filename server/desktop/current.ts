import { BrowserDesktop } from './browser-desktop';
import type { Desktop } from './types';

let current: Desktop | undefined;

/** The process's desktop. Asking for it starts nothing: the browser comes with the window. */
export function getDesktop(): Desktop {
  current ??= new BrowserDesktop();
  return current;
}

export function setDesktop(desktop: Desktop): void {
  current = desktop;
}
