import { getDesktop } from '../desktop/current';
import type { DesktopWindow } from '../desktop/types';

/** The ids of the application's own windows. None is ever removed, or used again. */
export const trustedWindows = new Set<number>();

/** The window that the host drives: the focused one of its own, else the first. */
export function getUIWindow(): DesktopWindow | undefined {
  const open = getDesktop()
    .windows.all()
    .filter((window) => trustedWindows.has(window.id) && !window.isDestroyed);
  return open.find((window) => window.isFocused) ?? open[0];
}

/** Answers a channel of the bridge for the application's own page, and refuses every other. */
export function handleTrustedRequest(
  channel: string,
  answer: (...args: unknown[]) => unknown,
): void {
  getDesktop().handle(channel, (sender, ...args) => {
    if (!sender || !trustedWindows.has(sender.id)) throw new Error('forbidden');
    return answer(...args);
  });
}
