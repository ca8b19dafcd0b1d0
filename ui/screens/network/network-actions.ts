// What the viewer's buttons do. Each tells the user of a refusal, and answers whether it succeeded.
import type {
  NetworkControlResult,
  NetworkControlTools,
} from '../../../sdk/contracts/system/network-shape';
import { ask, tell } from '../../base/message-boxes';
import { networkControlContract } from '../../clients/network';

interface FailureTexts {
  /** What is logged when a call fails. */
  failure: string;
  /** Goes before the host's message. With it, a failed call is alerted as well as logged. */
  refusal?: string;
}

export function refreshNetwork(): Promise<boolean> {
  return act((tools) => tools.refreshNetworkInfo(), { failure: 'Error refreshing network info' });
}

export async function disconnectDevice(deviceId: string): Promise<boolean> {
  if (!(await ask('Are you sure you want to disconnect from this device?'))) return false;
  return act((tools) => tools.disconnectDevice({ deviceId }), {
    failure: 'Error disconnecting device',
  });
}

export function connectToDevice(deviceId: string): Promise<boolean> {
  return act((tools) => tools.connectToDevice({ deviceId }), {
    failure: 'Error connecting to device',
    refusal: 'Failed to connect: ',
  });
}

export function forgetDevice(deviceId: string): Promise<boolean> {
  return act((tools) => tools.deleteDevice({ deviceId }), {
    failure: 'Error deleting device',
    refusal: 'Failed to delete device: ',
  });
}

async function act(
  call: (tools: NetworkControlTools) => Promise<NetworkControlResult>,
  { failure, refusal = '' }: FailureTexts,
): Promise<boolean> {
  try {
    const { success, message } = await call(networkControlContract.tools);
    if (!success) await tell(`${refusal}${message}`);
    return success;
  } catch (error) {
    console.error(`${failure}:`, error);
    if (refusal) await tell(failure);
    return false;
  }
}
