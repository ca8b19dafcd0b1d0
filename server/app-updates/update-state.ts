import type { AppUpdateState, AppUpdateStatus } from '../../sdk/contracts/system/app-updates';
import { type Observable, observable } from '../../sdk/events/observable';
import type { AppUpdateControllerDeps, Download } from './types';
import { newestVersion } from './versions';

export interface UpdateSettings {
  installOnRestart?: boolean;
  remoteRestartAllowed?: boolean;
}

type Facts = Pick<
  UpdateState,
  | 'state'
  | 'latestVersion'
  | 'download'
  | 'downloadPercent'
  | 'error'
  | 'lastCheckedAt'
  | 'settings'
>;

/** All that is known about updates in this run, and the record that screens are told of it. */
export class UpdateState {
  readonly status: Observable<AppUpdateStatus>;
  state: AppUpdateState = 'idle';
  latestVersion?: string;
  download?: Download;
  downloadPercent?: number;
  error?: string;
  lastCheckedAt?: number;
  settings: UpdateSettings = {};
  /** The native updater has accepted the download, and will install it at the next quit. */
  macStaged = false;
  isDisposed = false;
  readonly #deps: AppUpdateControllerDeps;

  constructor(deps: AppUpdateControllerDeps) {
    this.#deps = deps;
    this.status = observable(this.#snapshot());
  }

  get isStaged(): boolean {
    return this.macStaged && this.download !== undefined;
  }

  get isDownloaded(): boolean {
    return this.state === 'downloaded' || this.isStaged;
  }

  get isDownloading(): boolean {
    return this.state === 'available' || this.state === 'downloading';
  }

  /** The process ends from these states. */
  get isFinal(): boolean {
    return this.state === 'installing' || this.state === 'restarting';
  }

  get knownNewestVersion(): string {
    return newestVersion([this.#deps.app.version, this.latestVersion, this.download?.version]);
  }

  publish(changes: Partial<Facts>): void {
    if (this.isDisposed) return;
    Object.assign(this, changes);
    this.status(this.#snapshot());
  }

  #snapshot(): AppUpdateStatus {
    const { supported, platform, app, installNeedsElevation } = this.#deps;
    const { state, latestVersion, download, error, lastCheckedAt, settings } = this;
    const isArmedBySetting = state === 'downloaded' && settings.installOnRestart === true;
    return {
      supported,
      canRestart: true,
      platform,
      currentVersion: app.version,
      ...(latestVersion !== undefined && { latestVersion }),
      ...(download && { downloadedVersion: download.version }),
      state,
      ...(state === 'downloading' && { downloadPercent: this.downloadPercent ?? 0 }),
      ...(error !== undefined && { error }),
      ...(lastCheckedAt !== undefined && { lastCheckedAt }),
      installOnRestart: settings.installOnRestart ?? true,
      installOnQuitArmed: download !== undefined && (this.macStaged || isArmedBySetting),
      remoteRestartAllowed: settings.remoteRestartAllowed === true,
      ...(installNeedsElevation && { installNeedsElevation }),
    };
  }
}
