import type { UserContext } from '../../sdk/context/user-context';
import { Devices } from '../../sdk/data/devices/devices';
import { UNASKED } from '../../sdk/orm/unasked';

/** The shortest link whose end is noted. After a shorter one, the time of its opening is near enough. */
const MIN_DIFFERENCE_MS = 60_000;

/**
 * Notes in a device's row, at the end of its link, that it was seen until now. The row has the time of the link's
 * opening, and a device that was here for days would seem to have been away as long.
 */
export async function noteLastSeen(userContext: UserContext, deviceId: string): Promise<void> {
  const devices = Devices(userContext.userDataContext);
  const now = new Date();
  const device = await devices.get(deviceId);
  if (!device || now.getTime() - device.lastSeen.getTime() < MIN_DIFFERENCE_MS) return;
  await devices.save({ ...device, lastSeen: now }, UNASKED);
}
