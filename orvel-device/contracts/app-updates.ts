/*
 * Lets a caller on this device read the update status of another device, or start an update with a
 * restart there. Both tools go through one function, which turns away calls from other devices,
 * connects to the target and then calls the matching tool of the same contract on it. The target
 * thus does the work under its own provider, and this side just passes on the answer or an error.
 */
import { getContractResolver } from '../../sdk/contracts/provider/resolvers';
import {
  isRemoteCaller,
  provideSystemContract,
  type SystemTools,
  selfTool,
} from '../../sdk/contracts/provider/system-provider';
import {
  APP_UPDATES_CONTRACT_VERSION,
  type AppUpdatesContract,
  getAppUpdatesContractDefinition,
} from '../../sdk/contracts/system/app-updates';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { appUpdatesContractId } from '../../sdk/system/ids';
import { withTimeout } from '../../sdk/util/timers';
import { callOnDevice } from '../net/call-on-device';
import { networkManagerPromise } from '../net/managers';

export { LATEST_APP_VERSION_RPC } from '../../sdk/system/latest-app-version';

type Tools = AppUpdatesContract['tools'];
type RelayTools = Pick<Tools, 'getDeviceUpdateStatus' | 'installUpdateAndRestartOnDevice'>;

const ANSWER_TIMEOUT_MS = 15_000;

/** Provides what a host can do that cannot update itself, and has registered no provider of its own. */
export function provideAppUpdatesRelay(): void {
  // A provider that is already registered wins, so a host with its own must register it before
  // this call.
  if (getContractResolver(appUpdatesContractId, APP_UPDATES_CONTRACT_VERSION)) return;
  provideSystemContract<{ tools: RelayTools }>(getAppUpdatesContractDefinition, () => ({
    tools: createAppUpdatesRelayTools(),
  }));
}

/** Tools that ask another device. No package may call them: they use this user's standing there. */
export function createAppUpdatesRelayTools(): SystemTools<RelayTools> {
  return {
    getDeviceUpdateStatus: selfTool(({ deviceId }, context) =>
      relay(deviceId, context, (tools) => tools.getUpdateStatus()),
    ),
    installUpdateAndRestartOnDevice: selfTool(({ deviceId }, context) =>
      relay(deviceId, context, (tools) => tools.installUpdateAndRestart()),
    ),
  };
}

async function relay<Answer>(
  deviceId: string,
  context: ToolRunContext,
  call: (tools: Tools) => Promise<Answer>,
): Promise<Answer> {
  // Refused before any connection is made. Otherwise device A could have B act on C, with the
  // standing that B's user has there.
  if (isRemoteCaller(context))
    throw new Error('Permission denied: a call from another device is not passed on');
  if (!(await (await networkManagerPromise).connectToDevice(deviceId))) {
    throw new Error(`Device ${deviceId} is not reachable`);
  }
  const answer = callOnDevice<{ tools: Tools }, Answer>(
    { deviceId },
    { ...getAppUpdatesContractDefinition(), observables: [] },
    ({ tools }) => call(tools),
  );
  // The 15 seconds begin once the device is connected. When they run out the caller gets an error,
  // though the other device may still be carrying out the request.
  return withTimeout(answer, ANSWER_TIMEOUT_MS, `Device ${deviceId} did not answer`);
}
