import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { webSocketClient } from '../../server/connections/device-client';

/** Connects this host to whichever device listens at the address. Answers its id. */
export async function connectToAddress(address: string): Promise<string> {
  const manager = await connectionManagerPromise;
  return (await webSocketClient.connect(manager, address, { reason: 'requested' })).deviceId;
}
