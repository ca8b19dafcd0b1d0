/*
 * Exposes the actions that change this device's connections and sync state as tools of the owner
 * level. A call is handed, together with the device runtime, to a function of the diagnostics
 * module that does the work. Because each of them goes through the same wrapper, a rejected action
 * reaches the caller as an ordinary result with success set to false.
 */
import { ownerTool, provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import { getNetworkControlContractDefinition } from '../../sdk/contracts/system/network';
import type {
  NetworkControlContract,
  NetworkControlResult,
} from '../../sdk/contracts/system/network-shape';
import { errorMessage } from '../../sdk/util/errors';
import * as control from '../diagnostics/network-control';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideNetworkControl(): void {
  provideSystemContract<NetworkControlContract>(
    getNetworkControlContractDefinition,
    ({ userContext }) => {
      const network = getDeviceRuntime(userContext);
      return {
        tools: {
          refreshNetworkInfo: operation(() => control.refreshNetworkInfo(network)),
          connectToDevice: operation(({ deviceId }) => control.connectToDevice(network, deviceId)),
          disconnectDevice: operation(({ deviceId }) =>
            control.disconnectDevice(network, deviceId),
          ),
          deleteDevice: operation(({ deviceId }) => control.deleteDevice(network, deviceId)),
          syncGroupNow: operation(({ groupId }) => control.syncGroupNow(network, groupId)),
          resetChangeTracking: operation(({ dataContextId }) =>
            control.resetChangeTracking(network, dataContextId),
          ),
          resetDeviceSyncInfo: operation(({ dataContextId }) =>
            control.resetDeviceSyncInfo(network, dataContextId),
          ),
          retrySyncRecovery: operation((input) => control.retrySyncRecovery(network, input)),
          resolveSyncRecovery: operation((input) => control.resolveSyncRecovery(network, input)),
        },
      };
    },
  );
}

/** An operation that breaks off is one that did not complete, and says why. */
function operation<Input>(operate: (input: Input) => Promise<NetworkControlResult>) {
  // The catch hangs on the returned promise, so operate has to report failure by rejecting:
  // something thrown before it returns a promise would bypass this and fail the call itself. A
  // caller therefore has to look at success, as a fulfilled call does not mean that the action
  // worked.
  return ownerTool((input: Input) =>
    operate(input).catch((error) => ({ success: false, message: errorMessage(error) })),
  );
}
