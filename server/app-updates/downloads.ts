/*
 * Turns the events of the update client into published states and into promises that the
 * controller can wait for. A check makes the client report a version, and a newer one starts a
 * download from within that event. On macOS a second download, made with `autoInstallOnQuit` on,
 * hands the file to the native updater, whose 'staged' event ends the wait. Errors of the client
 * pass through one handler, which first asks whether an install has failed and otherwise fails
 * those who wait for a download or for staging. Checks stay away while either of these runs.
 */
import { isNewerVersion } from '../../sdk/data/packages/version-rules';
import { errorMessage, toError } from '../../sdk/util/errors';
import type { AppUpdateControllerDeps, Download, UpdateLogger } from './types';
import type { UpdateState } from './update-state';
import { Waiters } from './waiters';

/** The longest that a check holds up its caller. The check itself goes on. */
const CHECK_TIMEOUT_MS = 30_000;
const DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const PROGRESS_PUBLISH_INTERVAL_MS = 500;

interface DownloadHooks {
  logger: UpdateLogger;
  now(): number;
  isExiting(): boolean;
  /** Answers whether the failure was that of an install, and has been dealt with. */
  recoverInstall(reason: string): boolean;
}

/** Drives the update client up to a download that is ready: checks, downloads, and staging on macOS. */
export class Downloads {
  readonly #deps: AppUpdateControllerDeps;
  readonly #state: UpdateState;
  readonly #hooks: DownloadHooks;
  readonly #checkWaiters = new Waiters('the update check');
  readonly #downloadWaiters = new Waiters('the update download');
  readonly #stageWaiters = new Waiters('macOS to stage the update');
  #checkInFlight: Promise<void> | undefined;
  #downloadTask: Promise<void> | undefined;
  #lastProgressPublishAt = 0;
  /**
   * True from the end of a staging download until macOS confirms, an error comes or the wait ends.
   * `#macStageRequested` is wider: it holds for the whole time that a caller waits.
   */
  #macStagingInFlight = false;
  #macStageRequested = false;

  constructor(deps: AppUpdateControllerDeps, state: UpdateState, hooks: DownloadHooks) {
    this.#deps = deps;
    this.#state = state;
    this.#hooks = hooks;
    const { updater, nativeUpdater } = deps;
    // With these off, the client neither downloads what it finds nor installs at a quit unasked.
    // The second is turned on only while staging is wanted.
    updater.autoDownload = false;
    updater.autoInstallOnQuit = false;
    // All at once: progress reaches only the listeners that exist when a download starts.
    updater.on('checking', () => this.#onChecking());
    updater.on('found', (version) => this.#onFound(version));
    updater.on('nothingNewer', (version) => this.#onNothingNewer(version));
    updater.on('progress', (percent) => this.#onProgress(percent));
    updater.on('downloaded', (download) => this.#onDownloaded(download));
    updater.on('error', (error) => this.#onError(error));
    nativeUpdater?.on('staged', () => this.#onStaged());
  }

  get isChecking(): boolean {
    return this.#checkInFlight !== undefined;
  }

  /** Looks for a new version, unless a download or a staging runs: a check may replace the metadata that those use. */
  async check(): Promise<void> {
    if (this.#state.isDownloading || this.#downloadTask || this.#macStageRequested) return;
    // Each caller has its own time limit, and running into it is not an error. The check stays in
    // flight, and a later caller joins it instead of asking the feed twice.
    const answered = this.#checkWaiters.wait(CHECK_TIMEOUT_MS).catch(() => {});
    this.#checkInFlight ??= this.#askFeed().finally(() => {
      this.#checkInFlight = undefined;
      this.#checkWaiters.settle();
    });
    await answered;
  }

  whenDownloaded(): Promise<void> {
    return this.#downloadWaiters.wait(DOWNLOAD_TIMEOUT_MS);
  }

  async ensureMacStaged(timeoutMs: number): Promise<void> {
    if (this.#state.macStaged) return;
    // The wait is registered before staging is requested, so that a confirmation or an error
    // cannot come before anyone listens.
    const staged = this.#stageWaiters.wait(timeoutMs);
    this.#setStageRequested(true);
    void this.#requestStaging();
    try {
      await staged;
    } finally {
      // Cleared on a timeout too. Otherwise the next try would believe that a staging is still
      // running and would not start one.
      this.#macStagingInFlight = false;
      this.#setStageRequested(false);
    }
  }

  dispose(error: Error): void {
    // Those who wait for a check are simply let go, while the others get the error.
    this.#checkWaiters.settle();
    this.#failWaiters(error);
  }

  get #isOver(): boolean {
    return this.#state.isDisposed || this.#state.isFinal;
  }

  async #askFeed(): Promise<void> {
    try {
      await this.#deps.updater.check();
    } catch (error) {
      this.#hooks.logger.warn('[updates] Update check failed', errorMessage(error));
    }
  }

  #startDownload(): void {
    // The async wrapper turns an error thrown at once into a rejection, so that it reaches
    // `#onError` as well.
    const download = async () => (this.#isOver ? undefined : this.#deps.updater.download());
    this.#downloadTask ??= download()
      .catch((error) => this.#onError(error))
      .finally(() => {
        this.#downloadTask = undefined;
      });
  }

  #setStageRequested(isRequested: boolean): void {
    this.#macStageRequested = isRequested;
    // Once an install or restart has begun, the client's flag is left as it is.
    if (!this.#isOver) this.#deps.updater.autoInstallOnQuit = isRequested;
  }

  /** Has the file handed over for the install. The client does that when a download ends, so a new one begins. */
  async #requestStaging(): Promise<void> {
    if (this.#macStagingInFlight) return;
    // Waiters are released by the 'downloaded' event, which can come before the download call has
    // returned. Without this await, `#startDownload` would find the old task and start nothing.
    // The request may have ended meanwhile, so it is looked at again.
    await this.#downloadTask;
    const isStillWanted = this.#macStageRequested && !this.#state.macStaged;
    if (isStillWanted && !this.#macStagingInFlight) this.#startDownload();
  }

  #onChecking(): void {
    const { state } = this.#state;
    // A ready download stays visible as such while a later check runs.
    if (this.#isOver || state === 'downloading' || state === 'downloaded') return;
    this.#state.publish({ state: 'checking' });
  }

  #onFound(latestVersion: string): void {
    if (this.#isOver || this.#hooks.isExiting()) return;
    const { state, download, macStaged } = this.#state;
    const answer = { latestVersion, lastCheckedAt: this.#hooks.now(), error: undefined };
    // With 1.1.0 downloaded, an answer of 1.1.0 keeps it, while 1.2.0 starts a new download. After
    // an error even the same version is fetched again.
    const isAtHand =
      download && state === 'downloaded' && !isNewerVersion(download.version, latestVersion);
    // An update that the native updater has been given cannot be replaced in this run.
    if (isAtHand || (download && (macStaged || this.#macStagingInFlight))) {
      this.#state.publish({ ...answer, state: 'downloaded' });
    } else {
      this.#state.publish({ ...answer, state: 'downloading', downloadPercent: 0 });
      this.#startDownload();
    }
  }

  #onNothingNewer(latestVersion: string): void {
    if (this.#isOver) return;
    const state = this.#state.state === 'downloaded' ? 'downloaded' : 'up-to-date';
    this.#state.publish({
      state,
      latestVersion,
      lastCheckedAt: this.#hooks.now(),
      error: undefined,
    });
  }

  #onProgress(percent: number): void {
    if (this.#state.state !== 'downloading') return;
    // Kept within 0 to 100 and stored even when it is too early to publish, so the next
    // publication carries the latest value. -3 becomes 0, and 100.4 becomes 100.
    this.#state.downloadPercent = Math.min(100, Math.max(0, Math.round(percent)));
    const now = this.#hooks.now();
    if (now - this.#lastProgressPublishAt < PROGRESS_PUBLISH_INTERVAL_MS) return;
    this.#lastProgressPublishAt = now;
    this.#state.publish({});
  }

  #onDownloaded(download: Download): void {
    if (this.#isOver) return;
    const { platform, updater } = this.#deps;
    // What macOS has staged belongs to one version, so another version has to be staged anew.
    if (this.#state.download?.version !== download.version) this.#state.macStaged = false;
    if (platform === 'darwin' && updater.autoInstallOnQuit)
      this.#macStagingInFlight = !this.#state.macStaged;
    this.#state.publish({ state: 'downloaded', download, downloadPercent: 100, error: undefined });
    this.#downloadWaiters.settle();
  }

  /** Notes that macOS has staged the update, which may be after the wait for that has timed out. */
  #onStaged(): void {
    const { isDisposed, download, state } = this.#state;
    if (isDisposed) return;
    this.#state.macStaged = true;
    this.#macStagingInFlight = false;
    // A late confirmation also clears an earlier error, since the update can be installed after
    // all. In other states only the staged flag changes.
    const isReady = download && (state === 'downloaded' || state === 'error');
    this.#state.publish(isReady ? { state: 'downloaded', error: undefined } : {});
    this.#stageWaiters.settle();
  }

  #onError(failure: unknown): void {
    const { isDisposed, isFinal, state } = this.#state;
    if (isDisposed) return;
    const error = errorMessage(failure);
    this.#hooks.logger.error('[updates] Updater error', error);
    this.#macStagingInFlight = false;
    // If the installer has dealt with the error, neither the state nor the waiters are touched.
    if (this.#hooks.recoverInstall(error)) return;
    // A failed check or staging does not cost a finished download its state; only the error is
    // added.
    this.#state.publish({ error, state: isFinal || state === 'downloaded' ? state : 'error' });
    this.#failWaiters(toError(failure));
  }

  /**
   * Waiters for a check are left out, because the check releases them itself when it ends, even
   * after a failure.
   */
  #failWaiters(error: Error): void {
    this.#downloadWaiters.settle(error);
    this.#stageWaiters.settle(error);
  }
}
