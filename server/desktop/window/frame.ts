import type { Protocol } from '../browser/devtools-pipe';
import type { LockedPage } from './locked-page';

type WindowState = Protocol.Browser.WindowState;

const NORMAL = { windowState: 'normal' } as const;
const MAXIMIZED = { windowState: 'maximized' } as const;

export async function getWindowState(page: LockedPage): Promise<WindowState | undefined> {
  return (await page.session.send('Browser.getWindowForTarget')).bounds.windowState;
}

export async function setWindowState(page: LockedPage, windowState: WindowState): Promise<void> {
  // The browser goes from one special state to another only by way of the normal one.
  const isSpecial = windowState !== 'normal' && (await getWindowState(page)) !== 'normal';
  await setBounds(page, ...(isSpecial ? [NORMAL] : []), { windowState });
}

export async function toggleWindowState(page: LockedPage, state: WindowState): Promise<void> {
  await setWindowState(page, (await getWindowState(page)) === state ? 'normal' : state);
}

/** The state to which each window goes back after full screen. The browser does not remember it. */
const statesBeforeFullScreen = new WeakMap<LockedPage, WindowState>();

export async function toggleFullScreen(page: LockedPage): Promise<void> {
  const state = await getWindowState(page);
  if (state === 'fullscreen') {
    return setWindowState(page, statesBeforeFullScreen.get(page) ?? 'normal');
  }
  statesBeforeFullScreen.set(page, state ?? 'normal');
  await setWindowState(page, 'fullscreen');
}

// The page's own global: the script below runs there.
declare const screen: { availWidth: number; availHeight: number };

export async function fillWorkArea(page: LockedPage, isMaximized = false): Promise<void> {
  const size = await page.session.run(() => ({
    width: screen.availWidth,
    height: screen.availHeight,
  }));
  const bounds = { left: 0, top: 0, ...size };
  await setBounds(page, NORMAL, bounds, ...(isMaximized ? [MAXIMIZED] : []));
}

/** Moves or resizes the window, in several steps if need be. They are made in their order. */
export async function setBounds(
  { session }: LockedPage,
  ...steps: Protocol.Browser.Bounds[]
): Promise<void> {
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await Promise.all(
    steps.map((bounds) => session.send('Browser.setWindowBounds', { windowId, bounds })),
  );
}
