// What the buttons of the advanced settings do. Each tells its outcome in an alert, and never fails.
import { rpcServerCalls } from '../../../sdk/events/rpc';
import { alertingFailure } from '../../base/alerting-failure';
import { tell } from '../../base/message-boxes';
import { networkControlContract } from '../../clients/network';
import { isPlainBrowser } from './is-plain-browser';

/**
 * Put to the user by the settings screen: `resetChangeTracking` itself starts without asking.
 */
export const RESET_CHANGE_TRACKING_QUESTION =
  'Reset Change Tracking will clear all change history and rebuild it from scratch. This may take a while. Continue?';

export const DELETE_DATABASE_QUESTION =
  'Are you sure you want to delete the local database for the current group? This removes local data for the current personal or group context only. The context will be rebuilt by re-syncing from another of your online devices. Account credentials and other contexts are not deleted.';

export async function resetDeviceSyncInfo(): Promise<void> {
  await alertingFailure(
    'Failed to reset device sync info',
    async () => {
      // A refusal comes back as `success: false` with a message to show, while a thrown error is
      // left to `alertingFailure`.
      const { success, message } = await networkControlContract.tools.resetDeviceSyncInfo();
      await tell(
        success ? 'All device sync info has been reset.  Syncing in progress...' : message,
      );
    },
    'Error while resetting all device sync info',
  );
}

/**
 * The default is worked out at each call, so a caller can leave the argument out or force the
 * alert with `{ reloads: false }`.
 */
export async function deleteLocalDatabase({ reloads = isPlainBrowser() } = {}): Promise<void> {
  await alertingFailure(
    'Failed to delete local database',
    async () => {
      await rpcServerCalls.deleteLocalDatabase();
      // Comes after the awaited deletion, so a failed one neither reloads the page nor reports
      // success. In a plain browser the reload takes the place of the alert.
      if (reloads) window.location.reload();
      else await tell('Local database has been deleted. Please restart the app.');
    },
    'Error while deleting local database',
  );
}

export async function resetChangeTracking(): Promise<void> {
  await alertingFailure(
    'Failed to reset change tracking',
    async () => {
      const { success, message } = await networkControlContract.tools.resetChangeTracking();
      // The flush follows only a successful reset and ends before success is told. If it throws,
      // the user gets the failure alert instead.
      if (success) await rpcServerCalls.flushDatabases();
      await tell(success ? 'Change tracking reset successfully.' : message);
    },
    'Error while resetting change tracking',
  );
}
