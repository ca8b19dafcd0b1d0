/*
 * Declares the contract through which a user reads, checks and installs application updates, on
 * this device or on another. The interfaces give callers their types, and the definition at the
 * end describes the same tools and observable as data. The two are written separately, so a field
 * or tool changed in one has to be changed in the other.
 */
import { appUpdatesContractId } from '../../system/ids';
import { declareSystemContract, readOnly, tool } from './declare';

export const APP_UPDATES_CONTRACT_VERSION = 1;

export interface AppUpdatesContract {
  tools: {
    getUpdateStatus(): Promise<AppUpdateStatus>;
    checkForUpdates(): Promise<AppUpdateStatus>;
    installUpdateAndRestart(): Promise<AppRestartResult>;
    /**
     * The two tools that take a `deviceId` answer with the same types as their local counterparts,
     * so a caller can treat both devices alike.
     */
    getDeviceUpdateStatus(input: { deviceId: string }): Promise<AppUpdateStatus>;
    installUpdateAndRestartOnDevice(input: { deviceId: string }): Promise<AppRestartResult>;
  };
  observables: { status: AppUpdateStatus };
}

/**
 * The optional fields may be absent in any state, so a reader has to allow for `undefined`.
 */
export interface AppUpdateStatus {
  supported: boolean;
  canRestart: boolean;
  platform: string;
  currentVersion: string;
  latestVersion?: string;
  downloadedVersion?: string;
  state: AppUpdateState;
  downloadPercent?: number;
  error?: string;
  lastCheckedAt?: number;
  installOnRestart: boolean;
  installOnQuitArmed: boolean;
  remoteRestartAllowed: boolean;
  installNeedsElevation?: boolean;
}

export type AppUpdateState =
  | 'idle'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'up-to-date'
  | 'error'
  | 'installing'
  | 'restarting';

export interface AppRestartResult {
  /**
   * Four of the nine update states: those that name work under way.
   */
  action: 'installing' | 'downloading' | 'checking' | 'restarting';
  /** The status when the work started. */
  status: AppUpdateStatus;
}

/**
 * Each key holds a field's name and type, with `?` where the interface has an optional field.
 * `state` is a plain string here, so its possible values are listed in `AppUpdateState` alone.
 * Three tools share this object, and a change to it alters the outputs of them all.
 */
const status = {
  'supported: boolean': 'Whether this host can update itself.',
  'canRestart: boolean': 'Whether this host can restart itself on request.',
  'platform: string': "The host's operating system.",
  'currentVersion: string': 'The version of the running application.',
  'latestVersion?: string': 'The newest version that the update feed reported.',
  'downloadedVersion?: string': 'The version that is ready to install.',
  'state: string': 'The update lifecycle state.',
  'downloadPercent?: number': 'Download progress, from 0 to 100.',
  'error?: string': 'The message of the last update failure.',
  'lastCheckedAt?: number': 'When the last check ended, in ms since the epoch.',
  'installOnRestart: boolean': 'Install updates when the application restarts.',
  'installOnQuitArmed: boolean': 'A downloaded update will install on quit.',
  'remoteRestartAllowed: boolean': 'Trusted devices may update and restart this one.',
  'installNeedsElevation?: boolean': 'Installing asks for a password.',
};

export const getAppUpdatesContractDefinition = declareSystemContract(
  appUpdatesContractId,
  APP_UPDATES_CONTRACT_VERSION,
  () => {
    // Serves both restart tools. `action` is a plain string to the definition, so its values are
    // spelled out in the text and must match `AppRestartResult`.
    const restart = {
      'action: string': '"installing", "downloading", "checking" or "restarting".',
      'status: object': 'The update status when the work started.',
    };
    // The input of both tools that act on another device.
    const device = {
      'deviceId: id':
        "Another of this user's devices, or one whose owner trusts this user as Self.",
    };
    return {
      name: 'System App Updates',
      description:
        "The desktop application's update status, checks on demand, and update-and-restart.",
      tools: [
        tool('getUpdateStatus', "Read this device's application version and update status.", {
          outputs: status,
        }),
        tool('checkForUpdates', 'Check the update feed now and return the resulting status.', {
          outputs: status,
        }),
        tool(
          'installUpdateAndRestart',
          'Install an available update and relaunch, or restart when there is nothing to install.',
          { outputs: restart },
        ),
        tool(
          'getDeviceUpdateStatus',
          "Read another device's application version and update status.",
          { inputs: device, outputs: status },
        ),
        tool(
          'installUpdateAndRestartOnDevice',
          'Ask another device to install its available update and relaunch, or to restart when it has nothing to install.',
          { inputs: device, outputs: restart },
        ),
      ],
      observables: [readOnly('status', 'object', 'The live update status.')],
    };
  },
);
