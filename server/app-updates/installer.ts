import { errorMessage } from '../../sdk/util/errors';
import { unrefTimer } from '../../sdk/util/timers';
import type { AppUpdateControllerDeps, UpdateLogger } from './types';

const INSTALL_WATCHDOG_MS = 30_000;
/** The native updater needs longer, to swap the application's bundle. */
const MAC_INSTALL_WATCHDOG_MS = 60_000;

/** Ends the process, with or without an install. The runtimes have been stopped by then. */
export class Installer {
  readonly #deps: AppUpdateControllerDeps;
  readonly #logger: UpdateLogger;
  #appImagePath: string | undefined;
  #active: { relaunch: boolean; watchdog: NodeJS.Timeout } | undefined;

  constructor(deps: AppUpdateControllerDeps, logger: UpdateLogger) {
    this.#deps = deps;
    this.#logger = logger;
    this.#appImagePath = deps.appImagePath;
    deps.updater.on('appImageRenamed', (path) => {
      this.#appImagePath = path;
    });
  }

  start(version: string | undefined, relaunch: boolean): void {
    const { app, updater, platform, appImagePath } = this.#deps;
    const isMac = platform === 'darwin';
    this.#logger.log('[updates] Installing update', { version, relaunch });
    // A quit at the last window's closing would race the installer, which owns the exit from here.
    app.removeAllListeners('windowAllClosed');
    const limitMs = isMac ? MAC_INSTALL_WATCHDOG_MS : INSTALL_WATCHDOG_MS;
    this.#active = {
      relaunch,
      watchdog: unrefTimer(setTimeout(() => this.recover('timed out'), limitMs)),
    };
    try {
      if (appImagePath) {
        // Started by the installer, the new file would find the single-instance lock still held.
        updater.quitAndInstall({ isSilent: true, runAfter: false });
        if (relaunch && this.#active) app.relaunchAfterExit(this.#appImagePath);
      } else if (isMac && !relaunch) {
        app.quit();
      } else {
        updater.quitAndInstall({ isSilent: true, runAfter: relaunch });
      }
    } catch (error) {
      this.recover(errorMessage(error));
    }
  }

  /** Exits on the current version when an install has failed, as the runtimes are stopped. False if there was none. */
  recover(reason: string): boolean {
    if (!this.#active) return false;
    const { relaunch } = this.#active;
    this.dispose();
    this.#logger.error('[updates] Install did not complete; exiting on the current version', {
      reason,
      relaunch,
    });
    if (relaunch) this.#deps.app.relaunchAfterExit(this.#appImagePath);
    this.#deps.app.exit(0);
    return true;
  }

  restartWithoutInstall(): void {
    this.#deps.app.relaunchAfterExit(this.#appImagePath);
    this.#deps.app.quit();
  }

  dispose(): void {
    clearTimeout(this.#active?.watchdog);
    this.#active = undefined;
  }
}
