import type { EventEmitter } from 'node:events';

export interface UpdateClientEvents {
  checking: [];
  found: [version: string];
  nothingNewer: [feedVersion: string];
  progress: [percent: number];
  /** Comes before the download's call ends. */
  downloaded: [download: Download];
  appImageRenamed: [path: string];
  error: [error: unknown];
}

export interface Download {
  version: string;
  file?: string;
}

/** Reads the release feed, and downloads and installs what it offers. */
export interface UpdateClient extends EventEmitter<UpdateClientEvents> {
  autoDownload: boolean;
  /** Has a download handed to the native updater, on macOS. */
  autoInstallOnQuit: boolean;
  /** Answers through the events. A failure both fails the call and is told as an event. */
  check(): Promise<void>;
  /** Fetches what the last check found. A call during a download joins it. */
  download(): Promise<void>;
  quitAndInstall(options: { isSilent: boolean; runAfter: boolean }): void;
}

/** The system's own updater. What it has staged is installed at the next quit of any kind, and cannot be recalled. */
export type NativeUpdater = EventEmitter<{ staged: [] }>;

export interface UpdatedApp {
  readonly version: string;
  relaunchAfterExit(executablePath?: string): void;
  quit(): void;
  exit(code: number): void;
  hide?(): void;
  removeAllListeners(event: 'windowAllClosed'): unknown;
}

export type UpdateLogger = Pick<Console, 'log' | 'warn' | 'error'>;

export interface AppUpdateControllerDeps {
  updater: UpdateClient;
  /** Absent on every system but macOS. */
  nativeUpdater?: NativeUpdater;
  app: UpdatedApp;
  platform: NodeJS.Platform;
  supported: boolean;
  installNeedsElevation?: boolean;
  appImagePath?: string;
  shutdownForRestart(): Promise<void>;
  /** Gives the answer to "Update & restart" the time to leave before the process ends. */
  letAnswerLeave?(): Promise<void>;
  readInstallOnRestart(): Promise<boolean>;
  logger?: UpdateLogger;
  now?: () => number;
  random?: () => number;
  fileExists?: (path: string) => boolean;
}
