import type { Protocol } from '../browser/devtools-pipe';
import type { LockedPage } from './locked-page';

type WindowState = Protocol.Browser.WindowState;

export async function getWindowState(page: LockedPage): Promise<WindowState | undefined> {
  return (await page.session.send('Browser.getWindowForTarget')).bounds.windowState;
}

export async function setWindowState(page: LockedPage, windowState: WindowState): Promise<void> {
  // The browser goes from one special state to another only by way of the normal one.
  const isSpecial = windowState !== 'normal' && (await getWindowState(page)) !== 'normal';
  if (isSpecial) await setBounds(page, { windowState: 'normal' });
  await setBounds(page, { windowState });
}

export async function toggleWindowState(page: LockedPage, state: WindowState): Promise<void> {
  await setWindowState(page, (await getWindowState(page)) === state ? 'normal' : state);
}

// Of the page, where the script below runs.
declare const screen: { availWidth: number; availHeight: number };

export async function fillWorkArea(page: LockedPage): Promise<void> {
  const size = await page.session.run(() => ({
    width: screen.availWidth,
    height: screen.availHeight,
  }));
  await setWindowState(page, 'normal');
  await setBounds(page, { left: 0, top: 0, ...size });
}

export async function setBounds(page: LockedPage, bounds: Protocol.Browser.Bounds): Promise<void> {
  const { windowId } = await page.session.send('Browser.getWindowForTarget');
  await page.session.send('Browser.setWindowBounds', { windowId, bounds });
}
