import type { Field } from '../../orm/types';
import { appUpdatesContractId } from '../../system/ids';
import { declareSystemContract, field, optional, readOnly, tool } from './declare';

export const APP_UPDATES_CONTRACT_VERSION = 1;

export interface AppUpdatesContract {
  tools: {
    getUpdateStatus(): Promise<AppUpdateStatus>;
    checkForUpdates(): Promise<AppUpdateStatus>;
    installUpdateAndRestart(): Promise<AppRestartResult>;
    getDeviceUpdateStatus(input: { deviceId: string }): Promise<AppUpdateStatus>;
    installUpdateAndRestartOnDevice(input: { deviceId: string }): Promise<AppRestartResult>;
  };
  observables: { status: AppUpdateStatus };
}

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
  action: 'installing' | 'downloading' | 'checking' | 'restarting';
  /** As it was when the work started. */
  status: AppUpdateStatus;
}

export const getAppUpdatesContractDefinition = declareSystemContract(
  appUpdatesContractId,
  APP_UPDATES_CONTRACT_VERSION,
  () => {
    const status = statusFields();
    const restart = [
      field('action', 'string', '"installing", "downloading", "checking" or "restarting".'),
      field('status', 'object', 'The update status when the work started.'),
    ];
    const device = field(
      'deviceId',
      'id',
      "Another of this user's devices, or one whose owner trusts this user as Self.",
    );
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
          { inputs: [device], outputs: status },
        ),
        tool(
          'installUpdateAndRestartOnDevice',
          'Ask another device to install its available update and relaunch, or to restart when it has nothing to install.',
          { inputs: [device], outputs: restart },
        ),
      ],
      observables: [readOnly('status', 'object', 'The live update status.')],
    };
  },
);

function statusFields(): Field[] {
  return [
    field('supported', 'boolean', 'Whether this host can update itself.'),
    field('canRestart', 'boolean', 'Whether this host can restart itself on request.'),
    field('platform', 'string', "The host's operating system."),
    field('currentVersion', 'string', 'The version of the running application.'),
    optional('latestVersion', 'string', 'The newest version that the update feed reported.'),
    optional('downloadedVersion', 'string', 'The version that is ready to install.'),
    field('state', 'string', 'The update lifecycle state.'),
    optional('downloadPercent', 'number', 'Download progress, from 0 to 100.'),
    optional('error', 'string', 'The message of the last update failure.'),
    optional('lastCheckedAt', 'number', 'When the last check ended, in ms since the epoch.'),
    field('installOnRestart', 'boolean', 'Install updates when the application restarts.'),
    field('installOnQuitArmed', 'boolean', 'A downloaded update will install on quit.'),
    field('remoteRestartAllowed', 'boolean', 'Trusted devices may update and restart this one.'),
    optional('installNeedsElevation', 'boolean', 'Installing asks for a password.'),
  ];
}
