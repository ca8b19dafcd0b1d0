// The update client never acts on its own: this controller decides every download and every install,
// and once updates have started it finishes every quit and restart. At an exit, any doubt means that
// nothing is installed.
import { existsSync } from 'node:fs';
import type { AppRestartResult, AppUpdateStatus } from '../../sdk/contracts/system/app-updates';
import type { Observable } from '../../sdk/events/observable';
import { errorMessage } from '../../sdk/util/errors';
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { Announcements } from './announcements';
import { Downloads } from './downloads';
import { Installer } from './installer';
import type { AppUpdateControllerDeps, UpdateLogger } from './types';
import { type UpdateSettings, UpdateState } from './update-state';

const MAC_STAGE_TIMEOUT_MS = 5 * 60_000;
const MAC_EXIT_STAGE_TIMEOUT_MS = 2 * 60_000;
/**
 * The setting is read while the runtimes stop. When this time is over, the answer counts as no.
 */
const EXIT_SETTING_READ_TIMEOUT_MS = 5000;
/** The cloud service announces new versions, but some devices rarely connect to it. */
const DAILY_CHECK_INTERVAL_MS = 86_400_000;
const DISPOSED = 'Update controller disposed';

export class AppUpdateController {
  readonly status: Observable<AppUpdateStatus>;
  readonly #deps: AppUpdateControllerDeps;
  readonly #logger: UpdateLogger;
  readonly #state: UpdateState;
  readonly #installer: Installer;
  readonly #downloads: Downloads;
  readonly #announcements: Announcements;
  #isStarted = false;
  /**
   * Never reset once set. From then on no check starts, and a version found by a running check is
   * not downloaded.
   */
  #isExiting = false;
  #dailyTimer: NodeJS.Timeout | undefined;
  /**
   * Shared by requests that come while it runs, and cleared at its end, so that "Update & restart"
   * can be tried again after a failure.
   */
  #installTask: Promise<void> | undefined;
  /**
   * Never cleared, so the first call settles for good whether the application comes back.
   */
  #exitTask: Promise<void> | undefined;

  constructor(deps: AppUpdateControllerDeps) {
    const { logger = console, now = Date.now, random = Math.random } = deps;
    this.#deps = deps;
    this.#logger = logger;
    this.#state = new UpdateState(deps);
    this.status = this.#state.status;
    this.#installer = new Installer(deps, logger);
    this.#downloads = new Downloads(deps, this.#state, {
      logger,
      now,
      isExiting: () => this.#isExiting,
      // An error of the client may belong to an install that has already begun, so the installer
      // is asked before it is treated as a failed download.
      recoverInstall: (reason) => this.#installer.recover(reason),
    });
    this.#announcements = new Announcements({
      logger,
      now,
      random,
      knownNewestVersion: () => this.#state.knownNewestVersion,
      check: () => this.checkForUpdates(),
    });
  }

  start(): void {
    if (this.#isStarted || this.#state.isDisposed) return;
    this.#isStarted = true;
    if (!this.#deps.supported) {
      this.#logger.log('[updates] Updates are disabled for this build');
      return;
    }
    // Skips a check while the state says that one is running, since the daily timer may fire
    // during a check that somebody else has asked for.
    const check = () => void (this.#state.state === 'checking' || this.checkForUpdates());
    check();
    this.#dailyTimer = unrefTimer(setInterval(check, DAILY_CHECK_INTERVAL_MS));
  }

  async checkForUpdates(): Promise<AppUpdateStatus> {
    // In a build without updates, or once the application is ending, the caller just gets the
    // present status.
    if (this.#deps.supported && !this.#isEnding) await this.#downloads.check();
    return this.status();
  }

  /** Answers at once what it is about to do. `status` tells how that goes on. */
  installUpdateAndRestart(): AppRestartResult {
    // Read before `#install` starts, because that runs up to its first await within this call and
    // may change the state. A first request from idle therefore answers 'checking', though the
    // download may follow by itself.
    const { isDisposed, isDownloaded, isDownloading, state } = this.#state;
    if (isDisposed) throw new Error(DISPOSED);
    if (this.#isEnding || !this.#deps.supported) {
      // When an exit or install is already under way, the request starts nothing and only reports
      // it.
      if (!this.#isEnding) void this.#restartWithoutUpdate();
      return { action: state === 'installing' ? state : 'restarting', status: this.status() };
    }
    this.#installTask ??= this.#install().finally(() => {
      this.#installTask = undefined;
    });
    const waitingAction = isDownloading ? 'downloading' : 'checking';
    return { action: isDownloaded ? 'installing' : waitingAction, status: this.status() };
  }

  /** Makes every quit and restart but "Update & restart". Answers once the exit is under way. */
  async handleExit({ relaunch }: { relaunch: boolean }): Promise<void> {
    if (this.#state.isDisposed) throw new Error(DISPOSED);
    this.#exitTask ??= this.#exit(relaunch);
    return this.#exitTask;
  }

  applySettings(settings: UpdateSettings): void {
    // Merged over the known settings, so that a caller can change one without losing the other.
    this.#state.publish({ settings: { ...this.#state.settings, ...settings } });
  }

  isRemoteRestartAllowed(): boolean {
    // A setting that has not arrived yet counts as not allowed.
    return this.#state.settings.remoteRestartAllowed === true;
  }

  needsElevationToInstall(): boolean {
    return this.#deps.installNeedsElevation === true;
  }

  onServicesVersion(version: string): void {
    if (this.#deps.supported && !this.#state.isDisposed) this.#announcements.hear(version);
  }

  dispose(): void {
    this.#state.isDisposed = true;
    clearInterval(this.#dailyTimer);
    this.#announcements.dispose();
    this.#installer.dispose();
    this.#downloads.dispose(new Error(DISPOSED));
  }

  get #isMac(): boolean {
    return this.#deps.platform === 'darwin';
  }

  get #isEnding(): boolean {
    // Covers a disposed controller, an install or restart that has been published, and an exit
    // that is still being prepared. Work that has waited for something asks this again before it
    // goes on.
    return this.#state.isDisposed || this.#state.isFinal || this.#isExiting;
  }

  async #install(): Promise<void> {
    try {
      if (!this.#state.isDownloaded && !this.#state.isDownloading) {
        await this.checkForUpdates();
        if (this.#isEnding) return;
        // The check has begun the download itself if it found a version. Otherwise it found
        // nothing, failed, or outlasted its 30 s, and the request is still honoured as a plain
        // restart.
        if (!this.#state.isDownloaded && !this.#state.isDownloading) {
          this.#logger.log('[updates] No update to install; restarting');
          return await this.#restartWithoutUpdate();
        }
      }
      if (!this.#state.isDownloaded) await this.#downloads.whenDownloaded();
      // A quit that came during the wait takes over, and decides on its own whether to install.
      if (this.#isExiting) return;
      if (this.#isMac) await this.#downloads.ensureMacStaged(MAC_STAGE_TIMEOUT_MS);
      else this.#assertDownloadExists();
    } catch (error) {
      return this.#giveUpInstall(error);
    }
    // Staging can take minutes, in which the user may have quit or the controller may have been
    // disposed.
    if (this.#isEnding) return;
    // Published before anything is stopped: from here on, further requests and quits find the
    // state final and leave the exit to this install.
    this.#state.publish({ state: 'installing', error: undefined });
    // Stops before the installer starts, which on Windows ends the application two seconds later.
    await this.#stopOnRequest();
    this.#installer.start(this.#state.download?.version, true);
  }

  /** Tells why an update could not be prepared. Nothing has been stopped yet, so the application runs on. */
  #giveUpInstall(error: unknown): void {
    this.#logger.error('[updates] Update could not be prepared for install', error);
    const { isFinal, isDownloaded, state } = this.#state;
    // On macOS the download itself is still good when only staging failed, so it stays on offer
    // for another try.
    const failedState = this.#isMac && isDownloaded ? 'downloaded' : 'error';
    this.#state.publish({ error: errorMessage(error), state: isFinal ? state : failedState });
  }

  async #restartWithoutUpdate(): Promise<void> {
    this.#state.publish({ state: 'restarting' });
    await this.#stopOnRequest();
    this.#installer.restartWithoutInstall();
  }

  async #exit(relaunch: boolean): Promise<void> {
    // An install or restart that has begun ends the application by itself, and a second exit would
    // interfere with it.
    if (this.#state.isFinal) return;
    this.#isExiting = true;
    // The two run side by side to keep the exit short, but the installer starts only after both,
    // so the runtimes have been stopped or have failed to stop by then.
    const [wantsInstall] = await Promise.all([this.#decideInstallAtExit(), this.#stopRuntimes()]);
    // A relaunch must not race macOS, which installs what it has staged, however late.
    if (wantsInstall || this.#state.isStaged) {
      this.#state.publish({ state: 'installing', error: undefined });
      this.#installer.start(this.#state.download?.version, relaunch);
    } else if (relaunch) {
      this.#state.publish({ state: 'restarting' });
      this.#installer.restartWithoutInstall();
    } else {
      this.#deps.app.quit();
    }
  }

  async #decideInstallAtExit(): Promise<boolean> {
    if (!this.#deps.supported || !this.#state.isDownloaded) return false;
    // Comes before the setting is read, because macOS installs a staged update whatever the
    // setting says.
    if (this.#state.isStaged) return true;
    if (!(await this.#readInstallOnRestart())) {
      this.#logger.log('[updates] Install on restart is off; exiting without installing');
      return false;
    }
    try {
      this.#assertDownloadExists();
    } catch (error) {
      this.#logger.error('[updates] Exiting without installing', error);
      this.#state.publish({ state: 'error', error: errorMessage(error) });
      return false;
    }
    // Elsewhere the file on the disk is enough. On macOS the answer is yes only if staging is
    // confirmed in time.
    return !this.#isMac || this.#stageAtExit();
  }

  /** Reads the setting from the store: its copy in memory keeps the default when it fails to load. */
  async #readInstallOnRestart(): Promise<boolean> {
    try {
      const timedOut = 'Timed out reading the install-on-restart setting';
      // Only a stored `true` allows the install. A missing value, a failed read and a timeout all
      // mean no.
      return (
        (await withTimeout(
          this.#deps.readInstallOnRestart(),
          EXIT_SETTING_READ_TIMEOUT_MS,
          timedOut,
        )) === true
      );
    } catch (error) {
      this.#logger.warn('[updates] Could not read install-on-restart; not installing', error);
      return false;
    }
  }

  async #stageAtExit(): Promise<boolean> {
    // Staging downloads again, and a check that is still running could replace the metadata which
    // that download uses.
    if (this.#downloads.isChecking) {
      this.#logger.log('[updates] A feed check is running; exiting without installing');
      return false;
    }
    try {
      this.#deps.app.hide?.(); // the user asked to quit, and staging takes a while
      await this.#downloads.ensureMacStaged(MAC_EXIT_STAGE_TIMEOUT_MS);
      return true;
    } catch (error) {
      this.#logger.warn('[updates] macOS did not stage the update; exiting without it', error);
      return false;
    }
  }

  #assertDownloadExists(): void {
    const { fileExists = existsSync } = this.#deps;
    const file = this.#state.download?.file;
    // A download that names no file passes, as there is nothing to look for.
    if (file && !fileExists(file)) throw new Error(`Downloaded update is missing: ${file}`);
  }

  #stopOnRequest(): Promise<unknown> {
    // Used where the exit was asked for through a call whose answer is still on its way. The hook
    // is optional, and without it only the runtimes are waited for.
    return Promise.all([this.#stopRuntimes(), this.#deps.letAnswerLeave?.()]);
  }

  /**
   * Never rejects: a runtime that fails to stop is logged and does not hold up the exit.
   */
  async #stopRuntimes(): Promise<void> {
    try {
      await this.#deps.shutdownForRestart();
    } catch (error) {
      this.#logger.error('[updates] Shutdown before exit failed; exiting anyway', error);
    }
  }
}
