/*
 * Logs crashes, hangs and power changes, and loads a crashed page again within a limit. A crash
 * reaches the log first and then recover, which counts recent reloads in a list held by that one
 * watchWindow call. Other processes and sleep or wake are logged without any attempt at recovery.
 */
import { getDesktop } from '../desktop/current';
import type { DesktopWindow, ProcessEnd } from '../desktop/types';

// A page that crashes as it loads would otherwise be loaded for ever.
const MAX_UI_RELOADS = 3;
const UI_RELOAD_WINDOW_MS = 600_000;

/** Logs the page's crashes and hangs, and has it loaded again after a crash. */
export function watchWindow(
  window: DesktopWindow,
  reloadUi: () => unknown,
  now: () => number = Date.now,
): void {
  let reloadTimes: number[] = [];

  async function recover(): Promise<void> {
    // Reloads older than ten minutes drop out. After reloads at minutes 0, 1 and 2, a crash at
    // minute 3 is left alone, while one at minute 11 finds two left and reloads.
    reloadTimes = reloadTimes.filter((time) => now() - time <= UI_RELOAD_WINDOW_MS);
    if (reloadTimes.length >= MAX_UI_RELOADS) {
      const minutes = UI_RELOAD_WINDOW_MS / 60_000;
      console.error(
        `[ProcessHealth] Not reloading the UI: it stopped ${MAX_UI_RELOADS} times in ${minutes} minutes`,
      );
      return;
    }
    // Counted before the reload is awaited, so a failed attempt uses up the limit too.
    reloadTimes.push(now());
    console.log('[ProcessHealth] Reloading the UI');
    try {
      await reloadUi();
    } catch (error) {
      console.error("[ProcessHealth] Couldn't reload the UI:", error);
    }
  }

  window.on('pageGone', (end) => {
    logStop('UI', end);
    if (end.reason !== 'clean-exit' && !window.isDestroyed) void recover();
  });
  window.on('unresponsive', () => console.warn('[ProcessHealth] The UI stopped responding'));
  window.on('responsive', () => console.log('[ProcessHealth] The UI is responding again'));
}

export function watchProcessesAndPower(): void {
  const { app, power } = getDesktop();
  app.on('processGone', ({ type, name, ...end }) =>
    logStop(name ? `${type} (${name})` : type, end),
  );
  power.on('suspend', () => console.log('[ProcessHealth] The system is going to sleep'));
  power.on('resume', () => console.log('[ProcessHealth] The system woke up'));
}

function logStop(name: string, { reason, exitCode }: ProcessEnd): void {
  console.error(`[ProcessHealth] The ${name} process stopped: ${reason} (exit code ${exitCode})`);
}
