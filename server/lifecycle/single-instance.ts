/*
 * Collects orvel links in one queue and hands them to the first window once it can take them.
 * Links come from this process's own arguments, from those of a later launch, or through
 * handleOpenUrl. Delivery is tried when a link is handed over, when a window is attached and
 * whenever its page has loaded, so a link may arrive before there is a window.
 */
import { errorMessage } from '../../sdk/util/errors';
import { OPEN_URL_CHANNEL } from '../../shared/desktop-bridge';
import { getDesktop } from '../desktop/current';
import type { DesktopWindow } from '../desktop/types';

export const ORVEL_PROTOCOL = 'orvel';

const pendingLinks: string[] = [];

/** Takes the lock if it is free. A process with databases of its own needs none. */
export function isPrimaryInstance(): boolean {
  return Boolean(process.env.DB_NAME) || getDesktop().app.takeInstanceLock();
}

/** Receives links. Answers false when another process is the primary one: the caller must then quit at once. */
export function installProtocolHandler(): boolean {
  const { app } = getDesktop();
  if (!isPrimaryInstance()) return false;
  if (!process.env.DB_NAME) {
    app.registerScheme(ORVEL_PROTOCOL).catch((error) => {
      console.warn(
        `${ORVEL_PROTOCOL}:// links will not open the application:`,
        errorMessage(error),
      );
    });
  }
  app.on('secondInstance', (argv) => {
    const link = orvelUrlFromArgv(argv);
    if (link) handleOpenUrl(link);
    else bringForward();
  });
  // Only queued here; attachOpenUrlWindow sends it on.
  const link = orvelUrlFromArgv(process.argv);
  if (link) pendingLinks.push(link);
  return true;
}

export function attachOpenUrlWindow(window: DesktopWindow): void {
  window.on('loaded', deliver);
  // The page may have loaded before the listener was added, and then no event would come for the
  // waiting links.
  deliver();
}

export function handleOpenUrl(url: string): void {
  if (!isOrvelUrl(url)) return;
  pendingLinks.push(url);
  bringForward();
  deliver();
}

export function orvelUrlFromArgv(argv: readonly string[]): string | undefined {
  return argv.find(isOrvelUrl);
}

function isOrvelUrl(text: string): boolean {
  return text.startsWith(`${ORVEL_PROTOCOL}://`);
}

function bringForward(): void {
  const [window] = getDesktop().windows.all();
  window?.bringForward().catch((error) => console.warn('Could not raise the window:', error));
}

function deliver(): void {
  const [window] = getDesktop().windows.all();
  if (!window || window.isLoading) return;
  // splice empties the queue as it reads it, so a later load does not send the same links again.
  for (const link of pendingLinks.splice(0)) window.send(OPEN_URL_CHANNEL, link);
}
