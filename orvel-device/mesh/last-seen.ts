import type { UserContext } from '../../sdk/context/user-context';
import { Devices } from '../../sdk/data/devices/devices';
import { UNASKED } from '../../sdk/orm/unasked';

/** After a shorter link, the time of its opening is near enough, and a flapping one writes nothing. */
const MIN_DIFFERENCE_MS = 60_000;

/**
 * A device's row gets the time when its link opens. Dates it anew when the link ends, or a device
 * that was here for days would seem to have been away as long.
 */
export async function noteLastSeen(userContext: UserContext, deviceId: string): Promise<void> {
  const devices = Devices(userContext.userDataContext);
  const now = new Date();
  const device = await devices.get(deviceId);
  if (!device || now.getTime() - device.lastSeen.getTime() < MIN_DIFFERENCE_MS) return;
  await devices.save({ ...device, lastSeen: now }, UNASKED);
}
