import { Devices } from '../../sdk/data/devices/devices';
import { getUserById } from '../../sdk/data/users/lookup';
import { getUserTrustLevel } from '../../sdk/data/users/trust-levels';
import type { TrustLevel } from '../../sdk/system/levels';
import type { RunningNetwork } from './network';

/** A user's name in any store, and how far the signed-in user trusts them. */
export async function describeUser(
  { userContext }: RunningNetwork,
  userId: string,
): Promise<{ userName?: string; trustLevel: TrustLevel }> {
  const currentDataContext = userContext.userDataContext;
  const user = await getUserById(userId, { currentDataContext, includeTrustLevel: false });
  const trustLevel = await getUserTrustLevel(currentDataContext, userId);
  return { userName: user?.name || undefined, trustLevel };
}

/** The name given to a device here, else the one it reports. */
export async function deviceNameOf(
  { userContext, connectionManager }: RunningNetwork,
  deviceId: string,
): Promise<string | undefined> {
  const row = await Devices(userContext.userDataContext).get(deviceId);
  return row?.name || connectionManager.getLink(deviceId)?.device.deviceName || row?.reportedName;
}
